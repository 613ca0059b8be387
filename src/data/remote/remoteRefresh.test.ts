/*
 * Runs one or two clients and checks what a page shows after its database has changed from
 * elsewhere: through another device, through raw SQL, or through rows put straight into the data
 * store. Most tests create a note on one client, open it on those that take part, edit, and then
 * await the expected lines, because changes arrive asynchronously. Block ids read from one client
 * are used on the other too, since both hold the same blocks. Where a later edit must follow an
 * earlier one, the test settles the first writer in between, so the order of the awaits is part of
 * each scenario.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { pause } from "#shared/lib/pause.ts"
import {
  createNote,
  line,
  linesOf,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, openDevices, reopen } = testDevices()

/**
 * The pane gets the note before the caret is set, as the caret is described by its pane and a line
 * in it. While it stands there, versions of that line from elsewhere are held back, until a test
 * calls `setEditing(null)`.
 */
const putCaret = ({ data }: TestClient, objectId: string, id: string) => {
  data.setPane("main", { objectId, scope: null })
  data.setEditing({ pane: "main", id, caret: "end" })
}

test("two devices write in one note, and each sees the other's lines", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"), line("two"), line("three"))
  await openOn([a, b], note)
  const [one, two, three] = topBlocks(a, note)
  // Keeps the block object itself, not a copy. The `toBe` further down compares identity, so a
  // refresh that rebuilds the line nobody edited fails, even if the text is equal.
  const untouched = stateOf(b).trees.get(note)!.blocks.get(three!)
  write(a, note, one!, "one, by A")
  write(b, note, two!, "two, by B")
  await shows(a, note, "one, by A", "two, by B", "three")
  await shows(b, note, "one, by A", "two, by B", "three")
  expect(stateOf(b).trees.get(note)!.blocks.get(three!)).toBe(untouched)

  // With every line deleted, the test doesn't spell out what remains. It takes A's outline right
  // after the deletion as the measure, and B has to arrive at the same.
  a.data.dispatch({ type: "delete", ids: [one!, two!, three!] }, undefined, { objectId: note })
  await shows(b, note, ...linesOf(a, note))
})

test("a note that gets an older version without a line still has one to write in", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"), line("two"))
  await openOn([a, b], note)
  await settle(a)
  // Plain SQL bypasses A's store and its editing, so the note's object stays while all its blocks
  // go. B must then show one empty line instead of an outline with nothing to put the caret in.
  await a.data.syncDatabase.execute("DELETE FROM blocks WHERE object_id = ?", [note])
  await shows(b, note, "")
  // The id is read again from B, because the old lines are gone. Writing there must store the line
  // as a real block, otherwise A would have nothing to show.
  write(b, note, topBlocks(b, note)[0]!, "new")
  await shows(a, note, "new")
  await shows(b, note, "new")
})

test("the echo of one's own edit redraws nothing, and undo still works", async () => {
  const client = await openDevice()
  const note = await createNote(client, "Plan", line("one"), line("two"))
  await openOn([client], note)
  write(client, note, topBlocks(client, note)[0]!, "changed")
  // Taken after the edit but before its echo. The same tree object must still be in the store once
  // the echo has been handled; an equal but rebuilt one would fail `toBe`.
  const tree = stateOf(client).trees.get(note)
  await settle(client)
  expect(stateOf(client).trees.get(note)).toBe(tree)
  expect(client.data.undo()).toBe(true)
  expect(linesOf(client, note)).toEqual(["one", "two"])
})

test("undo in a note that another device has changed says so before it takes back anything in other notes", async () => {
  const [a, b] = await openDevices()
  const letter = await createNote(a, "Letter", line("Dear"))
  const note = await createNote(a, "Plan", line("one"), line("two"))
  await openOn([a], letter)
  await openOn([a, b], note)
  a.data.watchHistoryFailures()
  const [one, two] = topBlocks(a, note)
  write(a, letter, topBlocks(a, letter)[0]!, "Dear Tom, a long letter")
  // Two edits within one millisecond would have no order.
  await pause(5)
  write(a, note, one!, "")
  await settle(a)
  // This change divides A's history in the note: emptying line one lies before it, writing "new"
  // lies after it. The undo steps below depend on that order.
  write(b, note, two!, "two, by B")
  await shows(a, note, "", "two, by B")
  const toasts: string[] = []
  a.data.setToaster({ show: ({ id }) => toasts.push(id), dismiss: () => {} })
  // The words that were written after the other device's change can be undone.
  write(a, note, one!, "new")
  // Takes back "new", which is younger than B's change. Line one is empty again, B's line stays,
  // and no message appears.
  a.data.undo()
  expect([linesOf(a, note), toasts]).toEqual([["", "two, by B"], []])
  // The next step would be the emptying of line one, which is older than B's change. This call
  // only reports "history" and must leave the letter alone; otherwise the user would lose text in
  // a note that may not even be in view.
  a.data.undo()
  expect(linesOf(a, letter)).toEqual(["Dear Tom, a long letter"])
  expect(toasts).toEqual(["history"])
  // Having been told once, the user gets to the older step: the letter goes back to "Dear", and
  // the list of toasts doesn't grow.
  a.data.undo()
  expect(linesOf(a, letter)).toEqual(["Dear"])
  expect(toasts).toEqual(["history"])
})

test("a line changes under nobody who writes in it, and what both wrote there is told as a conflict", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"), line("two"))
  await openOn([a, b], note)
  const [one, two] = topBlocks(a, note)
  // The user composes a word for as long as the caret is in the line.
  a.data.setCaretReader(() => ({ id: one!, offset: 3, isComposing: true }))
  // From here on line one is busy on A and line two is not, so the two edits by B must be treated
  // differently.
  putCaret(a, note, one!)
  write(b, note, one!, "one, by B")
  write(b, note, two!, "two, by B")
  // Line two serves as the sign that B's changes are coming in, while line one still has its old
  // text.
  await shows(a, note, "one", "two, by B")

  // Leaving the line releases the held version, without any further change in the database.
  a.data.setEditing(null)
  await shows(a, note, "one, by B", "two, by B")

  putCaret(a, note, one!)
  write(b, note, one!, "again, by B")
  // B's text has to be through before A writes. A then edits a line whose newer version it hasn't
  // been shown, which makes this a conflict and not two edits in sequence.
  await settle(b)
  write(a, note, one!, "by A, who sees the old line")
  await settle(a)
  // A function, so that each poll reads the current notices and not those of the first moment.
  const codes = () => a.data.noticeStore.getState().items.map(({ code }) => code)
  await waitUntil(() => codes().includes("notices.conflict"), "the notice")
  a.data.setEditing(null)
  // B's text stays in the line on both devices. A's words don't overwrite it and aren't mixed into
  // it; the notice tells of them.
  await shows(a, note, "again, by B", "two, by B")
  expect(linesOf(b, note)).toEqual(["again, by B", "two, by B"])
})

test("what is edited in a line keeps what was changed beside it elsewhere", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"), line("two"))
  await openOn([a, b], note)
  const [one, two] = topBlocks(a, note)
  putCaret(a, note, two!)
  write(b, note, two!, "two, by B")
  await settle(b)
  // Indenting changes the place of line two while A still shows its old text. Saving the move must
  // not write "two" back over B's words.
  a.data.dispatch({ type: "indent", ids: [two!] })
  a.data.setEditing(null)
  // The leading "-" stands for one level of depth, so this line checks A's indent and B's text
  // together.
  await shows(a, note, "one", "-two, by B")
  await shows(b, note, "one", "-two, by B")
  // Line two is now a child of line one, which leaves a single block at the top.
  expect(topBlocks(b, note)).toEqual([one])
})

test("a line that begins a part elsewhere is found there, in a note that is open", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"), line("two"))
  await openOn([a, b], note)
  const [one] = topBlocks(a, note) as [string]
  // The part is loaded on A before the move, so that its outline is there to take the line.
  await a.data.loadPart(note, "agency")
  a.data.setPane("main", { objectId: note, scope: null })
  expect(a.data.moveBlocksToPart("main", [one], "agency")).toBe(true)
  // B hasn't loaded this part itself, so its tree may be missing at first, hence the `?.`. A
  // part's tree is kept under the note's id, a "#" and the part's name.
  await waitUntil(() => stateOf(b).trees.get(`${note}#agency`)?.blocks.has(one), "the line")
  await shows(b, note, "two")
})

test("words that have got a line of their own are followed there, also when the other one is gone", async () => {
  const client = await openDevice()
  const note = await createNote(client, "Diary", line("morning"), line("rain all day"))
  await openOn([client], note)
  const [morning, taken] = topBlocks(client, note)
  // Both statements share one transaction. Otherwise a refresh could run between them and see the
  // new id without the row that links it to the old line.
  await client.data.syncDatabase.writeTransaction(async tx => {
    await tx.execute("INSERT INTO local_own_words (own_id, line_id) VALUES ('own', ?)", [taken])
    await tx.execute("UPDATE blocks SET id = 'own' WHERE id = ?", [taken])
  })
  // Waits for the id and not for the text: the words are the same before and after, so a check of
  // the lines would pass at once.
  await waitUntil(() => topBlocks(client, note)[1] === "own", "the new line")
  // The new id has to replace the old one in its place. A leftover of the old block would make a
  // third entry or shift the order.
  expect(topBlocks(client, note)).toEqual([morning, "own"])
})

test("folding elsewhere arrives, but not above the caret", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one", line("child")), line("two"))
  a.data.startCollapseSync()
  b.data.startCollapseSync()
  await openOn([a, b], note)
  const [one, two] = topBlocks(a, note)
  const [child] = stateOf(a).trees.get(note)!.children.get(one!)!
  // The caret is in the child, the very line that folding its parent would hide.
  putCaret(b, note, child!)
  a.data.dispatch({ type: "toggleCollapse", id: one! }, undefined, { objectId: note })
  // A later edit in a line that isn't busy on B. Once "later" shows, B has refreshed since, and
  // the missing fold isn't just a matter of waiting too briefly.
  write(a, note, two!, "later")
  await shows(b, note, "one", "-child", "later")
  // Looks a second time after B has settled, in case the fold slips in late.
  await settle(b)
  expect(linesOf(b, note)).toEqual(["one", "-child", "later"])
  // The fold doesn't change either while another window has the focus.
  onTestFinished(() => void vi.unstubAllGlobals())
  vi.stubGlobal("document", Object.assign(new EventTarget(), { hasFocus: () => false }))
  write(a, note, two!, "later still")
  await shows(b, note, "one", "-child", "later still")
  b.data.setEditing(null)
  // The helper lists hidden lines as well, so "-child" remains and the fold is seen only from the
  // "…" after "one".
  await shows(b, note, "one…", "-child", "later still")
})

test("without a connection, also after a reload, another tab's edits show", async () => {
  const first = await openDevice()
  const note = await createNote(first, "Plan", line("one"))
  await openOn([first], note)
  await settle(first)
  // The second client starts from what the first one stored on the device. As it is then taken
  // offline, the edit below can only reach its page through the local database.
  first.kill()
  const client = await reopen(first)
  client.goOffline()
  await openOn([client], note)
  const { dataStore } = client.data
  const { rows } = await dataStore.readBlocks({ objectId: note })
  const content = JSON.stringify([{ type: "text", text: "from the other tab" }])
  // Only the content differs. Version and time are copied from the old rows, as when another tab
  // writes, so a refresh can't rely on these two to notice the change.
  const upserts = rows.map(row => ({ ...row, content }))
  await dataStore.apply({ objectId: note, upserts, deletes: [] })
  await shows(client, note, "from the other tab")
})

test("what was written offline in several notes survives a reload and reaches the others", async () => {
  const [a, b] = await openDevices()
  const notes = [await createNote(a, "X", line("x")), await createNote(a, "Y", line("y"))]
  for (const note of notes) await openOn([a, b], note)
  a.goOffline()
  for (const note of notes) write(a, note, topBlocks(a, note)[0]!, `offline in ${note}`)
  // Must come before `kill`, since edits that are still only in the page's memory would be lost
  // with it.
  await a.data.flushSaves()
  a.kill()
  const next = await reopen(a)
  for (const note of notes) {
    await next.data.openNote(note)
    // Checked without waiting: the offline text must be there as soon as the note is open, not
    // only after an answer from the server.
    expect(linesOf(next, note)).toEqual([`offline in ${note}`])
    await shows(b, note, `offline in ${note}`)
  }
})

/** Types lines one after the other, beginning at the end of the line with the index `top`. */
const typeLines = (client: TestClient, note: string, top: number, ...lines: string[]) => {
  for (const [index, text] of lines.entries()) {
    const id = topBlocks(client, note)[top + index]!
    // The whole content goes into `before`, so the line is split at its very end and keeps all its
    // text.
    const before = stateOf(client).trees.get(note)!.blocks.get(id)!.content
    const op = { type: "split", id, before, after: textToContent(text) } as const
    client.data.dispatch(op, undefined, { objectId: note })
  }
}

const loseNetwork = async (...clients: TestClient[]) => {
  // `goOffline` isn't awaited, so the status is polled below. Lines typed too early might still go
  // out over the old connection.
  for (const client of clients) client.goOffline()
  const isOffline = ({ data }: TestClient) => !data.syncDatabase.currentStatus.connected
  await waitUntil(() => clients.every(isOffline), "no connection")
}

/** Connects both devices. Returns the lines that both show then, joined by blanks. */
const meet = async (a: TestClient, b: TestClient, note: string) => {
  // One client after the other: A's lines are through before B connects, so B is the one that
  // meets changes made in its absence.
  for (const client of [a, b]) {
    await client.data.flushSaves()
    await client.goOnline()
    await settle(client)
  }
  await shows(b, note, ...linesOf(a, note))
  return linesOf(a, note).join(" ")
}

test("what two devices write offline at the same place stays together", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("first"), line("last"))
  await openOn([a, b], note)
  for (const { data } of [a, b]) data.startSyncStatus()
  await loseNetwork(a, b)
  typeLines(a, note, 0, "a1", "a2", "a3", "a4")
  typeLines(b, note, 0, "b1", "b2")
  const blocks = [line("b3"), line("b4")]
  // B shows first, b1, b2, last at this point, so index 2 is b2, and b3 and b4 continue B's own
  // run.
  const afterId = topBlocks(b, note)[2]!
  b.data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: note })
  // Either run may come first, but they must not interleave. The pattern also demands that "first"
  // and "last" are still at the edges; otherwise nothing is cut off and the comparison fails.
  expect(["a1 a2 a3 a4 b1 b2 b3 b4", "b1 b2 b3 b4 a1 a2 a3 a4"]).toContain(
    (await meet(a, b, note)).replace(/^first (.*) last$/, "$1"),
  )
})

test("lines written offline stand before those that others have added below meanwhile", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("last"))
  await openOn([a, b], note)
  for (const { data } of [a, b]) data.startSyncStatus()
  // Only B loses the connection, so A's three lines get away while B still sees "last" as the end
  // of the note.
  await loseNetwork(b)
  typeLines(a, note, 0, "a1", "a2", "a3")
  typeLines(b, note, 0, "b1", "b2", "b3")
  // B's lines stay right under the line they were typed below and push A's down, although A's were
  // there first.
  expect(await meet(a, b, note)).toBe("last b1 b2 b3 a1 a2 a3")
})

test("two devices that begin the same day's note apart have their lines one after the other", async () => {
  const [a, b] = await openDevices()
  for (const { data } of [a, b]) {
    data.startSyncStatus()
    await data.loadSpaceId()
  }
  const note = await a.data.ensureDailyNote()
  await openOn([a, b], note)
  await loseNetwork(b)
  for (const [client, name] of [
    [a, "a"],
    [b, "b"],
  ] as const) {
    // Both fill the first line instead of adding one, so a1 and b1 compete for the same place.
    // Both must survive, and b1 must still lead B's other lines.
    write(client, note, topBlocks(client, note)[0]!, `${name}1`)
    typeLines(client, note, 0, `${name}2`, `${name}3`)
  }
  expect(await meet(a, b, note)).toBe("a1 a2 a3 b1 b2 b3")
})

test("writing in a note that was put into the trash elsewhere brings it back", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"))
  await openOn([a, b], note)
  a.goOffline()
  await b.data.trashObject(note)
  // The deletion has to be through before A saves, so that A's edit meets a note that is already
  // in the trash.
  await settle(b)
  write(a, note, topBlocks(a, note)[0]!, "still needed")
  await a.data.flushSaves()
  await a.goOnline()
  await waitUntil(() => stateOf(b).objects.get(note)!.deletedAt === undefined, "the note")
  await shows(b, note, "still needed")
  const codes = () => a.data.noticeStore.getState().items.map(({ code }) => code)
  // The notice is expected on A, whose edit brought the note back without A having known that it
  // was deleted.
  await waitUntil(() => codes().includes("notices.restored"), "the notice")
  expect(stateOf(a).objects.get(note)!.deletedAt).toBeUndefined()
})

test("a favourite that was deleted elsewhere and comes back is one again", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan")
  await a.data.toggleFavoriteObject(note)
  await openOn([a, b], note)
  await waitUntil(() => stateOf(b).favorites.length, "the favourite")
  // B goes to another note first, so that the deleted one isn't the note it is showing.
  await b.data.openNote(b.data.homeObjectId())
  a.goOffline()
  await b.data.dataStore.deleteObjectForever({ id: note })
  await settle(b)
  // The favourite must really be gone on B. Otherwise the last wait would pass without anything
  // having come back.
  expect(stateOf(b).favorites).toEqual([])

  // A still has the note while offline, and changing its title is what makes it return. A doesn't
  // mark it as a favourite again.
  await a.data.updateObjectFields(note, { title: "Still needed" })
  await a.goOnline()
  await waitUntil(() => stateOf(b).objects.has(note), "the note")
  await waitUntil(() => stateOf(b).favorites.length, "the favourite")
})

test("a note whose rows have left the device stays whole, and what was deleted stays deleted", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"), line("two"), line("three"))
  await openOn([a, b], note)
  await settle(a)
  const { data } = a
  const { handle } = data.subscribeBody(note)!
  ;(await handle).unsubscribe()
  await data.unfollowBodies([note])
  data.subscribeBody("another")
  const storedRows = async () => (await data.dataStore.readBlocks({ objectId: note })).rows
  // From here on A has the outline only in its page and not one row of it in the database. A
  // refresh must not take that for a note that has been emptied.
  await waitUntil(async () => (await storedRows()).length === 0, "the eviction")

  const [one, two] = topBlocks(a, note)
  write(a, note, one!, "changed")
  data.dispatch({ type: "delete", ids: [two!] }, undefined, { objectId: note })
  await settle(a)
  // "three" has no row on the device and wasn't edited, so it would be the first to vanish if the
  // few returning rows were taken for the whole note.
  expect(linesOf(a, note)).toEqual(["changed", "three"])
  await shows(b, note, "changed", "three")

  write(b, note, one!, "changed by B")
  // Following the body brings the rows back. B's text must arrive with them, and "two" must not.
  await data.followBody(note, { ttl: 1000 })
  await shows(a, note, "changed by B", "three")
})

test("a note that was merged elsewhere never goes without a word of where it went", async () => {
  const [a, b] = await openDevices()
  const [source, target] = [await createNote(a, "X"), await createNote(a, "Y")]
  await openOn([a, b], source)
  await settle(a)
  const seen: (string | undefined)[] = []
  b.data.outlineStore.subscribe(({ objects, redirects }) => {
    // Records the redirect in each state that lacks the note, so that even a brief gap without one
    // leaves an `undefined` in the list.
    if (!objects.has(source)) seen.push(redirects.get(source))
  })
  await a.data.syncDatabase.writeTransaction(async tx => {
    await tx.execute("DELETE FROM objects WHERE id = ?", [source])
    await tx.execute("INSERT INTO object_redirects (id, space_id, target_id) VALUES (?, ?, ?)", [
      source,
      a.data.currentSpaceId(),
      target,
    ])
  })
  await waitUntil(() => !stateOf(b).objects.has(source), "the merge")
  // One state without a redirect would add a second member to the set and fail here, even if the
  // final state is right.
  expect(new Set(seen)).toEqual(new Set([target]))
})

test("a block that goes to another note and back is never lost on the way", async () => {
  const [a, b] = await openDevices()
  const one = await createNote(a, "One", line("first"), line("moved"))
  const two = await createNote(a, "Two", line("last"))
  for (const note of [one, two]) await openOn([a, b], note)
  const [, moved] = topBlocks(a, one) as [string, string]
  const content = textToContent("moved")
  a.data.dispatch({ type: "delete", ids: [moved] }, undefined, { objectId: one })
  // The block keeps its id in the other note. As deletion and insertion are separate dispatches, a
  // refresh may see the id in both notes or in neither, and undoing the move takes two steps.
  a.data.dispatch(
    { type: "insertAfter", afterId: topBlocks(a, two)[0]!, blocks: [{ id: moved, content }] },
    undefined,
    { objectId: two },
  )
  for (const device of [a, b]) {
    await shows(device, two, "last", "moved")
    await shows(device, one, "first")
  }
  // Looks again after A has settled, since a late echo of the deletion could take the block out of
  // its new note.
  await settle(a)
  await shows(a, two, "last", "moved")
  expect([a.data.undo(), a.data.undo()]).toEqual([true, true])
  for (const device of [a, b]) await shows(device, one, "first", "moved")
  await settle(a)
  for (const device of [a, b]) await shows(device, one, "first", "moved")
})

test("records that this page changes while others are read stay as they are", async () => {
  const [a, b] = await openDevices()
  const [x, y] = [await createNote(a, "X"), await createNote(a, "Y")]
  await openOn([a, b], x)
  await waitUntil(() => stateOf(b).objects.has(y), "both notes")
  const before = stateOf(b).objects
  await a.data.updateObjectFields(x, { title: "X by A" })
  // Not awaited on purpose: the records below change while this read is under way, so its rows are
  // older than what the store then holds.
  const refreshed = b.data.refreshTables(new Set(["objects"]))
  const created = b.data.newObjectRecord("New", before.get(x)!.objectClassId)
  // Saving isn't awaited either, so the rows being read may lack the new object. The refresh must
  // not take that for a deletion.
  void b.data.persistNewObject(created, [])
  b.data.upsertObject({ ...before.get(y)!, title: "Y by B" })
  await refreshed
  expect(stateOf(b).objects.get(y)!.title).toBe("Y by B")
  // Identity again: the record must not even be replaced by an equal one.
  expect(stateOf(b).objects.get(created.id)).toBe(created)
  // Shielding the page's own changes must not keep out A's title for the third record.
  await waitUntil(() => stateOf(b).objects.get(x)!.title === "X by A", "the new title")
})
