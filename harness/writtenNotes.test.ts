/*
 * Checks that what a device has written stays on it while it syncs. A database trigger records
 * deleted lines, so a line that vanishes and returns is noticed too. One test runs this for
 * several ways of creating a note, one cuts the connection before the answer to an upload, and one
 * counts how often the sync starts while many notes are made.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { pause } from "#shared/lib/pause.ts"
import { createNote, line, linesOf, settle, stateOf, topBlocks } from "./openNotes.ts"
import type { TestClient } from "./testClient.ts"
import { testDevices } from "./testDevices.ts"
import { waitUntil } from "./waitUntil.ts"

const { openDevice, reopen } = testDevices()

/**
 * Returns a function that lists the lines which were deleted from the device since, even if they
 * came back.
 */
const watchLeaving = async ({ data: { syncDatabase } }: TestClient) => {
  await syncDatabase.execute("CREATE TABLE left_lines (content TEXT)")
  // Call this before writing, since the trigger sees only later deletions, and once per database,
  // since creating the table again would fail. The final rows of `blocks` couldn't show a line
  // that had left and come back.
  await syncDatabase.execute(`CREATE TRIGGER line_leaves AFTER DELETE ON blocks
    BEGIN INSERT INTO left_lines VALUES (OLD.content); END`)
  return () => syncDatabase.getAll("SELECT content FROM left_lines")
}

/** Creates the template for new notes of a class, which then begin with this line. */
const makeTemplate = async (device: TestClient, classId: string, text: string) => {
  const { data } = device
  const template = data.newObjectRecord("Template", classIds.template, { templateFor: classId })
  // The template is stored before its id becomes the default for the class.
  await data.persistNewObject(template, [line(text)])
  await data.setDefaultTemplate(classId, template.id)
  await settle(device)
}

/**
 * Counts stored rows, not the tree in memory. Zero is falsy, so `waitUntil` polls until at least
 * one line is there.
 */
const linesIn = async ({ data }: TestClient, objectId: string) =>
  (await data.dataStore.readBlocks({ objectId })).rows.length

/** Each creates a note without opening it, and returns its id. */
const ways: Readonly<Record<string, (device: TestClient) => Promise<string>>> = {
  "a new note with text": device => createNote(device, "Errands", line("milk")),
  "a linked note that begins with a template": async device => {
    await makeTemplate(device, classIds.idea, "Why")
    return device.data.createInBackground(device.data.newObjectRecord("Plan", classIds.idea))
  },
  "a day's note that begins with a template": async device => {
    await makeTemplate(device, classIds.dailyNote, "Morning")
    return device.data.dailyNoteIdNow("2026-01-05")
  },
  "a task with what stood under its line": async device => {
    const { data } = device
    const router = { state: { location: { pathname: "/journal", query: "" } }, navigate: () => {} }
    data.setRouter(router as never)
    const note = await createNote(device, "Week", line("call Tom", line("his number")))
    await data.loadBody(note)
    await settle(device)
    const snapshot = await data.conversionSnapshot(note)
    const targetId = crypto.randomUUID()
    const items = [{ blockId: topBlocks(device, note)[0]!, targetId, title: "call Tom" }]
    const after = data.convertBlocksToTasks(snapshot, note, items, Date.now(), "2026-01-02T10:00")
    const guard = { notice: "", busy: "convert.busy", writing: "convert.busy" } as const
    await data.runGuardedMerge(guard, () => data.writeConversion(snapshot, after, note))
    // The new task's id, not that of `Week`: the caller then looks for `his number`, which stood
    // under the converted line.
    return targetId
  },
}

// `test.for` hands over the entry as one array, hence the destructuring; the name fills `%s`.
test.for(Object.entries(ways))("%s stays on the device after its upload", async ([, write]) => {
  const device = await openDevice()
  const { data } = device
  const deletedLines = await watchLeaving(device)
  const note = await write(device)
  await waitUntil(() => linesIn(device, note), "the text")
  await settle(device)
  expect(await deletedLines()).toEqual([])
  // Going offline before the body is loaded means that it has to come from the device itself.
  device.goOffline()
  await data.loadBody(note)
  expect(stateOf(device).trees.get(note)!.isUnwritten).toBeUndefined()
})

test("a note counts as whole when the connection ended between its upload and the answer", async () => {
  const device = await openDevice()
  // Muted before the note exists, so that its upload can go out while the answer stays away. The
  // device is then killed and reopened offline, which leaves it only what it had stored.
  device.network.muteSockets()
  const note = await createNote(device, "Errands", line("milk"))
  await settle(device)
  device.goOffline()
  device.kill()
  const next = await reopen(device, { isOffline: true })
  await next.data.loadBody(note)
  expect(linesOf(next, note)).toEqual(["milk"])
  expect(next.data.isBodyLoading(note)).toBe(false)
  expect(await next.data.wholeBodyArrives(note)).toBe(true)
})

test("many new notes cost few new starts of the sync", async () => {
  const device = await openDevice()
  const { data } = device
  let starts = 0
  let wasConnecting = false
  data.syncDatabase.registerListener({
    statusChanged: ({ connecting }) => {
      // Counts only the change to connecting: the reports false, true, true, false, true make two
      // starts. One start per note would come to 60, far over the limit below.
      if (connecting && !wasConnecting) starts++
      wasConnecting = connecting
    },
  })
  const deletedLines = await watchLeaving(device)
  for (let count = 0; count < 60; count++) {
    await createNote(device, `Note ${count}`, line("text"))
    await pause(20)
  }
  await settle(device)
  expect(await deletedLines()).toEqual([])
  expect(starts).toBeLessThan(15)
})
