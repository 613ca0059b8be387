/*
 * Checks that two tabs on one shared local database, together with another device of the same
 * account, keep what each of them writes when their writes overlap. Every test gets its clients
 * from `openTabs`, which also registers them so that `afterEach` can close them. The tests force
 * an order of saves and uploads by going offline, by setting `mergeBusy` or by holding back
 * flushes and turns, and then poll with `shows` and `waitUntil`. Where tabs write into the same
 * lines online, the server's conflicts are checked as well, since words set aside there would not
 * count as merged.
 */
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { pause } from "#shared/lib/pause.ts"
import {
  createNote,
  line,
  linesOf,
  mergeNotes,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import { shareDatabase } from "../../../harness/sharedDatabase.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startPage } from "../../../harness/testDevices.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import { conflictsOf } from "../../../server/upload/conflicts.ts"
import { uploadQueueMaxId, uploadQueueTable } from "../schema/transactionMarks.ts"

let server: TestServer
/**
 * `openTabs` starts a page for each client in this list, so it counts on finding the list empty
 * when a test begins.
 */
const clients: TestClient[] = []

beforeAll(async () => {
  server = await startTestServer()
})
afterEach(async () => {
  // `splice(0)` empties the list before the first client closes, so a failing close can't leave
  // old clients to the next test.
  for (const client of clients.splice(0)) await client.close()
})
afterAll(() => server.close())

/** Two tabs of one browser, and another device of the same user. */
const openTabs = async (name: string) => {
  const account = await createAccount(server, name)
  // Only this client is given the shared database, and `right` is opened from it. `other` gets
  // neither, so it meets the two tabs through the server alone.
  const left = await openClient(server, account, { openDatabase: shareDatabase() })
  const right = await left.reopen()
  const other = await openClient(server, account)
  clients.push(left, right, other)
  for (const client of clients) await startPage(client)
  return { left, right, other }
}

/** Removes a line as the sync does when no page follows its note any more. */
const leaveDevice = ({ data }: TestClient, id: string) =>
  data.syncDatabase.writeTransaction(async tx => {
    // The highest queue id is read before the delete, in the same transaction. If it is 7 and the
    // delete queues entry 8, only 8 is dropped: the deletion is never uploaded, while uploads that
    // were already waiting stay.
    const last = await uploadQueueMaxId(tx)
    await tx.execute("DELETE FROM blocks WHERE id = ?", [id])
    await tx.execute(`DELETE FROM ${uploadQueueTable} WHERE id > ?`, [last])
  })

test("two tabs follow each other, offline too, and keep what both write", async () => {
  const { left, right } = await openTabs("Ada")
  const tabs = [left, right]
  const note = await createNote(left, "Plan", line("one"), line("two"))
  const old = await createNote(left, "Old", line("one"))
  await openOn(tabs, note)
  const [one, two] = topBlocks(left, note) as [string, string]

  // With both tabs offline, the right one can only learn of the words through what the tabs share
  // in the browser, not from the server.
  for (const tab of tabs) tab.goOffline()
  write(left, note, one, "offline")
  await shows(right, note, "offline", "two")
  await left.data.trashObject(old)
  await waitUntil(() => stateOf(right).objects.get(old)?.deletedAt, "the note in the trash")

  // Both write at the same time, before either has the other's text.
  write(left, note, two, "from the left")
  write(right, note, two, "from the right")
  // Not awaited until the right tab has changed the icon, so the two updates of one record
  // overlap. They touch different fields, and both have to survive.
  const renaming = left.data.updateObjectFields(note, { title: "Plans" })
  await right.data.updateObjectFields(note, { properties: { icon: "🌱" } })
  await renaming
  await Promise.all([
    left.data.toggleFavoriteObject(note),
    right.data.toggleFavoriteObject("starred on the right"),
  ])
  // Both tabs save while still offline, so neither connects with the other's edits missing from
  // the database.
  for (const tab of tabs) await tab.data.flushSaves()
  for (const tab of tabs) await tab.goOnline()

  for (const tab of tabs) {
    // Both tabs replaced "two", and neither text may win alone: the merged line holds the left
    // phrase and then the right one.
    await shows(tab, note, "offline", "from the left from the right")
    await waitUntil(() => stateOf(tab).objects.get(note)?.properties.icon, "the icon")
    await waitUntil(() => stateOf(tab).objects.get(note)?.title === "Plans", "the new title")
    await waitUntil(() => stateOf(tab).favorites.length === 2, "both favourites")
  }
  expect([...conflictsOf(server.store!, note)]).toEqual([])
})

test("who goes to another tab and writes on there has all words in the line", async () => {
  const { left, right, other } = await openTabs("Ada Two")
  const tabs = [left, right]
  const note = await createNote(left, "Plan", line("one"), line("1"), line("a"))
  await openOn([...tabs, other], note)
  const [one, number, letter] = topBlocks(left, note) as [string, string, string]

  // The other tab shows the words before the user gets there.
  write(left, note, one, "one two")
  left.lookAway()
  // The lines are compared once and not polled, so this pause is all the time that the right tab
  // has to show the words.
  await pause(150)
  expect(linesOf(right, note)).toEqual(["one two", "1", "a"])

  // It doesn't yet, since the user is too quick or the device too slow.
  write(left, note, number, "1 2")
  left.lookAway()
  // The right tab types on from "1" without the 2. Once "1 3" is saved, the stored line may hold
  // the 2 as well, and "1 3 4" must not be taken for its deletion. The outcome is "1 2 3 4".
  for (const text of ["1 3", "1 3 4"]) {
    write(right, note, number, text)
    await right.data.flushSaves()
  }
  // The server may have answered for the first words before the others are saved.
  write(left, note, letter, "a b")
  // The save is started but not awaited, so the right tab writes while it is still running.
  const saving = left.data.flushSaves()
  write(right, note, letter, "a c")
  await saving
  await waitUntil(async () => (await left.data.pendingChangeCount()) === 0, "the upload")
  await settle(right)
  for (const tab of [...tabs, other]) await shows(tab, note, "one two", "1 2 3 4", "a b c")
  expect([...conflictsOf(server.store!, note)]).toEqual([])
})

test("what two tabs wrote stays together in a line that has just left the device", async () => {
  const { left, right, other } = await openTabs("Ada Gone")
  const tabs = [left, right]
  const note = await createNote(left, "Plan", line("one"))
  await openOn([...tabs, other], note)
  const [one] = topBlocks(left, note) as [string]
  await settle(left)
  // The right tab doesn't show the words of the left one yet.
  right.data.outlineStore.setState({ mergeBusy: true })
  write(left, note, one, "one two")
  // The server needs "one two" before the row goes, because afterwards the database of the tabs no
  // longer has the line.
  await settle(left)
  await leaveDevice(left, one)
  right.data.outlineStore.setState({ mergeBusy: false })
  // The right tab writes from "one" and has never shown "two". Both texts lack that word, yet the
  // line must end as "one two three four".
  for (const text of ["one three", "one three four"]) {
    write(right, note, one, text)
    await right.data.flushSaves()
  }
  await settle(right)
  for (const client of [...tabs, other]) await shows(client, note, "one two three four")
  expect([...conflictsOf(server.store!, note)]).toEqual([])
})

test("what two tabs wrote in a line that another device had begun stays together in a line of its own", async () => {
  const { left, right, other } = await openTabs("Ada Three")
  const tabs = [left, right]
  const note = await createNote(left, "Plan", line("one"), line(""))
  await openOn([...tabs, other], note)
  // The first line is skipped: the blank second one is where all three clients write.
  const [, blank = ""] = topBlocks(left, note)
  await settle(left)
  for (const tab of tabs) tab.goOffline()
  write(left, note, blank, "it")
  write(right, note, blank, "rains")
  // Neither tab shows the other's words yet.
  for (const tab of tabs) tab.data.outlineStore.setState({ mergeBusy: true })
  // Both words are now saved in the shared database, though each tab still shows only its own.
  for (const tab of tabs) await tab.data.flushSaves()
  // The other device is online and settles first, so the server already has "call Tom" in this
  // line when the words of the tabs arrive.
  write(other, note, blank, "call Tom")
  await settle(other)
  for (const tab of tabs) await tab.goOnline()
  await settle(left)
  for (const tab of tabs) tab.data.outlineStore.setState({ mergeBusy: false })
  // This is only saved once the words have moved.
  write(left, note, blank, "it still")
  // Makes the left tab read the blocks again, now that `mergeBusy` no longer holds it back, while
  // its newest text still names the old line.
  await left.data.refreshTables(new Set(["blocks"]))
  await settle(left)
  for (const tab of tabs) {
    // The order of the words is left open, so they are sorted: "it still rains" and "rains it
    // still" both give "it,rains,still".
    const words = () => (linesOf(tab, note)[2] ?? "").split(" ").toSorted().join()
    await waitUntil(() => words() === "it,rains,still", "all words")
    expect(linesOf(tab, note).slice(0, 2)).toEqual(["one", "call Tom"])
  }
  expect([...conflictsOf(server.store!, note)]).toEqual([])
})

test("what two tabs write in lines whose link has just followed a merged note stays there", async () => {
  const { left, right, other } = await openTabs("Ada Four")
  const tabs = [left, right]
  const [garden, yard] = [await createNote(left, "Garden"), await createNote(left, "Yard")]
  const linkTo = (id: string, text: string) => [
    { type: "wikiLink" as const, attrs: { id } },
    { type: "text" as const, text },
  ]
  const lines = [" needs", " has", " is"].map(text => ({ content: linkTo(garden, text) }))
  const note = await createNote(left, "Plan", ...lines)
  await openOn([...tabs, other], note)
  const [needs, has, is] = topBlocks(left, note) as [string, string, string]
  const type = ({ data }: TestClient, id: string, text: string) =>
    data.dispatch({ type: "setContent", id, content: linkTo(garden, text) }, undefined, {
      objectId: note,
    })
  await settle(left)
  // Meanwhile the right tab doesn't read the database again.
  const { setState } = right.data.outlineStore
  setState({ mergeBusy: true })
  type(left, needs, " needs water")
  await settle(left)
  await mergeNotes(other, garden, yard)
  // True once each line in the tabs' database names the note that was merged into. The right tab
  // must not write before that, or its old links would not be out of date.
  const isFollowed = async () => {
    const { rows } = await left.data.dataStore.readBlocks({ objectId: note })
    return rows.every(({ content }) => content.includes(yard))
  }
  await waitUntil(isFollowed, "the changed links")
  setState({ mergeBusy: false })
  type(right, needs, " needs sun")
  type(right, has, " has roses")
  // Deletes a line whose link has changed in the database since this tab last read it. The changed
  // link must not bring the line back.
  right.data.dispatch({ type: "delete", ids: [is] }, undefined, { objectId: note })
  await settle(right)
  for (const tab of [...tabs, other]) {
    await shows(tab, note, "\ufffc needs water sun", "\ufffc has roses")
    const { blocks } = stateOf(tab).trees.get(note)!
    // The right tab sent this text with a link to the garden note, so the write has to keep the
    // words but not the old target.
    expect(blocks.get(has)!.content).toEqual(linkTo(yard, " has roses"))
  }
  expect([...conflictsOf(server.store!, note)]).toEqual([])
})

test("a note that one tab has no more use for stays up to date in the other", async () => {
  const { left, right, other } = await openTabs("Ben")
  const note = await createNote(left, "Plan", line("one"))
  await openOn([left, right, other], note)
  await settle(left)
  const { data } = left
  await data.openNote(data.homeObjectId())
  // With a target of 0 the eviction has no room to spare for the note, which the left tab left for
  // the home note just before.
  Object.assign(data.bodyLimits, { target: 0 })
  data.evictBodies()
  const isFollowed = async () => (await data.readFollowedBodies()).includes(note)
  await waitUntil(async () => !(await isFollowed()), "the eviction")
  // The left tab asks for another body after the eviction. That must not end the updates which the
  // right tab still needs.
  data.subscribeBody("another")

  write(other, note, topBlocks(other, note)[0]!, "by the other")
  await shows(right, note, "by the other")
})

/**
 * The trigger lies in the shared database, so inserts into this table fail for both tabs until
 * `makeRoom` drops it.
 */
const fillDisk = ({ data }: TestClient) =>
  data.syncDatabase.execute(`CREATE TRIGGER full_disk BEFORE INSERT ON local_pages
    BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END`)

/** The disk has room again, and this tab writes before the other one. */
const makeRoom = async ({ data }: TestClient) => {
  await data.syncDatabase.execute("DROP TRIGGER full_disk")
  await data.finishAllWrites()
}

test("a line that one tab had no room for, and another has written, is written on and not twice", async () => {
  const { left, right } = await openTabs("Cleo")
  const note = await createNote(left, "Plan", line("one"))
  await openOn([left, right], note)
  const [afterId] = topBlocks(left, note) as [string]
  await fillDisk(left)
  // The id is made here so that the test can later write in this very line.
  const blocks = [{ id: crypto.randomUUID(), ...line("Hello") }]
  left.data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: note })
  await left.data.flushSaves()
  expect(stateOf(left).saveState).toBe("error")
  await makeRoom(right)
  await shows(right, note, "one", "Hello")

  // The left tab failed to save the line itself, and the right one has stored it since. This edit
  // has to meet the stored row under the same id instead of adding a second "Hello".
  write(left, note, blocks[0]!.id, "Hello world")
  await settle(left)
  for (const tab of [left, right]) await shows(tab, note, "one", "Hello world")
})

test("a link to a new note stays one when another tab had room for it first", async () => {
  const { left, right } = await openTabs("Dora")
  const note = await createNote(left, "Plan", line(""))
  await openOn([left, right], note)
  const [id] = topBlocks(left, note) as [string]
  await fillDisk(left)
  const target = left.data.createInBackground(left.data.newObjectRecord("Garden", classIds.concept))
  const content = [{ type: "wikiLink" as const, attrs: { id: target } }]
  left.data.dispatch({ type: "setContent", id, content }, undefined, { objectId: note })
  left.leave()
  await pause(200)
  // The right tab writes the new note and the link to it while the left one is away. The left tab
  // then returns with the same work still unwritten.
  await makeRoom(right)
  left.comeBack()
  await settle(left)
  for (const tab of [left, right]) {
    expect(topBlocks(tab, note)).toEqual([id])
    expect(stateOf(tab).trees.get(note)!.blocks.get(id)!.content).toEqual(content)
    expect(stateOf(tab).objects.get(target)?.title).toBe("Garden")
  }
})

test("what one tab goes on typing is not taken over by another before its end", async () => {
  const { left, right } = await openTabs("Emil")
  const note = await createNote(left, "Plan", line("one"))
  await openOn([left, right], note)
  const [id] = topBlocks(left, note) as [string]
  // The left tab is too busy to write to the database.
  left.data.dataStore.apply = args => {
    left.data.recordWrite({ name: "apply", args })
    // The promise never settles, so the left tab's words can reach the right one only through what
    // `recordWrite` noted.
    return new Promise(() => {})
  }
  write(left, note, id, "one and")
  let endTurn = () => {}
  // Holds the right tab's turn until `endTurn` is called. The takeover begun next has to wait, and
  // "one and two" is typed in the meantime.
  void right.data.takeTurn(() => new Promise<void>(resolve => (endTurn = resolve)))
  const taking = right.data.finishAllWrites()
  await pause(50)
  write(left, note, id, "one and two")
  endTurn()
  await taking
  left.closeTab()
  await shows(right, note, "one and two")
})

test("what was written last in a closed tab is there after a crash of the browser a second later", async () => {
  const { left, right } = await openTabs("Ada Last")
  const note = await createNote(left, "Plan", line("one"))
  await openOn([left], note)
  const before = Date.now()
  // Puts the words clearly after `before`, the moment to which the crash goes back.
  await pause(5)
  write(left, note, topBlocks(left, note)[0]!, "one two")
  left.closeTab()
  await pause(1000)
  // Local storage has never heard of the words.
  right.crash(before)
  const next = await right.reopen()
  // Opened outside `openTabs`, so it has to be listed here to be closed after the test.
  clients.push(next)
  await startPage(next)
  await openOn([next], note)
  await shows(next, note, "one two")
})
