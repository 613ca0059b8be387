/*
 * Runs uploads against a fresh server store and checks both the answers and the rows that are left
 * afterwards. Two simulated devices start from the same synced notes before a test, queue changes
 * in their own copies, and send them with upload or sync. A table of cases pairs an edit of the
 * first device with one that the second makes without knowing of it, so that the order of the two
 * uploads decides who meets a conflict. The longer tests after it go through merges, repeated and
 * interrupted uploads, size limits, times, the link index, history and duplicate dated notes. Some
 * of them build requests by hand, to choose the operation ids, base versions and earlier values
 * themselves.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest"
import { receivedTx } from "#exchange/returnedRows.ts"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import { textToContent } from "#model/content/contentText.ts"
import { tableText } from "#model/kinds/table.ts"
import { limits } from "#model/limits.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { authorProperty, publishYearProperty } from "#model/objects/builtinProperties.ts"
import {
  addAccount,
  type Columns,
  openTestStore,
  SimulatedDevice,
  spaceOf,
  type TestStore,
  textContent,
} from "../../harness/simulatedDevice.ts"
import { finish } from "../fairness/groupCommit.ts"
import { rowsAfterPoint } from "../history/historyPoints.ts"
import type { Row } from "../store/buckets.ts"
import { openStore } from "../store/openStore.ts"
import { conflictsOf } from "./conflicts.ts"
import { mergeDuplicates, watchEarlierDuplicates } from "./datedDuplicates.ts"
import { handleUpload, uploadSteps } from "./handleUpload.ts"
import type { UploadResult } from "./uploadProtocol.ts"

/**
 * Set anew before each test. The cases below are built while the module loads, when these are
 * still undefined, so they may touch them only inside their functions.
 */
let server: TestStore
let a: SimulatedDevice
let b: SimulatedDevice

/** Both devices have a note with "one", "under" below it, and "two", and some other notes. */
beforeEach(() => {
  // The store has to exist before the devices, which are given it and work against its account and
  // space.
  server = openTestStore()
  a = new SimulatedDevice(server, "a")
  a.note("note", "Note", { properties: '{"tags":["t1"],"due":"1"}' })
    .block("one", "note", "one", { sort_key: "a1" })
    .block("under", "note", "under", { parent_id: "one", sort_key: "a1" })
    .block("two", "note", "two", { sort_key: "a2" })
    .note("other", "Other")
    .block("else", "other", "else", { sort_key: "a1", props: '{"cells":[1]}' })
    .note("book", "Book", { class_id: classIds.book, properties: "{}" })
    .sync()
  // Made after the other device has synced: the cases edit these rows here without downloading
  // first, so this device must start out with them.
  b = new SimulatedDevice(server, "b")
})

afterEach(() => server.close())

/** Uploads a single change, as a page sends it that knows less than its device. */
const send = (operationId: string, op: object) =>
  handleUpload(server.store, server.account, { operationId, ops: [op] }).results[0]!.status

/**
 * Gives undefined for a soft-deleted row, so a test can treat it like one that isn't there.
 * Objects come back even with deleted_at set, because for them it means the trash; whether a note
 * is deleted for good is seen from purged_at.
 */
const read = (table: SyncedTable, id: string): Row | undefined => {
  const row = server.store.readRow(table, id)
  return row?.deleted_at == null || table === "objects" ? row : undefined
}

/**
 * Leaves status, reason and the like, without the row they belong to. Compared with toEqual, an
 * unexpected extra such as restored or renamedTo also fails a test.
 */
const outcomesOf = (results: readonly UploadResult[]) =>
  results.map(({ id: _id, table: _table, ...outcome }) => outcome)

/**
 * One pair of edits that meet on the server. The edits are functions, so nothing happens until the
 * test for the case runs.
 */
interface Case {
  readonly name: string
  /** What `a` does. Its upload comes first. */
  readonly first: () => unknown
  /** What `b` does without knowing of that. */
  readonly second: () => unknown
  /**
   * What the second upload is answered, one entry per change in the order in which it was queued.
   * The answers to the first upload aren't checked.
   */
  readonly outcomes: readonly object[]
  /** Some values of the rows afterwards. Null for a deleted row. */
  readonly rows: Readonly<Record<string, object | null>>
  /** The conflicts afterwards, by the ids of their notes. */
  readonly aside?: Readonly<Record<string, object>>
}

const applied = { status: "applied" }

/**
 * Writes the authors before the year. The stored properties are compared as strings, so the order
 * of the keys counts.
 */
const book = (authors: readonly string[], year: number): string =>
  JSON.stringify({ [authorProperty.id]: authors, [publishYearProperty.id]: year })

/**
 * In these cases the second device's changes rest on the state before the first upload. The server
 * compares three states: that base, the stored row and what now comes in.
 */
const cases: readonly Case[] = [
  {
    name: "different columns of one block",
    first: () => a.type("one", "uno"),
    // One device writes content and the other kind. As no column was changed by both, the row
    // takes both and nothing is set aside.
    second: () => b.update("blocks", "one", { kind: "todo" }),
    outcomes: [applied],
    rows: { "blocks/one": { content: textContent("uno"), kind: "todo" } },
  },
  {
    name: "different keys of the properties, and tags of both",
    first: () => a.update("objects", "note", { properties: '{"tags":["t1","t2"],"due":"2"}' }),
    // The base has the tag t1 and due 1. This device drops t1 and adds t3, the other adds t2, so
    // t3 and t2 remain. It sends due 1, which equals the base and is therefore no change, so the
    // other's 2 stands. The new key size is simply added.
    second: () => b.update("objects", "note", { properties: '{"tags":["t3"],"due":"1","size":3}' }),
    outcomes: [applied],
    rows: { "objects/note": { properties: '{"tags":["t3","t2"],"due":"2","size":3}' } },
  },
  {
    name: "the same text: the second is set aside, with what is typed on",
    first: () => a.type("one", "uno"),
    // Two commits, and both lose to the stored text. The second replaces what the first had set
    // aside, so a single entry with the longer text is left.
    second: () => b.type("one", "eins").commit().type("one", "eins zwei"),
    outcomes: [{ status: "conflict" }, { status: "conflict" }],
    rows: { "blocks/one": { content: textContent("uno") } },
    aside: { note: { content: textContent("eins zwei") } },
  },
  {
    name: "the same text, and a tick in between: whoever ticks a line hasn't written the other's text",
    first: () => a.type("one", "uno"),
    // The tick is accepted since it leaves the text alone. If that counted as having seen the
    // other's text, the third change would overwrite it; it has to conflict like the first.
    second: () =>
      b
        .type("one", "eins")
        .commit()
        .update("blocks", "one", { kind: "done" })
        .commit()
        .type("one", "eins zwei"),
    outcomes: [{ status: "conflict" }, applied, { status: "conflict" }],
    rows: { "blocks/one": { content: textContent("uno"), kind: "done" } },
    aside: { note: { content: textContent("eins zwei") } },
  },
  {
    name: "a to-do, and a file in its place: the file is set aside whole",
    first: () => a.update("blocks", "two", { kind: "todo" }),
    // The kind and the props of a file belong together. Taking props alone would leave a to-do
    // with a file name in it, so neither is written and both are set aside.
    second: () => b.update("blocks", "two", { kind: "file", props: '{"name":"a.txt"}' }),
    outcomes: [{ status: "conflict" }],
    rows: { "blocks/two": { kind: "todo", props: null } },
    aside: { note: { kind: "file", props: '{"name":"a.txt"}' } },
  },
  {
    name: "a file, and a to-do in its place: who takes that has no file in it",
    first: () => a.update("blocks", "two", { kind: "file", props: '{"name":"a.txt"}' }),
    // The text and the kind are two changes with an answer each. The text lands because the other
    // device didn't touch it. The kind loses, and props null is kept with it, so that taking it
    // later also removes the file.
    second: () => b.type("two", "zwei").update("blocks", "two", { kind: "todo" }),
    outcomes: [applied, { status: "conflict" }],
    rows: { "blocks/two": { kind: "file", content: textContent("zwei") } },
    aside: { note: { kind: "todo", props: null } },
  },
  {
    name: "a divider, and a text in its place, which nobody would see there",
    first: () => a.type("two", "").update("blocks", "two", { kind: "divider" }),
    // This device sends nothing but text, yet the stored row has turned into a divider with empty
    // content. What is set aside therefore names the kind text as well, without which the words
    // would have no place to show.
    second: () => b.type("two", "zwei").commit().type("two", "zwei drei"),
    outcomes: [{ status: "conflict" }, { status: "conflict" }],
    rows: { "blocks/two": { kind: "divider", content: "[]" } },
    aside: { note: { kind: "text", content: textContent("zwei drei") } },
  },
  {
    name: "the width of a table's column, and a cell of the table",
    first: () => a.update("blocks", "else", { props: '{"cells":[1],"colWidths":[1]}' }),
    // The new props lack colWidths, but so did the base, so this is no removal. The width stays
    // and cells takes the new value.
    second: () => b.update("blocks", "else", { props: '{"cells":[2]}' }),
    outcomes: [applied],
    rows: { "blocks/else": { props: '{"cells":[2],"colWidths":[1]}' } },
  },
  {
    name: "the authors of a book, and its year",
    first: () => a.update("objects", "book", { properties: book(["ann"], 1990) }),
    // Authors are a list, so both names are kept, with those of the later upload first. The year
    // is a single value: 1990 came first and stands, 1991 is set aside. The answer is conflict
    // although half of the change was written.
    second: () => b.update("objects", "book", { properties: book(["ben"], 1991) }),
    outcomes: [{ status: "conflict" }],
    rows: { "objects/book": { properties: book(["ben", "ann"], 1990) } },
    aside: { book: { properties: { [publishYearProperty.id]: 1991 } } },
  },
  {
    name: "the same title",
    first: () => a.update("objects", "note", { title: "Notiz" }),
    // The same change drops due. The other device left that key alone, so its removal lands even
    // though the title beside it conflicts.
    second: () => b.update("objects", "note", { title: "Nota", properties: '{"tags":["t1"]}' }),
    outcomes: [{ status: "conflict" }],
    rows: { "objects/note": { title: "Notiz", properties: '{"tags":["t1"]}' } },
    aside: { note: { title: "Nota" } },
  },
  {
    name: "text written into a deleted block brings it back, next to where it was",
    first: () => a.remove("blocks", "under").remove("blocks", "one"),
    // The block and its parent are both gone, so it returns at the top level. Its new key a1V
    // sorts after a1, where its parent was, and before the a2 of the next line.
    second: () => b.type("under", "under!"),
    outcomes: [applied],
    rows: {
      "blocks/one": null,
      "blocks/under": { parent_id: null, sort_key: "a1V", content: textContent("under!") },
    },
  },
  {
    name: "a new block under a deleted one moves up",
    first: () => a.remove("blocks", "under"),
    // The parent it names is deleted, so the block is hung on the nearest ancestor that still
    // stands, which is the parent of that one.
    second: () => b.block("new", "note", "new", { parent_id: "under" }),
    outcomes: [applied],
    rows: { "blocks/new": { parent_id: "one" } },
  },
  {
    name: "a deleted block that was edited stays",
    first: () => a.type("under", "under!"),
    // The first deletion is refused, since the text below has changed, and the second goes
    // through. The block that stays would then hang on a deleted parent, so it is moved to the top
    // level.
    second: () => b.remove("blocks", "under").remove("blocks", "one"),
    outcomes: [{ status: "rejected", reason: "edited_elsewhere" }, applied],
    rows: { "blocks/one": null, "blocks/under": { parent_id: null } },
  },
  {
    name: "a block deleted here and only reordered there goes",
    // A new sort key changes where the line stands and not what it says. Unlike typed text, it
    // doesn't hold up a deletion.
    first: () => a.update("blocks", "two", { sort_key: "a0" }),
    second: () => b.remove("blocks", "two"),
    outcomes: [applied],
    rows: { "blocks/two": null },
  },
  {
    name: "each block under the other: the later move is refused, its text kept",
    first: () => a.update("blocks", "one", { parent_id: "two" }),
    // After the first upload "one" stands under "two", and "under" stands under "one". Moving
    // "two" below "under" would make it its own ancestor. The move is dropped, while the text sent
    // in the same change is still written.
    second: () => b.update("blocks", "two", { parent_id: "under", content: textContent("deux") }),
    outcomes: [{ status: "rejected", reason: "cycle" }],
    rows: {
      "blocks/one": { parent_id: "two" },
      "blocks/two": { parent_id: null, sort_key: "a2", content: textContent("deux") },
      "blocks/under": { parent_id: "one" },
    },
  },
  {
    name: "two moves of one block: the first stands",
    first: () => a.update("blocks", "under", { parent_id: "two" }),
    // Parent and sort key are one place. Taking a3 while keeping the other's parent would give a
    // place that neither device chose, so the whole move is passed over, and nothing is set aside
    // for it.
    second: () => b.update("blocks", "under", { parent_id: null, sort_key: "a3" }),
    outcomes: [{ status: "unchanged" }],
    rows: { "blocks/under": { parent_id: "two", sort_key: "a1" } },
  },
  {
    name: "a block written under one that moved to another note follows it",
    first: () =>
      a
        .update("blocks", "one", { object_id: "other" })
        .update("blocks", "under", { object_id: "other" }),
    // The new block still names its old note. The parent it hangs on decides, so its object_id is
    // corrected to the note that the parent is in now.
    second: () => b.block("new", "note", "new", { parent_id: "under" }),
    outcomes: [applied],
    rows: { "blocks/new": { object_id: "other", parent_id: "under" } },
  },
  {
    name: "typing in a note that another device trashed brings it back",
    first: () => a.update("objects", "note", { deleted_at: "2025-01-01T00:00:00.000Z" }),
    // Writing wins over the trash: deleted_at is cleared again, and the answer says restored,
    // which a plain applied would not match.
    second: () => b.type("one", "uno"),
    outcomes: [{ status: "applied", restored: true }],
    rows: { "objects/note": { deleted_at: null }, "blocks/one": { content: textContent("uno") } },
  },
  {
    name: "deleting a line of a note that another device trashed leaves it in the trash",
    first: () => a.update("objects", "note", { deleted_at: "2025-01-01T00:00:00.000Z" }),
    // Taking a line away is no reason to bring a note back. The line goes, the note keeps its
    // deleted_at, and the answer carries no restored.
    second: () => b.remove("blocks", "two"),
    outcomes: [applied],
    rows: { "objects/note": { deleted_at: "2025-01-01T00:00:00.000Z" }, "blocks/two": null },
  },
  {
    name: "typing in a note that another device deleted for good brings all of it back",
    first: () => a.remove("objects", "note"),
    // Deleting a note for good takes its lines along. Just one line is written on here, yet the
    // others have to return with the note, and in their old places.
    second: () => b.type("one", "uno"),
    outcomes: [{ status: "applied", restored: true }],
    rows: {
      "objects/note": { purged_at: null, deleted_at: null },
      "blocks/one": { content: textContent("uno") },
      "blocks/under": { parent_id: "one" },
      "blocks/two": {},
    },
  },
  {
    name: "a note that comes back so lacks the line that the same device had deleted",
    first: () => a.remove("objects", "note"),
    // The deletion finds the line already gone with its note and is answered unchanged. It still
    // has to be remembered, because the typing after it brings the note back, and this line must
    // then stay away.
    second: () => b.remove("blocks", "two").commit().type("one", "uno"),
    outcomes: [{ status: "unchanged" }, { status: "applied", restored: true }],
    rows: { "blocks/one": {}, "blocks/under": {}, "blocks/two": null },
  },
  {
    name: "a line that was moved out of a deleted branch comes without what its mover had deleted",
    first: () => a.remove("blocks", "under").remove("blocks", "one"),
    // As with a note that comes back: the deletion changes nothing at the time it arrives, but it
    // counts when the move revives the parent, whose child then stays deleted.
    second: () =>
      b.remove("blocks", "under").commit().update("blocks", "one", { parent_id: "two" }),
    outcomes: [{ status: "unchanged" }, applied],
    rows: { "blocks/one": { parent_id: "two" }, "blocks/under": null },
  },
  {
    name: "a note is not deleted for good over text that the device never saw",
    first: () => a.block("new", "note", "new"),
    // The deletion would take along a line that this device has not received. It is refused, and
    // both the note and the line stay as they are.
    second: () => b.remove("objects", "note"),
    outcomes: [{ status: "rejected", reason: "edited_elsewhere" }],
    rows: { "objects/note": { purged_at: null }, "blocks/new": {} },
  },
  {
    name: "a new note with a taken name gets a number and an offer to merge",
    first: () => a.note("idea", "Idea"),
    // The title begins with a full-width letter and still counts as equal to "Idea", so names are
    // compared with width and case evened out. The tag named "Idea" keeps its title: a note
    // doesn't take the name away from it.
    second: () => b.note("idea2", "ｉdea").insert("objects", "tag", tag("Idea")),
    outcomes: [{ status: "applied", renamedTo: "ｉdea (2)" }, applied],
    rows: {
      "objects/idea2": { title: "ｉdea (2)", properties: '{"mergeCandidate":"idea"}' },
      "objects/tag": { title: "Idea" },
    },
  },
  {
    name: "a taken name for an old note is refused, the rest of the change isn't",
    first: () => a.note("idea", "Idea"),
    // An existing note isn't given a number as a new one is; its old title stays. The class in the
    // same change is written all the same, so rejected doesn't mean here that nothing has
    // happened.
    second: () => b.update("objects", "note", { title: "Idea", class_id: "RootTask" }),
    outcomes: [{ status: "rejected", reason: "name_conflict" }],
    rows: { "objects/note": { title: "Note", class_id: "RootTask" } },
  },
  {
    name: "both made the same daily note: the first row and the first body stay",
    first: () =>
      a
        .note("day", "2025-01-01", { class_id: "RootDailyNote", properties: '{"tags":["x"]}' })
        .commit()
        .block("first", "day", "a")
        .commit({ quiet: true }),
    // Both devices use the same ids for the note and its first line. The second pair therefore
    // meets rows that exist, and its empty properties must not wipe out the tag that is stored.
    second: () =>
      b
        .note("day", "2025-01-01", { class_id: "RootDailyNote", properties: "{}" })
        .commit()
        .block("first", "day", "b")
        .commit({ quiet: true }),
    outcomes: [{ status: "unchanged" }, { status: "unchanged" }],
    rows: {
      "objects/day": { properties: '{"tags":["x"]}' },
      "blocks/first": { content: textContent("a") },
    },
  },
  {
    name: "a first body that was edited is not seeded again",
    first: () =>
      a
        .block("head", "note", "Why", { part: "agency" })
        .block("foot", "note", "How", { part: "agency", sort_key: "a1" })
        .commit({ quiet: true })
        .remove("blocks", "head"),
    // The same ids are seeded again after "head" was deleted. Typing into a deleted line brings it
    // back, as a case above shows, but a quiet first body must not undo the deletion.
    second: () =>
      b
        .block("head", "note", "Why", { part: "agency" })
        .block("foot", "note", "How", { part: "agency", sort_key: "a1" })
        .commit({ quiet: true }),
    outcomes: [{ status: "unchanged" }, { status: "unchanged" }],
    rows: { "blocks/head": null, "blocks/foot": {} },
  },
  {
    name: "two rows for one setting are one",
    first: () => a.insert("space_settings", "s1", { key: "k", item: "", value: "1" }),
    // Both rows have the same key and item, so the insert is folded into s1. The update after it
    // still names s2 and has to be led to s1 as well, which is why 3 is stored there and s2
    // doesn't exist.
    second: () =>
      b
        .insert("space_settings", "s2", { key: "k", item: "", value: "2" })
        .update("space_settings", "s2", { value: "3" }),
    outcomes: [applied, applied],
    rows: { "space_settings/s1": { value: "3" }, "space_settings/s2": null },
  },
  {
    name: "a list that both begin has the items of both",
    first: () => a.insert("space_settings", "s1", { key: "k", item: "", value: '["x","y"]' }),
    // Two lists under one key are joined, with the items of the later upload first. A plain value,
    // as in the case above, is replaced instead.
    second: () => b.insert("space_settings", "s2", { key: "k", item: "", value: '["z"]' }),
    outcomes: [applied],
    rows: { "space_settings/s1": { value: '["z","x","y"]' } },
  },
  {
    name: "a deleted class comes back with an object that has it",
    first: () => a.insert("object_classes", "c", { class_id: "K", definition: "{}" }),
    // The insert is already on the server when this runs. The class is then deleted again, and the
    // second device makes a note of that class. The chain goes on because sync returns the list of
    // results, which is truthy even when empty.
    second: () =>
      a.sync() && a.remove("object_classes", "c").sync() && b.note("k", "K", { class_id: "K" }),
    outcomes: [applied],
    rows: { "object_classes/c": { class_id: "K" } },
  },
  {
    name: "a class that was edited meanwhile isn't deleted",
    first: () => {
      a.insert("object_classes", "c", { class_id: "K", definition: "{}" }).sync()
      b.download()
      // The second device must know the class before it can delete it, hence the sync and the
      // download above. This edit stays in the queue until the upload of the test itself, so the
      // second device doesn't know of it.
      a.update("object_classes", "c", { definition: '{"name":"K"}' })
    },
    second: () => b.remove("object_classes", "c"),
    outcomes: [{ status: "rejected", reason: "edited_elsewhere" }],
    rows: { "object_classes/c": { definition: '{"name":"K"}' } },
  },
]

/**
 * Stands below the table that calls it. That works because the call is inside a case's function,
 * which runs after the module has loaded.
 */
const tag = (title: string) => ({ title, class_id: "RootTag", properties: "{}" })

test.each(cases)("two devices: $name", ({ first, second, outcomes, rows, aside = {} }) => {
  first()
  // Sent before the other device acts. That device isn't told, so its changes arrive with base
  // versions from before this upload.
  a.upload()
  second()
  expect(outcomesOf(b.upload())).toEqual(outcomes)
  for (const [path, expected] of Object.entries(rows)) {
    const [table, id] = path.split("/") as [SyncedTable, string]
    // A deleted block or setting is read as undefined. A note in the trash is still returned, so
    // cases about notes name deleted_at or purged_at instead of null.
    if (expected === null) expect(read(table, id), path).toBeUndefined()
    else expect(read(table, id), path).toMatchObject(expected)
  }
  // Gathers the conflicts of the three notes and compares them as a whole. As aside is empty by
  // default, a case that doesn't mention it also checks that nothing was set aside.
  const kept = ["note", "other", "book"].flatMap(id => [...conflictsOf(server.store, id)])
  expect(Object.fromEntries(kept.map(({ objectId, changes }) => [objectId, changes]))).toEqual(
    aside,
  )
})

const wikiLink = (id: string) => ({ type: "wikiLink" as const, attrs: { id } })
const blockRef = (id: string) => ({ type: "blockRef", attrs: { id } })
/**
 * Makes the content column of a block from inline nodes, ready to be spread into the values of an
 * insert or update.
 */
const links = (...nodes: readonly object[]) => ({ content: JSON.stringify(nodes) })

/** Merges "note" into "other", below a new heading. */
const merge = (device: SimulatedDevice) =>
  device
    .remove("objects", "note")
    .block("heading", "other", "Note", { sort_key: "a2" })
    .update("blocks", "one", { object_id: "other", parent_id: "heading" })
    .update("blocks", "under", { object_id: "other" })
    .update("blocks", "two", { object_id: "other", parent_id: "heading" })
    .insert("object_redirects", "note", { target_id: "other" })
    .commit({ atomic: true })

/**
 * Takes back what merge did, so it needs a device that knows the heading and the redirect. The
 * note is made again under its old id with the title and properties it starts with, and the three
 * lines return to it. Being atomic, it is taken or refused as a whole.
 */
const unmerge = (device: SimulatedDevice) =>
  device
    .remove("object_redirects", "note")
    .note("note", "Note", { properties: '{"tags":["t1"],"due":"1"}' })
    .remove("blocks", "heading")
    .update("blocks", "one", { object_id: "note", parent_id: null })
    .update("blocks", "under", { object_id: "note" })
    .update("blocks", "two", { object_id: "note", parent_id: null })
    .commit({ atomic: true })

test("a merged tag leaves the notes that had it as old as they were", () => {
  const carrier = () => read("objects", "carrier")!
  a.note("old", "to-read", { class_id: "RootTag" })
    .note("kept", "to read", { class_id: "RootTag" })
    .note("carrier", "Carrier", { properties: '{"tags":["old"]}' })
    .sync()
  const { updated_at } = carrier()
  const isLater = (id: string) => read("objects", id)!.updated_at! > updated_at!
  // Waits until the clock has passed the stored time. Within the same millisecond a new time would
  // equal the old one, and the test couldn't tell a touched note from an untouched one.
  while (new Date().toISOString() <= String(updated_at)) {}

  // The carrier's tag is swapped in the same commit that redirects it, so the swap just follows
  // the merge and leaves the time alone. The kept tag gets an alias, which is an edit of its own.
  a.remove("objects", "old")
    .update("objects", "kept", { properties: '{"aliases":["to-read"]}' })
    .update("objects", "carrier", { properties: '{"tags":["kept"]}' })
    .insert("object_redirects", "old", { target_id: "kept" })
    .commit({ atomic: true })
    .sync()
  expect(carrier()).toMatchObject({ properties: '{"tags":["kept"]}', updated_at })
  expect(isLater("kept")).toBe(true)

  // The way back goes by the same rule: the tag returns to the old id because the redirect ends,
  // and the carrier still has its first time.
  a.remove("object_redirects", "old")
    .note("old", "to-read", { class_id: "RootTag" })
    .update("objects", "kept", { properties: "{}" })
    .update("objects", "carrier", { properties: '{"tags":["old"]}' })
    .commit({ atomic: true })
    .sync()
  expect(carrier()).toMatchObject({ properties: '{"tags":["old"]}', updated_at })

  // The counterpart: with no merge in the same commit, a changed tag list is an edit and moves the
  // time on.
  a.update("objects", "carrier", { properties: '{"tags":[]}' }).sync()
  expect(isLater("carrier")).toBe(true)
})

test("what two pages of one device write in one line stays there, whatever they know of each other", () => {
  const contentOf = (text: string) => ({ content: textContent(text) })
  // Starts far above the few uploads that the device makes by itself in this test, so that no
  // hand-made id is taken for a repetition of one of those.
  let count = 100
  // Sends one change to the line in the name of the first device. The argument before is the text
  // that the page believes to be stored. With null, both base_version and __before are left out,
  // and the version given is ignored.
  const write = (op: string, version: number, before: string | null, text?: string) => {
    const known = before === null ? {} : { base_version: version, __before: contentOf(before) }
    const place = { space_id: server.spaceId, object_id: "note", part: "notes", sort_key: "a1" }
    // A PUT carries the whole row with its place, the other operations just the text and what the
    // page knows. Spreading false adds nothing, so the parts that don't apply drop out.
    const data = {
      ...(op === "PUT" && { ...place, parent_id: null, kind: "text", props: null }),
      ...(text !== undefined && contentOf(text)),
      ...known,
    }
    return send(`a:${count++}`, { op, table: "blocks", id: "one", data })
  }
  const stands = (text: string) =>
    expect(read("blocks", "one")).toMatchObject({ ...contentOf(text), deleted_at: null })

  a.type("one", "first").sync()
  const { version } = read("blocks", "one") as unknown as { version: number }
  // The other page doesn't show "first" yet, nor what has become of both texts.
  expect(write("PATCH", -1, "one", "second")).toBe("applied")
  // Both texts replaced "one" and both come from the same device. They are therefore joined with a
  // space, where texts of two devices would conflict.
  stands("first second")
  // The page gives the current version but still names "second" as its earlier text. So it is its
  // own part that is exchanged, and "first" stays in front. The deletion after it rests on the
  // same partial view and is refused, as it would take "first" away too.
  expect(write("PATCH", version, "second", "second, longer")).toBe("applied")
  expect(write("DELETE", version, "second, longer")).toBe("rejected")
  stands("first second, longer")

  // The page takes the line for a new one, made from the stored text at first, and then without it.
  expect(write("PUT", -1, "first second, longer", "third")).toBe("applied")
  // Here the earlier text equals the stored one in full, so the new text replaces all of it.
  stands("third")
  // Nothing says that the page has seen "third", so its text is added behind instead of replacing
  // it.
  expect(write("PUT", -1, null, "fourth")).toBe("applied")
  // The page's own line was empty, and it deletes that one.
  expect(write("PUT", -1, null, "")).toBe("unchanged")
  // The earlier text is empty, so the page means to delete an empty line. The stored one has words
  // in it that the page doesn't know, and it stays.
  expect(write("DELETE", 0, "")).toBe("rejected")
  stands("third fourth")
  expect([...conflictsOf(server.store, "note")]).toEqual([])
})

test("a line whose last text was refused is written on as its device has it, and can be deleted", () => {
  // Five characters repeated limits.value / 5 times make about limits.value characters, and the
  // JSON around them takes the content beyond the limit.
  const tooLong = "long ".repeat(limits.value / 5)
  a.type("one", "one two").type("two", "two too").sync()
  // The first commit is refused for both lines. The second one starts from those refused texts,
  // which were never stored. It still has to be taken, or the device could neither change nor
  // delete the lines again.
  a.type("one", tooLong).type("two", tooLong).commit().type("one", "new").remove("blocks", "two")
  const refused = { status: "rejected", reason: "too_large" }
  expect(outcomesOf(a.upload())).toEqual([refused, refused, applied, applied])
  expect(read("blocks", "one")).toMatchObject({ content: textContent("new") })
})

test("a Chinese line can have as many bytes as an English one, but not in all its columns", () => {
  const write = (values: Columns) => outcomesOf(a.update("blocks", "one", values).upload())
  // The character takes three bytes in UTF-8, so this comes to 300 bytes less than limits.value,
  // which leaves room for the JSON around it.
  const chinese = textContent("字".repeat(limits.value / 3 - 100))
  expect(write({ content: chinese })).toEqual([applied])
  const refused = { status: "rejected", reason: "too_large" }
  // The second column is refused because of its size, and what was stored before stays as it was,
  // with props still null.
  expect(write({ props: JSON.stringify({ text: "x".repeat(2_000_000) }) })).toEqual([refused])
  expect(read("blocks", "one")).toMatchObject({ content: chinese, props: null })
})

test("no name of a file, tag or property gets longer than anybody writes, and old ones are no hindrance", () => {
  // One character more than a name may have.
  const long = "n".repeat(limits.name + 1)
  const file = (name: string, caption = "") => ({ props: JSON.stringify({ name, caption }) })
  const type = (name: string, icon = "") => ({
    definition: JSON.stringify({ name: "Type", icon, properties: [{ id: "p", name }] }),
  })
  const tag = { class_id: "RootTag" }
  a.note("tag", "Tag", tag).block("file", "note", "", { kind: "file", ...file("a.pdf") })
  a.insert("object_classes", "type", { class_id: "c", ...type("Author") }).sync()
  a.update("objects", "tag", { title: long }).update("blocks", "file", file(long))
  // Five changes in all with the two above: a tag's title, a file's name, a property's name, a new
  // tag and a plain note. The note has the same long title and is accepted, so this limit is not
  // for the titles of notes.
  a.update("object_classes", "type", type(long)).note("new", long, tag).note("whole", long)
  const refused = { status: "rejected", reason: "name_too_long" }
  expect(outcomesOf(a.upload())).toEqual([
    refused,
    refused,
    refused,
    refused,
    { status: "applied" },
  ])
  // As earlier servers have taken them.
  const { store } = server
  // Writing to the store directly goes past the checks of an upload, which is how the long names
  // get in here.
  store.writeRow("objects", { ...read("objects", "tag")!, title: long })
  store.writeRow("blocks", { ...read("blocks", "file")!, ...file(long) })
  store.writeRow("object_classes", { ...store.readRow("object_classes", "type")!, ...type(long) })
  // Something other than the name changes in all three rows: a colour, a caption, an icon. The
  // file and the type still send the long name along inside their JSON, so the check has to ask
  // whether the name is new and not just how long it is.
  a.download().update("objects", "tag", { properties: '{"color":"red"}' })
  a.update("blocks", "file", file(long, "Bill")).update(
    "object_classes",
    "type",
    type(long, "book"),
  )
  expect(outcomesOf(a.upload())).toEqual(Array(3).fill({ status: "applied" }))
})

test("who writes on in a property that was set aside leaves what the other page wrote", () => {
  // Sends a change of the due value for the first device, with the version and the earlier value
  // that a page claims to know. The tags are the same before and after, so due is what changes.
  const setDue = (seq: number, version: number, old: string, due: string) => {
    const [before, next] = [old, due].map(value => JSON.stringify({ tags: ["t1"], due: value }))
    const data = { properties: next, base_version: version, __before: { properties: before } }
    return send(`a:${seq}`, { op: "PATCH", table: "objects", id: "note", data })
  }
  a.update("objects", "note", { properties: '{"tags":["t1"],"due":"2"}' }).sync()
  const version = Number(read("objects", "note")!.version)
  expect(setDue(100, -1, "1", "3")).toBe("conflict")
  // The stored value is 2, and the page goes from 1 to 3 and on to 4. This time it names the
  // current version, which would suggest that it has seen the 2. Its earlier value 3 was never
  // stored, which shows that it hasn't, so it conflicts again.
  expect(setDue(101, version, "3", "4")).toBe("conflict")
  expect(read("objects", "note")).toMatchObject({ properties: '{"tags":["t1"],"due":"2"}' })
  // The later value takes the place of the earlier one that was set aside, so 4 is left and 3 is
  // gone.
  expect([...conflictsOf(server.store, "note")].map(({ changes }) => changes)).toEqual([
    { properties: { due: "4" } },
  ])
})

test("who writes on in a table before it has come back merged leaves the others' cells", () => {
  // Builds a table with one row per text and a single cell in it. The cells are kept in props, and
  // content is the text made from the same cells, so the two columns have to be written together.
  const table = (...texts: string[]) => {
    const cells = texts.map(text => [textToContent(text)])
    return { content: JSON.stringify(tableText(cells)), props: JSON.stringify({ cells }) }
  }
  let count = 0
  // Sends a change for the second device, with a base version and an earlier table of the test's
  // choosing.
  const write = (base_version: number, __before: object, values: object) => {
    const data = { ...values, base_version, __before }
    return send(`b:${++count}`, { op: "PATCH", table: "blocks", id: "two", data })
  }
  a.update("blocks", "two", { kind: "table", ...table("x", "y") }).sync()
  // Changes the second cell from "y" to "y a". This is what the writes of the other device must
  // not undo.
  a.update("blocks", "two", table("x", "y a")).sync()
  const version = Number(read("blocks", "two")!.version)
  // The device has received the row but doesn't show it, since the caret is in the table.
  expect(write(-1, table("x", "y"), table("x b", "y"))).toBe("applied")
  // The version is the one from after the other device's edit, but the earlier table still shows
  // "y". Measured against that table just the first cell has changed, so "x b b" is written and "y
  // a" stays.
  expect(write(version, table("x b", "y"), table("x b b", "y"))).toBe("applied")
  expect(read("blocks", "two")).toMatchObject(table("x b b", "y a"))
})

test("a line that an upload has emptied itself is none that others have begun, or it would come again forever", () => {
  a.type("one", "uno").sync()
  // Emptying the line and writing in it are two changes of one commit, so two answers come back.
  // The line seems empty to the second change because of the first, though the stored text is
  // still the other device's.
  b.type("one", "").type("one", "eins").commit({ yieldsLines: true })
  expect(b.upload().map(({ status }) => status)).toEqual(["conflict", "conflict"])
})

test("a type that others have changed on a restored server stays, with what else had been lost of it", () => {
  a.insert("object_classes", "c", { class_id: "K", definition: '{"name":"K"}' }).sync()
  // One above the stored version, as a device would remember it that had received an edit from
  // before the restore.
  const lost = Number(read("object_classes", "c")!.version) + 1
  // Draws a version number, so that the edit of the other device below comes after the number
  // noted in lost and isn't taken for the lost edit.
  server.store.nextVersion(server.spaceId)
  b.download()
  b.update("object_classes", "c", { definition: '{"name":"Kind"}' }).sync()
  const definition = '{"name":"Old","icon":"x"}'
  const data = { space_id: server.spaceId, class_id: "K", definition, base_version: lost }
  // The id has receivedTx in place of a transaction number, as for a row that a device gives back
  // to a restored server and hasn't edited itself.
  send(`c:${receivedTx}`, { op: "PUT", table: "object_classes", id: "c", data })
  const stored = JSON.parse(String(read("object_classes", "c")!.definition))
  // The name was changed meanwhile, so "Kind" stands against the returned "Old". The stored row
  // has no icon, so that one is filled in from the returned row.
  expect(stored).toEqual({ name: "Kind", icon: "x" })
})

test("a note whose merge a restored server hears of, but not of the other note, is in the trash and can be found there", () => {
  const data = { space_id: server.spaceId, target_id: "gone", base_version: 0 }
  send(`c:${receivedTx}`, { op: "PUT", table: "object_redirects", id: "note", data })
  // The target doesn't exist here, so no redirect is stored that would lead nowhere. The note gets
  // deleted_at but no purged_at, and its lines remain, so it can still be restored.
  expect(read("objects", "note")).toMatchObject({ purged_at: null, deleted_at: expect.any(String) })
  expect(read("blocks", "one")).toBeDefined()
  expect(read("object_redirects", "note")).toBeUndefined()
})

test("what a device writes on after returning older text to a restored server counts anew", () => {
  const write = (number: number, before: string, text: string) => {
    const __before = { content: textContent(before) }
    const data = { base_version: 0, __before, content: textContent(text) }
    send(`a:${number}`, { op: "PATCH", table: "blocks", id: "one", data })
  }
  write(21, "one", "one more")
  // The backup has this upload, but the device didn't get the answer.
  write(22, "one more", "one more word")
  write(-42, "one", "one more")
  // The id a:22 comes a second time. In between, the upload with the negative number has returned
  // older text, so this one is carried out as a new change and isn't passed over as a repetition.
  write(22, "one more", "one more word")
  expect(read("blocks", "one")).toMatchObject({ content: textContent("one more word") })
})

test("a merge takes along links, properties and later edits, and can be taken back", () => {
  // One link leads to the target of the merge from the start, the other to the note that goes
  // away. After a merge and its undoing the two must still be told apart.
  const third = links(wikiLink("other"), wikiLink("note"))
  a.note("third", "Third", { properties: '{"related":["note"],"due":"1"}' })
    .block("linking", "third", "", third)
    .sync()
  b.download()
  // Sent before the merge but not downloaded by the device that merges, so its list of moved lines
  // lacks this one and the server has to bring it along.
  b.block("late", "note", "late", { parent_id: "two" }).upload()

  expect(outcomesOf(merge(a).upload()).every(({ status }) => status === "applied")).toBe(true)
  a.download()
  // Just the second link is rewritten, and the two stay separate nodes although they now lead to
  // the same note.
  const merged = JSON.stringify([wikiLink("other"), wikiLink("other")])
  expect(read("blocks", "linking")?.content).toBe(merged)
  expect(read("objects", "third")?.properties).toBe('{"related":["other"],"due":"1"}')
  // The device that merged the notes didn't know this block.
  expect(read("blocks", "late")).toMatchObject({ object_id: "other", parent_id: "two" })

  b.type("one", "uno")
    .update("objects", "note", {
      ...{ title: "Renamed", class_id: "RootIdea" },
      properties: '{"tags":["t1","t2"],"due":"2"}',
    })
    .block("later", "note", "later", links(wikiLink("note")))
  // The second device still writes to the old note, and its three changes are led on to the
  // target. A new line at the old top level goes below the heading, where the other lines have
  // gone. Tags are joined, while the title and due are set aside at the target instead of changing
  // it.
  const redirected = { status: "redirected", redirectTo: "other" }
  expect(outcomesOf(b.upload())).toEqual([redirected, redirected, redirected])
  expect(read("blocks", "one")).toMatchObject({ object_id: "other", content: textContent("uno") })
  expect(read("blocks", "later")).toMatchObject({ object_id: "other", parent_id: "heading" })
  expect(read("objects", "other")?.properties).toBe('{"tags":["t1","t2"]}')
  expect([...conflictsOf(server.store, "other")].map(({ changes }) => changes)).toEqual([
    { title: "Renamed", properties: { due: "2" } },
  ])

  a.download()
  expect(outcomesOf(unmerge(a).upload()).every(({ status }) => status === "applied")).toBe(true)
  // The first link led to "other" before the merge and has to stay so. Turning back whatever leads
  // there would be wrong, so the server must know which links it had rewritten itself.
  expect(read("blocks", "linking")?.content).toBe(third.content)
  expect(read("objects", "third")?.properties).toBe('{"related":["note"],"due":"1"}')
  // The undoing names three lines, and this isn't one of them. It returns because it had come
  // along from the note, as does the line that was written after the merge.
  expect(read("blocks", "late")?.object_id).toBe("note")
  expect(read("blocks", "later")?.content).toBe(links(wikiLink("note")).content)
})

test("a link that follows a merged note is no edit that others' words would have to give way to", () => {
  // A table with a single cell that holds a link to the merged note and then the text. Both
  // columns are made from the same cells.
  const cells = (text: string) => {
    const table = [[[wikiLink("note"), ...textToContent(text)]]]
    return { content: JSON.stringify(tableText(table)), props: JSON.stringify({ cells: table }) }
  }
  a.note("third", "Third")
    .block("linking", "third", "", { ...links(wikiLink("note")), sort_key: "a1" })
    .block("dropped", "third", "", { ...links(wikiLink("note")), sort_key: "a2" })
    .block("table", "third", "", { kind: "table", ...cells("one"), sort_key: "a3" })
    .sync()
  b.download()
  // The two lines are also moved in the same upload. The other device thus meets rows that were
  // changed twice: in their place by a device, and in their link by the merge.
  merge(a).update("blocks", "linking", { sort_key: "a4" }).update("blocks", "dropped", {
    sort_key: "a5",
  })
  a.upload()

  b.update("blocks", "linking", links(wikiLink("note"), ...textToContent(" grows")))
    .remove("blocks", "dropped")
    .update("blocks", "table", cells("two"))
  // Plain applied for each change. The rewritten link gives these rows a text that the device
  // hasn't seen, but as nobody typed it, it neither causes a conflict nor stops the deletion.
  expect(outcomesOf(b.upload())).toEqual([applied, applied, applied])
  // The text was sent with a link to the old note and is stored with a link to the target. The
  // place a4 is from the other device and stays.
  const written = links(wikiLink("other"), ...textToContent(" grows"))
  expect(read("blocks", "linking")).toMatchObject({ ...written, sort_key: "a4" })
  expect(read("blocks", "dropped")).toBeUndefined()
  // Replaces the first match, which is enough since the table holds one link.
  expect(read("blocks", "table")?.props).toBe(cells("two").props.replace('"note"', '"other"'))
  expect([...conflictsOf(server.store, "third")]).toEqual([])
})

test("what is written and moved in a note that is being merged stands among the same lines there", () => {
  // Stands between the lines "one" and "two", and the merging device doesn't know it.
  b.block("early", "note", "early", { sort_key: "a1V" }).upload()
  merge(a).upload()
  // These moves are meant for the old note. No parent means its top level, which is now below the
  // heading, while a parent that moved along stays the parent.
  b.update("blocks", "two", { parent_id: "one", sort_key: "a0" })
    .update("blocks", "under", { parent_id: null, sort_key: "a1l" })
    .block("late", "note", "late", { sort_key: "a1t" })
    .upload()
  const placeOf = (id: string) => {
    const { object_id, parent_id, sort_key } = read("blocks", id)!
    return [object_id, parent_id, sort_key]
  }
  // The sort keys come through unchanged, so the lines below the heading read a1, a1V, a1l, a1t.
  // Upper-case letters sort before lower-case ones, which puts "early" before "under".
  expect(["one", "two", "early", "under", "late"].map(placeOf)).toEqual([
    ["other", "heading", "a1"],
    ["other", "one", "a0"],
    ["other", "heading", "a1V"],
    ["other", "heading", "a1l"],
    ["other", "heading", "a1t"],
  ])
})

test("what is typed on in a text that was refused doesn't replace another device's", () => {
  a.type("one", "uno").upload()
  b.type("one", "eins").upload()
  // An atomic commit isn't split into a part that lands and a part that is set aside. It meets the
  // other's text and is refused whole.
  b.type("one", "zwei").commit({ atomic: true }).upload()
  a.type("two", "dos").upload()
  // The first of these meets "dos" and the rest build on refused text, so all 200 are refused. The
  // refusal of "zwei" then lies far back when the device writes on in that line.
  for (let count = 0; count < 200; count++) b.type("two", `${count}`).commit({ atomic: true })
  expect(new Set(b.upload().map(({ status }) => status))).toEqual(new Set(["rejected"]))
  // The device has received the row but still shows its own text, since the caret is in it.
  Object.assign(b.read("blocks", "one")!, { version: read("blocks", "one")!.version })
  // The version is now that of the other's text, so by the version alone this would overwrite
  // "uno". The earlier text "zwei" was refused and never stored, and that is what makes it a
  // conflict.
  expect(outcomesOf(b.type("one", "zwei drei").upload())).toEqual([{ status: "conflict" }])
  expect(read("blocks", "one")).toMatchObject({ content: textContent("uno") })
})

test("an atomic upload that meets a change of another device leaves no trace but its record", () => {
  b.type("one", "uno").upload()
  // A merge only moves the block. With this edit it would also overwrite its text.
  a.type("one", "un")
  const outcomes = outcomesOf(merge(a).upload())
  // The typed text is the first operation and names the reason. The rest are refused with it,
  // although the merge by itself would have met no obstacle.
  expect(outcomes[0]).toEqual({ status: "rejected", reason: "edited_elsewhere" })
  expect(outcomes.every(({ status }) => status === "rejected")).toBe(true)
  expect(read("objects", "note")?.purged_at).toBeNull()
  expect(read("blocks", "one")).toMatchObject({ object_id: "note", content: textContent("uno") })
  // A refused atomic upload leaves one record for the whole, with its operations inside the
  // payload, instead of one per change.
  const record = server.store.db.prepare("SELECT * FROM rejected_changes").all() as Row[]
  expect(record).toMatchObject([{ table_name: "atomic", user_id: "user-1", resolved_at: null }])
  const payload = JSON.parse(String(record[0]?.payload))
  expect(payload).toMatchObject({ atomic: true })
  // The typed text and the six operations of the merge.
  expect(payload.ops).toHaveLength(7)
})

test("the record of a refused merge of very long notes has its texts in rows that devices can take", () => {
  b.type("one", "uno").upload()
  const lines = Array.from({ length: 60 }, (_, index) => `line-${index}`)
  // About 100,000 characters for each of 60 lines, six million in all, so the record has to be
  // spread over several rows.
  const text = (id: string) => `${id} ${"x".repeat(100_000)}`
  for (const id of lines) a.block(id, "note", text(id))
  a.upload()
  for (const id of lines) a.type(id, `${text(id)} and more`)
  expect(outcomesOf(merge(a.type("one", "un")).upload())[0]?.status).toBe("rejected")
  const payloads = server.store.db
    .prepare<[], string>("SELECT payload FROM rejected_changes")
    .pluck()
    .all()
  // The extra 1000 characters are for the JSON that wraps the texts in a row.
  expect(Math.max(...payloads.map(({ length }) => length))).toBeLessThan(limits.value + 1000)
  // A text may be in whichever row it likes, but in one piece: joining the payloads puts a comma
  // between them, so a text cut in two wouldn't be found.
  for (const id of lines) expect(payloads.join()).toContain(`${text(id)} and more`)
})

test("an upload that comes again is answered again and changes nothing", () => {
  const { store, account } = server
  a.type("one", "uno").note("copy", "Other").commit()
  // The request as the device would send it. It is passed on by hand here and stays in the queue,
  // so that the same one can be sent again.
  const [request] = a.queue
  const { results } = handleUpload(store, account, request)
  expect(results[1]?.renamedTo).toBe("Other (2)")
  // Overwrites the line between the two deliveries. If the repetition were carried out, the old
  // text would come back.
  b.download().type("one", "eins").upload()

  // Also if the server was killed after it had written and before it answered.
  const reopened = openStore(server.folder)
  // The answer equals the first one down to the new title, although this store was opened afresh.
  // It must therefore have been written to disk along with the rows.
  expect(handleUpload(reopened, account, request).results).toEqual(results)
  reopened.close()
  expect(read("blocks", "one")?.content).toBe(textContent("eins"))

  // A device that was reset counts its uploads from the start again. Its new changes are no repetition.
  const reset = new SimulatedDevice(server, "a")
  expect(outcomesOf(reset.type("two", "dos").upload())).toEqual([applied])
  expect(read("blocks", "two")?.content).toBe(textContent("dos"))
})

test("an upload that was broken off anywhere comes again and is the same as in one go", () => {
  // Makes the same upload in a store of its own, breaks it off after the given number of steps and
  // sends it again in full. Returns the lines that are left, and whether the first run had already
  // reached its end.
  const write = (stopAfter: number) => {
    const own = openTestStore()
    const device = new SimulatedDevice(own, "a")
    device.note("note", "Note").note("other", "Other").block("top", "note", "top")
    for (const id of ["stays", "goes"]) device.block(id, "note", id, { parent_id: "top" })
    device.sync()
    // Children come before their parents, and lines below a deleted one need a new place.
    for (let line = 150; line > 0; line--) {
      // Gives chains of ten: l9 hangs on l8 and so on down to l0, and l10 begins the next one. The
      // loop counts down, so a child is queued before its parent.
      const parent_id = line % 10 ? `l${line - 1}` : null
      device.block(`l${line}`, "other", `${line}`, { parent_id, sort_key: `a${line}` })
    }
    device
      .block("l0", "other", "0")
      .update("blocks", "goes", { object_id: "other", parent_id: "l7" })
    // The parent goes while one child is written in and the other has moved into a chain of the
    // other note, so both need a new place.
    device.remove("blocks", "top").type("stays", "still here").commit()
    const steps = uploadSteps(own.store, own.account, device.queue[0])
    let isDone = false
    for (let step = 0; step < stopAfter && !isDone; step++) {
      // A transaction for each step, so what was done before the break stays in the store, as it
      // would if the server were stopped there.
      isDone = own.store.transaction(() => steps.next().done === true)
    }
    device.upload()
    const rows = own.store.db
      .prepare(
        `SELECT id, object_id, parent_id, sort_key, content FROM blocks
         WHERE deleted_at IS NULL AND object_id IN ('note', 'other') ORDER BY id`,
      )
      .all()
    own.close()
    return { rows, isDone }
  }
  const { rows } = write(0)
  // The lines l0 to l150 are 151, and the two former children of the deleted line make 153.
  expect(rows).toHaveLength(153)
  // Breaking off after 0 steps gave the rows to compare with. The stops then go 200, 245, 290 and
  // so on, until a run gets to its end before it is stopped.
  for (let stop = 200, isDone = false; !isDone; stop += 45) {
    const broken = write(stop)
    expect(broken.rows).toEqual(rows)
    isDone = broken.isDone
  }
}, 60_000)

/**
 * Counts the undeleted lines of a note at any depth. A count returns a row even for a note without
 * lines, so get always has a value.
 */
const linesIn = (noteId: string): number =>
  server.store.db
    .prepare<[string], number>(
      "SELECT count(*) FROM blocks WHERE object_id = ? AND deleted_at IS NULL",
    )
    .pluck()
    .get(noteId)!

test("a large merge that was broken off in the middle is finished when it comes again", () => {
  const lines = Array.from({ length: 1200 }, (_, index) => `line${index}`)
  for (const id of lines) a.block(id, "note", id)
  a.sync()
  a.remove("objects", "note")
  for (const id of ["one", "under", "two", ...lines]) a.update("blocks", id, { object_id: "other" })
  a.insert("object_redirects", "note", { target_id: "other" }).commit({ atomic: true })
  // The target has one line of its own from the start, which doesn't count as moved.
  const moved = () => linesIn("other") - 1
  const steps = uploadSteps(server.store, server.account, a.queue[0])
  // Runs ten steps per transaction until the first lines show up in the target, and then drops the
  // generator, as if the server had been stopped there.
  while (moved() === 0) {
    server.store.transaction(() => {
      for (let step = 0; step < 10; step++) steps.next()
    })
  }
  expect(moved()).toBeLessThan(1203)
  // The lines that were moved before the break are answered unchanged, the others applied.
  expect(new Set(a.upload().map(({ status }) => status))).toEqual(new Set(["applied", "unchanged"]))
  // The 1200 lines made here and the three that the note has from the start.
  expect(moved()).toBe(1203)
  expect(read("objects", "note")?.purged_at).toBeTruthy()
})

test("links lead back to a note whose merge is undone, also if the undoing was broken off", () => {
  const linkTo = (id: string) => JSON.stringify([{ type: "wikiLink", attrs: { id, label: null } }])
  for (let line = 0; line < 400; line++)
    a.block(`l${line}`, "book", "", { content: linkTo("note") })
  a.sync()
  // Compares the whole content as a string, so linkTo has to give exactly the JSON that is stored,
  // down to the order of its keys.
  const linking = (id: string): number =>
    server.store.db
      .prepare<[string], number>("SELECT count(*) FROM blocks WHERE content = ?")
      .pluck()
      .get(linkTo(id))!
  merge(a).sync()
  expect(linking("other")).toBe(400)
  unmerge(a)
  const steps = uploadSteps(server.store, server.account, a.queue[0])
  // One step per transaction until the first links lead back. The next check makes sure that
  // others still don't, so the break really falls in the middle.
  while (linking("note") === 0) server.store.transaction(() => steps.next())
  expect(linking("other")).toBeGreaterThan(0)
  // The request is still in the device's queue and is now sent in full. The links that were left
  // over have to be found even though the redirect may already be gone.
  a.upload()
  expect(linking("note")).toBe(400)
})

test("a very long note is deleted with all its lines, unless another device has edited one", () => {
  const lines = Array.from({ length: 10_050 }, (_, index) => `line${index}`)
  for (const id of lines) a.block(id, "note", id)
  a.sync()
  const all = linesIn("note")
  // The edited line is near the end of more than 10,000, so the check has to look through them
  // before any line is deleted.
  b.download().type("line10000", "edited").upload()
  a.remove("objects", "note")
  expect(a.sync()).toMatchObject([{ status: "rejected", reason: "edited_elsewhere" }])
  // The refusal leaves the note whole: not even the lines that nobody has edited are gone.
  expect(linesIn("note")).toBe(all)

  // The sync above has brought the edit to this device, so it may delete the note now. One line is
  // moved out first, in the same commit, and must not be deleted along with the others.
  a.update("blocks", "line5", { object_id: "other" }).remove("objects", "note")
  expect(a.upload()).toMatchObject([{ status: "applied" }, { status: "applied" }])
  expect(linesIn("note")).toBe(0)
  expect(read("blocks", "line5")?.object_id).toBe("other")
}, 60_000)

test("bad rows are refused by themselves, with what they said", () => {
  const { store, spaceId } = server
  // The space of a second account, which the uploading account has no right to write in.
  const foreign = spaceOf(store, addAccount(store, "user-2"))
  const put = (table: string, id: string, data: object) => ({ op: "PUT", table, id, data })
  // A valid row. Most of the bad ones change a single thing in it, so it is clear what they are
  // refused for.
  const block = {
    space_id: spaceId,
    object_id: "note",
    parent_id: null,
    sort_key: "a5",
    part: "notes",
    kind: null,
    content: "[]",
    props: null,
  }
  const bad: readonly [reason: string, op: unknown][] = [
    ["server_error", put("blocks", "x1", { ...block, content: "[oops" })],
    ["server_error", put("blocks", "x2", { ...block, content: '{"type":"text"}' })],
    ["server_error", put("blocks", "x3", { ...block, sort_key: null })],
    ["forbidden_space", put("blocks", "x4", { ...block, space_id: foreign })],
    ["object_not_found", put("blocks", "x5", { ...block, object_id: "nowhere" })],
    ["block_not_found", { op: "PATCH", table: "blocks", id: "x6", data: { content: "[]" } }],
    ["forbidden", put("blocks", "x7", { ...block, version: 9 })],
    ["forbidden", put("sqlite_master", "x8", {})],
    ["forbidden", put("spaces", "x9", { name: "mine" })],
    ["forbidden", put("rejected_changes", "x10", { resolved_at: null })],
    ["server_error", null],
    ["server_error", put("blocks", "half a pair \ud800", block)],
  ]
  // The good row comes last, to show that the refusals before it don't stop the rest of the
  // upload.
  const ops = [...bad.map(([, op]) => op), put("blocks", "fine", block)]
  const { results } = handleUpload(store, server.account, { operationId: "c:1", ops })
  expect(results.map(({ status, reason }) => reason ?? status)).toEqual([
    ...bad.map(([reason]) => reason),
    "applied",
  ])
  const payloads = store.db
    .prepare<[], string>("SELECT payload FROM rejected_changes ORDER BY rowid")
    .pluck()
    .all()
    .map(text => JSON.parse(text))
  // There is a record for each refusal, even for the operation that was null.
  expect(payloads).toHaveLength(bad.length)
  // The record keeps what was sent as it was, including content that can't be parsed.
  expect(payloads[0]).toEqual({ op: "PUT", data: { ...block, content: "[oops" } })
})

test("a property value of the wrong kind doesn't get in", () => {
  a.note("altered", "Altered", {
    properties: '{"description":{"a":1},"aliases":"x","due":5}',
  }).sync()
  // The description should be text and the aliases a list, so both are dropped. The rest of the
  // note is stored, with the number in due.
  expect(read("objects", "altered")?.properties).toBe('{"due":5}')
})

test("a type that has got an option each day for ten years can get another one", () => {
  // Builds a type with one property that has the given number of options. 3650 are ten years with
  // one a day, and one more must not exceed a limit.
  const withOptions = (count: number) => {
    const option = (index: number) => ({ id: `o${index}`, name: `Place ${index}`, color: "red" })
    const options = Array.from({ length: count }, (_, index) => option(index))
    const properties = [{ id: "met", kind: "label", name: "Met in", multiple: true, options }]
    return { definition: JSON.stringify({ name: "Person", properties }) }
  }
  a.insert("object_classes", "person", { class_id: "person", ...withOptions(3650) })
  expect(outcomesOf(a.sync())).toEqual([applied])
  a.update("object_classes", "person", withOptions(3651))
  expect(outcomesOf(a.sync())).toEqual([applied])
})

test("notes that come together have times in their order, which others' notes and the clock don't shift", () => {
  // Fakes Date alone, so timers still run. The clock stands still, which gives everything made
  // before the next setting the same millisecond.
  vi.useFakeTimers({ now: Date.parse("2027-03-01T10:00:00Z"), toFake: ["Date"] })
  onTestFinished(() => void vi.useRealTimers())
  a.note("first", "First").note("second", "Second").commit().note("third", "Third").sync()
  const { store } = server
  const account = addAccount(store, "user-2")
  // The same server seen from a second account with a space of its own.
  const other = { ...server, account, spaceId: spaceOf(store, account) }
  new SimulatedDevice(other, "c").note("theirs", "Theirs").sync()
  // Sets the clock back by a month, as when a wrong clock is corrected.
  vi.setSystemTime("2027-02-01T10:00:00Z")
  a.note("corrected", "Corrected").sync()
  const made = ["first", "second", "third", "theirs", "corrected"]
  // The three notes were made in the same millisecond and are set one apart, across two commits.
  // The other account's note begins at .000 again, so the counting is per space. After the
  // correction the new time is used as it is, and isn't pushed behind the later ones.
  expect(made.map(id => store.readRow("objects", id)?.created_at)).toEqual([
    "2027-03-01T10:00:00.000Z",
    "2027-03-01T10:00:00.001Z",
    "2027-03-01T10:00:00.002Z",
    "2027-03-01T10:00:00.000Z",
    "2027-02-01T10:00:00.000Z",
  ])
})

test("the link index follows blocks, and is written only where it changes", () => {
  const refs = () =>
    server.store.db
      .prepare<[], Row>(
        "SELECT object_id, block_id, target_type, target_id, target_object_id FROM refs ORDER BY target_id",
      )
      .all()
  // Shows the stream_op of the rows in the index. If it stays the same, the rows weren't written
  // again and needn't be sent to devices.
  const streamed = () => server.store.db.prepare("SELECT id, stream_op FROM refs ORDER BY id").all()
  // The note is linked twice but gets one row in the index. For the link to a block,
  // target_object_id is the note in which that block stands.
  a.update("blocks", "one", links(wikiLink("other"), wikiLink("other"), blockRef("else"))).sync()
  const one = { object_id: "note", block_id: "one" }
  const toOther = { target_type: "object", target_id: "other", target_object_id: "other" }
  const toElse = { target_type: "block", target_id: "else", target_object_id: "other" }
  expect(refs()).toEqual([
    { ...one, ...toElse },
    { ...one, ...toOther },
  ])
  const sent = streamed()
  // More text and another order, but the same two targets, so the index has nothing to write.
  const more = [{ type: "text", text: "more" }, blockRef("else"), wikiLink("other")]
  a.update("blocks", "one", links(...more)).sync()
  expect(streamed()).toEqual(sent)

  // The linking line isn't touched here. Its row in the index must still change, since the block
  // it refers to now stands in another note.
  a.update("blocks", "else", { object_id: "note" }).sync()
  expect(refs()[0]).toEqual({ ...one, ...toElse, target_object_id: "note" })
  a.remove("blocks", "one").sync()
  expect(refs()).toEqual([])
})

test("a title is free when the write that brought it was undone, and taken when it comes again", () => {
  b.note("lost1", "Plan").commit().note("lost2", "Idea").commit().note("lost3", "List")
  // Throws after the upload has gone through, so the surrounding transaction takes its writes
  // back.
  const upload = () => {
    b.upload()
    throw new Error("disk full")
  }
  expect(() => server.store.transaction(upload)).toThrow("disk full")
  // The title had been given to a note whose write was undone. Whatever the server remembers of
  // titles must be undone too, or this note would get a number.
  expect(outcomesOf(a.note("plan", "Plan").sync())).toEqual([applied])
  expect(outcomesOf(a.note("plan2", "Plan").sync())).toMatchObject([{ renamedTo: "Plan (2)" }])
})

test("thousands of equal titles, and lines for a merged note, are sorted out in one go", () => {
  // The other device doesn't hear of the merge, so the lines it adds below still name the old
  // note.
  merge(a).upload()
  const indexes = Array.from({ length: 3000 }, (_, index) => index)
  for (const index of indexes) b.note(`same${index}`, "Same")
  // The merged note had no such part, so the lines go to the end of that part in the other note.
  for (const index of indexes) b.block(`late${index}`, "note", "late", { part: "agency" })
  const outcomes = b.upload()
  expect(outcomes[0]).not.toHaveProperty("renamedTo")
  // The first note keeps the title and the second gets 2, so the last of 3000 gets 3000.
  expect(outcomes[2999]?.renamedTo).toBe("Same (3000)")
  const keys = indexes.map(index => String(read("blocks", `late${index}`)?.sort_key))
  // The keys must rise strictly: two equal ones would leave the order of the lines open, and the
  // lines have to stand as they were written.
  expect(keys.every((key, index) => index === 0 || key > keys[index - 1]!)).toBe(true)
})

test("no upload holds everybody up, however it repeats or nests", () => {
  const many = <T>(count: number, make: (index: number) => T) =>
    Array.from({ length: count }, (_, index) => make(index))
  const send = (operationId: string, ops: readonly object[]) =>
    handleUpload(server.store, server.account, { operationId, ops }).results
  const setting = { space_id: server.spaceId, key: "k", item: "" }
  // All 5000 rows are for one setting, and each brings a member of its own with 100 characters.
  // Merging them makes one value that keeps growing, so the first is taken and at some point the
  // rest must be refused.
  const settings = many(5000, index => {
    const value = JSON.stringify({ [`member ${index}`]: "x".repeat(100) })
    return { op: "PUT", table: "space_settings", id: `s${index}`, data: { ...setting, value } }
  })
  const results = send("c:1", settings)
  expect([results[0], results.at(-1)]).toMatchObject([
    { status: "applied" },
    { status: "rejected" },
  ])

  // A single chain, 10,000 deep, in which each block hangs on the one before. Going down it by
  // recursion could exhaust the stack.
  many(10_000, index =>
    a.block(`d${index}`, "note", "", { parent_id: index ? `d${index - 1}` : null }),
  )
  a.sync()
  a.update("blocks", "d0", { object_id: "other" }).upload()
  // Moving the head of the chain has to take along even its last block.
  expect(read("blocks", "d9999")?.object_id).toBe("other")

  const data = { space_id: server.spaceId, object_id: "other", sort_key: "a1", part: "notes" }
  const below = { ...data, parent_id: "d9999", kind: "text", content: "[]" }
  const ops = [{ op: "PUT", table: "blocks", id: "deepest", data: below }]
  // Counts the rows read between two steps. Between steps the caller can let others have their
  // turn, so no single step may do much.
  const reading = vi.spyOn(server.store, "readRow")
  const steps = uploadSteps(server.store, server.account, { operationId: "c:2", ops })
  do {
    // The new block hangs at the bottom of the chain. Following its parents up in one go would
    // mean thousands of reads, so that way has to be split into many steps.
    expect(reading.mock.calls.length).toBeLessThan(100)
    reading.mockClear()
  } while (!steps.next().done)
  reading.mockRestore()
  expect(read("blocks", "deepest")?.parent_id).toBe("d9999")
}, 60_000)

test("choosing the layout of a note leaves it as old as it was", () => {
  const { updated_at } = read("objects", "other")!
  // Without this wait an unwanted new time could fall into the same millisecond as the old one and
  // go unnoticed.
  while (new Date().toISOString() <= String(updated_at)) {}
  const layout = '{"layout":"document"}'
  a.update("objects", "other", { properties: layout }).sync()
  expect(read("objects", "other")).toMatchObject({ properties: layout, updated_at })
  // The layout is the same as before and due is new, so this is an edit and the time moves on.
  a.update("objects", "other", { properties: '{"layout":"document","due":"1"}' }).sync()
  expect(read("objects", "other")!.updated_at! > updated_at!).toBe(true)
})

test("a note that moves with the title above it, or to the trash and back, stays as old as it was", () => {
  a.update("objects", "other", { title: "Places/Rome" }).sync()
  const { updated_at } = read("objects", "other")!
  while (new Date().toISOString() <= String(updated_at)) {}
  // Just the part before the slash changes, as when the title above is renamed. The note's own
  // name, the last part, stays.
  a.update("objects", "other", { title: "Cities/Rome" }).sync()
  expect(read("objects", "other")).toMatchObject({ title: "Cities/Rome", updated_at })
  const deleted_at = new Date().toISOString()
  a.update("objects", "other", { deleted_at }).sync()
  a.update("objects", "other", { deleted_at: null }).sync()
  expect(read("objects", "other")).toMatchObject({ deleted_at: null, updated_at })
  // Now the last part changes, so the note itself was renamed and gets a new time.
  a.update("objects", "other", { title: "Cities/Roma" }).sync()
  expect(read("objects", "other")!.updated_at! > updated_at!).toBe(true)
})

test("typing changes the note's time and version; a first body leaves the time alone", () => {
  const { version = 0, updated_at: before } = read("objects", "note")!
  // A quiet commit leaves the version of the note alone as well as its time.
  a.block("seed", "note", "").commit({ quiet: true }).sync()
  expect(read("objects", "note")).toMatchObject({ version, updated_at: before })
  a.type("one", "uno").sync()
  expect(Number(read("objects", "note")?.version)).toBeGreaterThan(Number(version))
  // The line and its note get the same version from one upload.
  expect(read("blocks", "one")?.version).toBe(read("objects", "note")?.version)
})

test("a note that comes back brings its type back, which somebody has deleted meanwhile", () => {
  a.insert("object_classes", "row", { class_id: "plant", definition: '{"name":"Plant"}' })
    .note("fern", "Fern", { class_id: "plant" })
    .block("leaf", "fern", "leaf")
    .sync()
  b.download()
  a.remove("objects", "fern").sync()
  // The class can go now, since the note that had it is deleted.
  a.remove("object_classes", "row").sync()
  expect(read("object_classes", "row")).toBeUndefined()
  // This device still has the note and the line. Its typing brings the note back, and the class
  // has to return too, or the note would have a class that doesn't exist.
  b.type("leaf", "a green leaf").sync()
  expect(read("objects", "fern")).toMatchObject({ class_id: "plant", purged_at: null })
  expect(read("object_classes", "row")).toBeDefined()
})

test("history leads back to every state that another device's edit ended", () => {
  const lastPoint = () =>
    server.store.db.prepare<[], number>("SELECT max(id) FROM history_points").pluck().get()!
  a.type("one", "1").sync()
  // Marks the state that the first device left. What the other device does in the next two uploads
  // comes after it.
  const point = lastPoint()
  b.download().type("one", "2").commit().type("one", "3").remove("blocks", "two").sync()
  b.update("objects", "note", { title: "New" }).block("four", "note", "4").sync()
  // Gives the rows as they were at that point, for what has changed since. The line typed in twice
  // goes back to "1" and not to the "2" in between, the deleted line is there again, and null
  // stands for a line that didn't exist yet.
  expect(Object.fromEntries(finish(rowsAfterPoint(server.store, "note", point)))).toMatchObject({
    one: { content: textContent("1"), parent_id: null },
    two: { content: textContent("two") },
    note: { title: "Note" },
    four: null,
  })
})

test("two notes of a day become one, with what was written into both", async () => {
  const day = { class_id: "RootDailyNote" }
  const properties = (values: object) => JSON.stringify({ date: "2025-01-01", ...values })
  // Lists the lines by sort key alone, whatever their parent, so a nested line appears among the
  // others.
  const texts = () =>
    server.store.db
      .prepare<[], string>(
        "SELECT content FROM blocks WHERE object_id = 'day1' AND deleted_at IS NULL ORDER BY sort_key",
      )
      .pluck()
      .all()
      .map(content => JSON.parse(content)[0]?.text)
  // Hands over a later time instead of waiting for it.
  const mergeAfter = (seconds: number) =>
    mergeDuplicates(server.store, new Date(Date.now() + seconds * 1000))

  a.note("day1", "2025-01-01", { ...day, properties: properties({ tags: ["x"], mood: 1 }) })
    .block("plan1", "day1", "Plan", { sort_key: "a0", kind: "h2" })
    .block("milk", "day1", "milk", { sort_key: "a1" })
    .upload()
  b.note("day2", "New Year", {
    ...day,
    properties: properties({ tags: ["y"], mood: 2, star: 1 }),
  })
    .block("bread", "day2", "bread", { sort_key: "a1" })
    .block("rye", "day2", "rye", { sort_key: "a0", parent_id: "bread" })
    .block("jam", "day2", "jam", { sort_key: "a0" })
    .block("linking", "other", "", links(wikiLink("day2")))
  expect(outcomesOf(b.upload())).toEqual(Array(5).fill(applied))
  // Lines of a template and empty lines aren't added to the first note.
  b.note("day3", "Party", { ...day, properties: properties({}) })
    .block("plan3", "day3", "Plan", { kind: "h2" })
    .block("blank", "day3", "")
    .sync()

  // Duplicates that the server has forgotten are found again.
  server.store.db.exec("DELETE FROM dated_duplicates")
  // Fills the emptied table again from the notes themselves, so that a merge isn't lost when the
  // server had no record of it.
  watchEarlierDuplicates(server.store)
  // Two seconds ahead it is too early and nothing is merged; four seconds ahead the duplicates are
  // due.
  await mergeAfter(2)
  expect(read("objects", "day2")?.purged_at).toBeNull()
  await mergeAfter(4)
  // The lines "jam" and "bread" are added behind "milk" in their own order. The nested "rye" keeps
  // its low key below "bread", which puts it early in this flat list. The second "Plan" and the
  // empty line are left out.
  expect(texts()).toEqual(["Plan", "rye", "milk", "jam", "bread"])
  expect(read("blocks", "rye")).toMatchObject({ object_id: "day1", parent_id: "bread" })
  for (const id of ["day2", "day3"]) {
    expect(read("objects", id)?.purged_at).not.toBeNull()
    expect(read("object_redirects", id)?.target_id).toBe("day1")
  }
  expect(read("blocks", "linking")?.content).toBe(links(wikiLink("day1")).content)
  // Tags are joined. The first note has a mood already and keeps it, while star is new to it and
  // is taken over.
  expect(JSON.parse(String(read("objects", "day1")?.properties))).toEqual({
    date: "2025-01-01",
    tags: ["y", "x"],
    mood: 1,
    star: 1,
  })
  // The first note was called by its date, so the title of the second takes its place. The third
  // one's title comes after that and is set aside.
  expect(read("objects", "day1")?.title).toBe("New Year")
  // Both conflicts have the same time, so their order can differ.
  const aside = [...conflictsOf(server.store, "day1")].map(({ changes }) => JSON.stringify(changes))
  expect(aside.sort()).toEqual(['{"properties":{"mood":2}}', '{"title":"Party"}'])

  // Text that is still written in the merged note goes into the other one.
  b.type("jam", "more jam").upload()
  expect(texts()).toContain("more jam")

  // A device that hasn't heard of the other note renames the first.
  const renamed = a.update("objects", "day1", { title: "Feast" }).upload()
  expect(outcomesOf(renamed)).toEqual([{ status: "conflict" }])
  expect(read("objects", "day1")?.title).toBe("New Year")
})

test("a day that comes back from the trash takes in the one that was made meanwhile", async () => {
  const day = { class_id: "RootDailyNote", properties: '{"date":"2025-01-01"}' }
  a.note("day1", "2025-01-01", day).block("old", "day1", "old").sync()
  a.update("objects", "day1", { deleted_at: new Date().toISOString() }).sync()
  // Made while the first note of that day is in the trash, so for the time being there is no
  // second one beside it.
  a.note("day2", "2025-01-01", day).block("new", "day2", "new").sync()
  a.update("objects", "day1", { deleted_at: null }).sync()
  await mergeDuplicates(server.store, new Date(Date.now() + 61_000))
  // The older note takes in the newer one, although it was away in between.
  expect(read("blocks", "new")?.object_id).toBe("day1")
})

test.each([
  ["", {}],
  [", also with the first part of a long transaction", { isPart: true }],
])(
  "a copy of a device is one of its own when it doesn't know the device's last transaction%s",
  (_, part) => {
    // Sends a transaction of device c, where after is the last one that the sender knows of. The
    // text "due" comes with the current version and gets through; other texts come with an old
    // one.
    const send = (tx: number, after: number, text: string) => {
      const { version } = server.store.readRow("blocks", "two")!
      const data = {
        content: textContent(text),
        __before: { content: textContent("two") },
        base_version: text === "due" ? version : 0,
      }
      const ops = [{ op: "PATCH", table: "blocks", id: "two", data }]
      const body = { operationId: `c:${tx}`, after, ops, ...part }
      return handleUpload(server.store, server.account, body)
    }
    expect(send(4, 0, "due").clientId).toBeUndefined()
    // Its own fourth transaction was never sent.
    const { clientId, results } = send(5, 0, "zwei")
    // The server has already had c:4, yet this sender says that nothing came before its fifth. It
    // must be a copy of the device, so it gets an id of its own, and its text is treated like that
    // of a stranger and conflicts with "due".
    expect(clientId).toEqual(expect.any(String))
    expect(outcomesOf(results)).toEqual([{ status: "conflict" }])
  },
)

test("a copy of a device that writes on in a text which was set aside leaves the others' text", () => {
  a.type("two", "due").sync()
  // The first transaction comes with an old version, later ones with the current one, as after a
  // download. So the version alone doesn't show that the earlier text was set aside.
  const send = (tx: number, id: string, before: string, text: string) => {
    const { version } = server.store.readRow("blocks", id)!
    const data = {
      content: textContent(text),
      __before: { content: textContent(before) },
      base_version: tx === 1 ? 0 : version,
    }
    const ops = [{ op: "PATCH", table: "blocks", id, data }]
    return handleUpload(server.store, server.account, {
      operationId: `c:${tx}`,
      after: tx - 1,
      ops,
    })
  }
  // Both the device and its copy still had this to send.
  for (const _ of ["device", "copy"]) {
    // The same transaction comes twice, once from each. The second is answered like the first, as
    // nothing tells the two apart yet.
    expect(outcomesOf(send(1, "two", "two", "zwei").results)).toEqual([{ status: "conflict" }])
  }
  expect(outcomesOf(send(2, "two", "zwei", "zwei eins").results)).toEqual([{ status: "conflict" }])
  // The number and the predecessor are the same as in the transaction before, but the text
  // differs, so it can't be a repetition. The sender is taken for a copy and gets its own id.
  const { clientId, results } = send(2, "two", "zwei", "zwei drei")
  expect(clientId).toEqual(expect.any(String))
  expect(outcomesOf(results)).toEqual([{ status: "conflict" }])
  expect(read("blocks", "two")?.content).toBe(textContent("due"))
  const aside = [...conflictsOf(server.store, "note")].map(({ changes }) => changes.content)
  // Both continuations are kept. Under one id the later text would have replaced the earlier one.
  expect(aside.sort()).toEqual([textContent("zwei drei"), textContent("zwei eins")])
})

test("a deleted setting comes back by a change that doesn't name its space", () => {
  a.insert("space_settings", "s", { key: "k", item: "", value: "1" }).sync()
  a.remove("space_settings", "s").sync()
  // Names neither the space nor the key, so these must come from the deleted row.
  const ops = [{ op: "PATCH", table: "space_settings", id: "s", data: { value: "2" } }]
  const { results } = handleUpload(server.store, server.account, { operationId: "c:1", ops })
  expect(results).toMatchObject([{ status: "applied" }])
  expect(read("space_settings", "s")).toMatchObject({ value: "2", space_id: server.spaceId })
})
