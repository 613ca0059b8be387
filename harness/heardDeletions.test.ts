/** After a restore, devices also tell the server what they have only heard of. */
import { expect, test } from "vitest"
import { createNote, line, mergeNotes, openOn, shows, topBlocks, write } from "./openNotes.ts"
import {
  carry,
  deleteForGood,
  hasAllBack,
  letGoOf,
  linesOnServer,
  openBoth,
  openDevice,
  server,
  sharePlan,
  versionsOf,
} from "./restoredDevices.ts"
import { createAccount, type TestClient } from "./testClient.ts"
import { startPage } from "./testDevices.ts"

// The laptop moves "call Tom" to the project after the backup, and the phone never opens the
// project. After the restore the server lacks the move, and the phone can tell of it but can't
// supply the project's text. The line therefore has to stay in the journal, where it still has a
// place.
test("a line that went to a note whose text only the lost device had stays in its old note", async () => {
  const { laptop, phone } = await openBoth()
  const journal = await sharePlan(laptop, phone, "call Tom", "shopping")
  const project = await createNote(laptop, "Project", line("old"))
  // Only the laptop opens the project, which makes it the one device that has the project's text.
  await openOn([laptop], project)
  for (const client of [laptop, phone]) await hasAllBack(client)
  const restore = await server.backUp()
  await carry(laptop, journal, project)
  await shows(phone, journal, "shopping")
  await hasAllBack(phone)
  await letGoOf(phone, journal)
  // The laptop stays away from here on, so whatever the server learns after the restore comes from
  // the phone.
  laptop.goOffline()

  await restore()
  await phone.goOnline()
  await hasAllBack(phone)
  expect(linesOnServer(journal)).toEqual(["call Tom", "shopping"])
})

test.each<{ way: string; go: (laptop: TestClient, note: string) => unknown }>([
  {
    way: "by hand",
    go: (laptop, objectId) => {
      // The note has the lines "one" and "two" here, so index 1 is "two".
      const ids = [topBlocks(laptop, objectId)[1]!]
      laptop.data.dispatch({ type: "delete", ids }, undefined, { objectId })
    },
  },
  {
    way: "by the server, which put the note back to an earlier version",
    go: async ({ data }, note) => {
      // The earliest point stands last in the list. Going back to it has to take away "two", which
      // the phone added later.
      const first = (await data.loadHistoryPoints(note)).at(-1)!
      await data.restoreHistoryPoint(note, first.at)
    },
  },
])(
  "a line stays deleted when a device comes that only heard of that, and lacks the text of a note written since: $way",
  async ({ go }) => {
    const { laptop, phone } = await openBoth()
    const note = await sharePlan(laptop, phone, "one")
    const project = await createNote(laptop, "Project", line("old"))
    await openOn([laptop], project)
    const blocks = [line("two")]
    const afterId = topBlocks(phone, note)[0]!
    phone.data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: note })
    await shows(laptop, note, "one", "two")
    for (const client of [laptop, phone]) await hasAllBack(client)
    // The backup still has "two". Without word from the phone, the restored server would show the
    // line again.
    const restore = await server.backUp()
    await go(laptop, note)
    // This edit comes after the backup and the phone never opened the project, so after the
    // restore nobody can supply "new". That gap must not keep the phone's news of the deletion
    // from counting.
    write(laptop, project, topBlocks(laptop, project)[0]!, "new")
    await hasAllBack(laptop)
    await shows(phone, note, "one")
    await hasAllBack(phone)
    laptop.goOffline()

    await restore()
    await phone.goOnline()
    await hasAllBack(phone)
    expect(linesOnServer(note)).toEqual(["one"])
  },
  60_000,
)

test("a line and a note stay deleted when only a device comes that slept through their last edits", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  const draft = await createNote(laptop, "Draft", line("no good"))
  await openOn([laptop, phone], draft)
  for (const client of [laptop, phone]) await hasAllBack(client)
  // The phone misses the edits that follow. When it comes back, both the line and the draft are
  // already deleted, so it hears of their end without having seen "two or three" or "really no
  // good". The backup, taken in between, has these newer texts.
  phone.goOffline()
  const [, two = ""] = topBlocks(laptop, note)
  write(laptop, note, two, "two or three")
  write(laptop, draft, topBlocks(laptop, draft)[0]!, "really no good")
  await hasAllBack(laptop)
  const restore = await server.backUp()
  laptop.data.dispatch({ type: "delete", ids: [two] }, undefined, { objectId: note })
  await deleteForGood(laptop, draft)
  await hasAllBack(laptop)
  await phone.goOnline()
  await shows(phone, note, "one")
  await hasAllBack(phone)
  laptop.goOffline()

  await restore()
  await phone.goOnline()
  await hasAllBack(phone)
  expect(linesOnServer(note)).toEqual(["one"])
  // The row has to be there with a deletion time. A missing row would give undefined, which is no
  // string, and fail as well.
  expect(server.store!.readRow("objects", draft)?.deleted_at).toEqual(expect.any(String))
})

test("the history has a deleted line that the backup lacks and a third device still had", async () => {
  const account = await createAccount(server, "Ada")
  const devices = [await openDevice(account), await openDevice(account), await openDevice(account)]
  const [laptop, phone, tablet] = devices as [TestClient, TestClient, TestClient]
  for (const client of devices) await startPage(client)
  const note = await createNote(laptop, "Plan", line("one"))
  await openOn(devices, note)
  for (const client of devices) await hasAllBack(client)
  // Line "two" is both written and deleted after this backup, so the restored server knows neither
  // the line nor its deletion.
  const restore = await server.backUp()
  const inNote = { objectId: note }
  const afterId = topBlocks(laptop, note)[0]!
  laptop.data.dispatch({ type: "insertAfter", afterId, blocks: [line("two")] }, undefined, inNote)
  for (const client of devices) await shows(client, note, "one", "two")
  for (const client of devices) await hasAllBack(client)
  // The tablet leaves while it still shows "two"; the phone stays and hears of the deletion.
  tablet.goOffline()
  const ids = [topBlocks(laptop, note)[1]!]
  laptop.data.dispatch({ type: "delete", ids }, undefined, inNote)
  await shows(phone, note, "one")
  for (const client of [laptop, phone]) await hasAllBack(client)
  laptop.goOffline()

  await restore()
  // The phone comes first with the deletion, then the tablet with the deleted line. The line must
  // not return to the note, yet its text has to reach the history.
  for (const client of [phone, tablet]) {
    await client.goOnline()
    await hasAllBack(client)
  }
  expect(linesOnServer(note)).toEqual(["one"])
  expect(await versionsOf(phone, note)).toContain("one,two")
})

test("a merged note's lines keep their order when the other note's text was only on the lost device", async () => {
  const { laptop, phone } = await openBoth()
  const texts = ["1", "2", "3", "4", "5", "6"]
  const from = await sharePlan(laptop, phone, ...texts)
  const into = await createNote(laptop, "Target", line("old"))
  // The phone never opens the target, so it lacks the line "old" and can't know by itself what the
  // six lines stand below.
  await openOn([laptop], into)
  for (const client of [laptop, phone]) await hasAllBack(client)
  const restore = await server.backUp()
  await mergeNotes(laptop, from, into)
  for (const client of [laptop, phone]) await hasAllBack(client)
  laptop.goOffline()

  await restore()
  await phone.goOnline()
  await hasAllBack(phone)
  // "old" comes from the backup, as it was written before it. Six lines follow, enough for a
  // mixed-up order to show.
  expect(linesOnServer(into)).toEqual(["old", ...texts])
})
