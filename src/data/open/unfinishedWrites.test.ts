/*
 * Ends pages in the middle of their writes and checks what the next page on the same device makes
 * of them. A test starts writes without awaiting them, calls closeTab, crash or kill, and then
 * compares the rows and stores of a page opened afterwards. In between, a page from
 * `client.reopen()` can act as another tab that changes the database first, whereas `reopen` of
 * testDevices gives the page that has to finish the writes. Leftover writes must be repeated
 * without undoing newer data.
 */
import { rm } from "node:fs/promises"
import { expect, test } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { pause } from "#shared/lib/pause.ts"
import {
  createNote,
  line,
  openOn,
  settle,
  shows,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { startPage, testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, openDevices, reopen } = testDevices()

/**
 * Reads the stored rows, not the store of the page, and puts them in the order of their sort keys.
 * A block with a parent gets "- " in front, so the compared text also shows the nesting.
 */
const linesOf = async ({ data }: TestClient, objectId: string) => {
  const { rows } = await data.dataStore.readBlocks({ objectId })
  return rows
    .sort((a, b) => (a.sort_key < b.sort_key ? -1 : 1))
    .map(({ content, parent_id }) => `${parent_id ? "- " : ""}${JSON.parse(content)[0]?.text}`)
}

test("what was typed in the last moment of a page is there on the next one", async () => {
  const [client, other] = await openDevices()
  const { data } = client
  const note = data.newObjectRecord("Plan", classIds.concept)
  const tree = await data.persistNewObject(
    note,
    ["a", "b", "c", "d", "e"].map(text => line(text)),
  )
  data.setTree(note.id, tree)
  const [a, b, c, d, e] = tree.children.get("__root__")!
  const target = { objectId: note.id }
  await openOn([other], note.id)
  write(client, note.id, a!, "a, being written")
  // Not awaited, so that the page ends with one save under way and the changes below still behind
  // it.
  const writing = data.flushSaves()
  for (const id of [a, b, c]) write(client, note.id, id!, "typed last")
  data.dispatch({ type: "delete", ids: [d!] }, undefined, target)
  data.dispatch({ type: "insertAfter", afterId: e!, blocks: [line("new")] }, undefined, target)
  client.closeTab()
  void writing

  // Another tab and another device change the note before the next page finishes the writes.
  write(other, note.id, c!, "changed since")
  const otherTab = await client.reopen()
  const sql = "UPDATE blocks SET parent_id = ? WHERE id = ?"
  // Moves "b" under "a" behind the closed page's back. Its late text must arrive without putting
  // the block back at the top, hence "- typed last" below.
  await otherTab.data.syncDatabase.execute(sql, [a!, b!])
  otherTab.data.subscribeBody(note.id)
  // The other device's text has to be in the database before the next page starts, or there would
  // be nothing newer for the late text of "c" to meet.
  const isReceived = async () => (await linesOf(otherTab, note.id)).includes("changed since")
  await waitUntil(isReceived, "the other device's text")
  otherTab.kill()

  const next = await reopen(client)
  // "a" and "b" take the late text, "c" keeps the newer one, "d" is deleted and the new line
  // follows "e".
  expect(await linesOf(next, note.id)).toEqual([
    "typed last",
    "- typed last",
    "changed since",
    "e",
    "new",
  ])
  // The server has kept the late text as a version of its own.
  await waitUntil(() => {
    const [notice] = next.data.noticeStore.getState().items
    return notice?.code === "notices.conflict"
  })
})

test("after a crash, only what the database lacks is repeated from the older local storage", async () => {
  const client = await openDevice()
  const { data } = client
  const lines = ["going on", "deleted", "deleted and restored"].map(text => line(text))
  const note = await createNote(client, "Plan", ...lines)
  await openOn([client], note)
  const [first, second, third] = topBlocks(client, note) as [string, string, string]
  const target = { objectId: note }
  // Notes a moment after each text. The pauses on both sides keep that moment clearly apart from
  // the writes before and after it.
  const typeAndSave = async (id: string, ...texts: string[]) => {
    for (const text of texts) {
      write(client, note, id, text)
      await pause(5)
      storedAt.push(Date.now())
      await pause(5)
    }
    await data.flushSaves()
  }
  // Moments to which the test later sets the local storage back, while the database keeps its
  // newest state. What the storage then holds has long been written.
  const storedAt: number[] = []
  await typeAndSave(first, "going on and", "going on and on")
  await typeAndSave(second, "still", "still there")
  data.dispatch({ type: "delete", ids: [third] }, undefined, target)
  storedAt.push(Date.now())
  await pause(5)
  await data.flushSaves()
  data.dispatch({ type: "delete", ids: [second] }, undefined, target)
  await data.flushSaves()
  // The two undos bring back the second and the third line. Deleting the second again leaves the
  // first and the third, so the older storage holds deletions and texts that no longer apply.
  data.undo()
  data.undo()
  data.dispatch({ type: "delete", ids: [second] }, undefined, target)
  await typeAndSave(first, "going on and on and on")
  await settle(client)
  // Without a connection a needlessly repeated change can't be uploaded, and would show in
  // pendingChangeCount below.
  client.goOffline()

  let page = client
  // Goes from the latest moment back to the earliest, so the leftovers get older with each crash.
  for (const time of storedAt.reverse()) {
    page.crash(time)
    page = await reopen(page, { isOffline: true })
    expect(await linesOf(page, note)).toEqual(["going on and on and on", "deleted and restored"])
    // The server would set an older text aside, as if somebody else had written it.
    expect(await page.data.pendingChangeCount()).toBe(0)
  }
  await openOn([page], note)
  // The counterpart to the loop: this text isn't flushed, so the database lacks it and the next
  // page must repeat it.
  write(page, note, first, "typed last")
  // Puts the moment of the crash after the write, as both could otherwise fall into the same
  // millisecond.
  await pause(1)
  page.crash(Date.now())
  const next = await reopen(page, { isOffline: true })
  expect(await linesOf(next, note)).toEqual(["typed last", "deleted and restored"])
})

test("a large paste that was being written when its page was closed is there on the next one", async () => {
  const client = await openDevice()
  const { data } = client
  const note = await createNote(client, "Plan", line("first"))
  await openOn([client], note)
  const blocks = Array.from({ length: 300 }, (_, index) => line(`pasted ${index}`))
  const afterId = topBlocks(client, note)[0]!
  data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: note })
  void data.flushSaves()
  // Gives the save one microtask to begin. The page is then closed before 300 blocks can be
  // written.
  await Promise.resolve()
  client.closeTab()
  const next = await reopen(client)
  // The first line and the 300 pasted ones.
  expect(await linesOf(next, note)).toHaveLength(301)
})

test("a rename in the last moment of a page is there on the next one", async () => {
  const client = await openDevice()
  const { data } = client
  const note = data.newObjectRecord("Plan", classIds.concept, { icon: "🌱" })
  await data.persistNewObject(note)
  // Two changes of the same object are left over. The title must end as the later of the two,
  // "Plans for spring".
  void data.updateObjectFields(note.id, { title: "Plans", properties: { icon: "🌲" } })
  void data.updateObjectFields(note.id, { title: "Plans for spring" })
  client.closeTab()

  const otherTab = await client.reopen()
  // Sets an icon that is neither the one before the unfinished change nor the one it wanted. The
  // next page must keep it and still carry out the rename, so the fields are judged one by one.
  await otherTab.data.syncDatabase.execute(
    `UPDATE objects SET properties = json_set(properties, '$.icon', '🌳') WHERE id = ?`,
    [note.id],
  )
  otherTab.kill()

  const next = await reopen(client)
  expect(next.data.outlineStore.getState().objects.get(note.id)).toMatchObject({
    title: "Plans for spring",
    properties: { icon: "🌳" },
  })
  expect(next.data.unfinishedWrites()).toEqual([])
})

test("whatever goes through the data store in the last moment is there on the next page", async () => {
  const client = await openDevice()
  const { data } = client
  const old = data.newObjectRecord("Old plan", classIds.concept)
  await data.persistNewObject(old)
  // The defaults are loaded first, so that setting them below starts from what is stored.
  await data.noteLayoutDefaults.load()
  const note = data.newObjectRecord("Untitled", classIds.concept)
  // None of the writes from here to closeTab is awaited, and some build on others: the title, the
  // line and the favorite all need this note, which is itself still being stored.
  data.createInBackground(note)
  void data.updateObjectFields(note.id, { title: "Plan" })
  void data.trashObject(old.id)
  // The line of this tree isn't in the database yet. Typing in it must therefore store the block
  // itself and not just a new text for it.
  const placeholder = treeFromSpecs([{ id: "line", content: [] }], 0)
  data.setTree(note.id, { ...placeholder, isUnwritten: true })
  write(client, note.id, "line", "typed")
  void data.createClass("Recipe")
  void data.toggleFavoriteObject(note.id)
  void data.noteLayoutDefaults.set({ system: "document" })
  const log = ["log", data.currentSpaceId(), note.id, "2024-05-01", "done", "10:00"]
  // A plain statement must be kept for the next page as well, together with the values that its
  // function gives.
  void data.queuedSql.execute(
    "INSERT INTO task_log (id, space_id, task_id, day, action, at) VALUES (?, ?, ?, ?, ?, ?)",
    () => log,
  )
  client.closeTab()

  const next = await reopen(client)
  const { dataStore, outlineStore, syncDatabase } = next.data
  const { objects, favorites } = outlineStore.getState()
  expect(objects.get(note.id)?.title).toBe("Plan")
  expect(objects.get(old.id)?.deletedAt).toBeTypeOf("number")
  expect(favorites).toEqual([note.id])
  expect(await linesOf(next, note.id)).toEqual(["typed"])
  const { rows: classes } = await dataStore.listClasses()
  expect(classes.map(({ definition }) => JSON.parse(definition).name)).toEqual(["Recipe"])
  const layouts = await dataStore.getSetting({ key: "noteLayouts", scope: "space" })
  expect(layouts.value).toBe('{"system":"document"}')
  expect(await syncDatabase.getAll("SELECT day FROM task_log")).toEqual([{ day: "2024-05-01" }])
})

test("what is changed after the browser has deleted the database is there on the next page", async () => {
  const client = await openDevice()
  const { data, databaseFile } = client
  const old = await createNote(client, "Old plan", line("first"))
  await settle(client)
  client.goOffline()
  // Made offline, so the server doesn't have it. After the file is gone, its text can't come from
  // there.
  const unsent = await createNote(client, "Unsent", line("written offline"))
  // The browser puts an empty file in the place of the deleted one.
  for (const table of ["blocks", "local_pages"]) {
    await data.syncDatabase.execute(`DROP TABLE ${table}`)
  }
  // The page still reports success although tables are missing, so the change has to be kept
  // somewhere outside the database.
  expect(await data.updateObjectFields(old, { title: "Older plan" })).toBe(true)
  const note = data.newObjectRecord("Plan", classIds.concept)
  await data.persistNewObject(note, [line("typed")])
  expect(await data.toggleFavoriteObject(note.id)).toBe(true)
  client.closeTab()
  // SQLite keeps its write-ahead log and the index to it in files beside the database. They go
  // too, so that nothing of the old one is left; `force` passes over those that don't exist.
  for (const suffix of ["", "-wal", "-shm"]) await rm(databaseFile + suffix, { force: true })

  const next = await reopen(client)
  const { objects, favorites } = next.data.outlineStore.getState()
  expect([old, note.id].map(id => objects.get(id)?.title)).toEqual(["Older plan", "Plan"])
  expect(favorites).toEqual([note.id])
  expect(await linesOf(next, note.id)).toEqual(["typed"])
  expect(next.data.unfinishedWrites()).toEqual([])
  // The new database first has to fill up again. Then the note that was never sent must show its
  // text too.
  await settle(next)
  await openOn([next], unsent)
  await shows(next, unsent, "written offline")
})

test("a page whose database another tab found damaged keeps showing what is written there", async () => {
  const [client, other] = await openDevices()
  const { data } = client
  const note = await createNote(client, "Plan", line("first"))
  await openOn([client, other], note)
  await settle(client)
  data.startRemoteRefresh()
  await pause(500)
  // Set by hand, as if another tab had found the database damaged.
  data.safeLocalStorage()!.setItem("plenk-os:database-deletions", "1")
  expect(await data.updateObjectFields(note, { title: "Second plan" })).toBe(true)
  // A change from another device makes the refresh read this note again. The wait after it gives
  // an older title the chance to replace "Second plan", which must not happen.
  await other.data.updateObjectFields(note, { properties: { aliases: ["Sow"] } })
  const alias = "SELECT 1 FROM objects WHERE instr(properties, 'Sow')"
  await waitUntil(() => data.syncDatabase.getOptional(alias), "the alias")
  await pause(1000)
  expect(data.outlineStore.getState().objects.get(note)?.title).toBe("Second plan")
  expect(await data.updateObjectFields(note, { title: "Third plan" })).toBe(true)
  write(client, note, topBlocks(client, note)[0]!, "first and second")
  await data.flushSaves()
  client.closeTab()

  const next = await reopen(client)
  expect(next.data.outlineStore.getState().objects.get(note)?.title).toBe("Third plan")
  expect(await linesOf(next, note)).toEqual(["first and second"])
})

test("what can't be written yet stays for the next page, and a page in memory leaves it alone", async () => {
  const client = await openDevice()
  const { data } = client
  const note = data.newObjectRecord("Plan", classIds.concept)
  await data.persistNewObject(note)
  void data.updateObjectFields(note.id, { title: "Plans" })
  void data.createClass("Recipe")
  client.closeTab()

  const failing = await client.reopen()
  const { syncDatabase } = failing.data
  // Makes each insert into this table fail with an error like that of a broken disk, so the
  // leftover writes can't be finished.
  await syncDatabase.execute(`CREATE TRIGGER full_disk BEFORE INSERT ON local_pages
    BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END`)
  await startPage(failing)
  await failing.data.finishAllWrites()
  // The rename and the new class: a failed attempt must not remove them.
  expect(failing.data.unfinishedWrites()).toHaveLength(2)
  expect(failing.data.outlineStore.getState().saveState).toBe("error")
  // The database would take the writes again from here on. If they still stay, it is because the
  // page is in memory.
  await syncDatabase.execute("DROP TRIGGER full_disk")

  failing.data.stopWriting()
  failing.data.setSaveState("memory")
  await failing.data.finishAllWrites()
  expect(failing.data.unfinishedWrites()).toHaveLength(2)
  failing.kill()

  // A page that does save finishes what both earlier ones left.
  const next = await reopen(failing)
  expect(next.data.unfinishedWrites()).toEqual([])
  expect(next.data.outlineStore.getState().objects.get(note.id)?.title).toBe("Plans")
})
