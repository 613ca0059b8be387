/*
 * Checks that a Markdown export never passes off a partial note as a whole one. Each test takes a
 * device offline while some text is lacking, looks at what the export does, then goes online and
 * expects the full text.
 */
import { expect, test } from "vitest"
import {
  createNote,
  line,
  openOn,
  settle,
  stateOf,
  topBlocks,
  write,
} from "../../harness/openNotes.ts"
import { testDevices } from "../../harness/testDevices.ts"
import { waitUntil } from "../../harness/waitUntil.ts"

const { openDevices } = testDevices()

test("a note that is only partly on this device is not exported as if it were whole", async () => {
  const [laptop, phone] = await openDevices()
  const note = await createNote(laptop, "Trip", line("Pack"), line("Call Tom"))
  await settle(laptop)
  phone.data.startRemoteRefresh()
  // If the phone didn't know the note at all, the export would return null instead of failing.
  await waitUntil(() => stateOf(phone).objects.has(note), "the note on the phone")
  phone.goOffline()
  await phone.data.openNote(note)
  // Now the phone has a line of its own for this note, and the export must not return that line
  // alone.
  write(phone, note, topBlocks(phone, note)[0]!, "Passport")
  await expect(phone.data.exportObjectMarkdown(note)).rejects.toThrow("export.notWhole")

  await phone.goOnline()
  const text = (await phone.data.exportObjectMarkdown(note))!.text
  expect(text).toContain("- Pack\n- Call Tom\n- Passport")
})

test("nor is one that was begun on this page, once the device has let go of its text", async () => {
  const [laptop] = await openDevices()
  const note = await createNote(laptop, "Trip", line("Pack"))
  await settle(laptop)
  Object.assign(laptop.data.bodyLimits, { target: 0 })
  laptop.data.evictBodies()
  const rows = () =>
    laptop.data.syncDatabase.getAll("SELECT id FROM blocks WHERE object_id = ?", [note])
  // `evictBodies` isn't awaited, so the table is watched until the rows are gone. Going offline
  // earlier could leave the text in place, and the export would succeed.
  await waitUntil(async () => (await rows()).length === 0, "the text to leave")
  laptop.goOffline()
  await expect(laptop.data.exportObjectMarkdown(note)).rejects.toThrow("export.notWhole")
  await laptop.goOnline()
  expect((await laptop.data.exportObjectMarkdown(note))!.text).toContain("- Pack")
})

test("a line that is shown by reference, and isn't on this device, is not called missing", async () => {
  const [laptop, phone] = await openDevices()
  const list = await createNote(laptop, "List", line("Passport"))
  await laptop.data.openNote(list)
  const [passport] = topBlocks(laptop, list) as [string]
  // The note consists of a reference to a line in another note. The phone opens only this note, so
  // it lacks the line itself.
  const note = await createNote(laptop, "Trip", {
    content: [{ type: "blockRef", attrs: { id: passport } }],
  })
  await settle(laptop)
  await openOn([phone], note)
  phone.goOffline()
  const exported = async () => (await phone.data.exportObjectMarkdown(note))!.text
  // Here the export succeeds, and a message in place of the line says that it hasn't been synced
  // to this device.
  expect(await exported()).toContain("没有同步到这台设备")
  await phone.goOnline()
  expect(await exported()).toContain("Passport")
})
