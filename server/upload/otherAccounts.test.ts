/*
 * Checks that one account can neither change, claim nor learn about the rows of another by sending
 * their ids. Before each test a fresh server gets an owner, who works through a simulated device,
 * and a stranger, whose changes go straight to `handleUpload`. The tests then compare the answers
 * with what is stored, since a change can be accepted and yet land under another id. Some write
 * rows directly into the store, to set up states that an upload would refuse.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import { ownIdIn } from "#exchange/deterministicIds.ts"
import { deletionsTx, receivedTx } from "#exchange/returnedRows.ts"
import { type SyncedTable, syncedTableEntries, writableColumns } from "#exchange/syncedTables.ts"
import {
  addAccount,
  type Columns,
  openTestStore,
  SimulatedDevice,
  spaceOf,
  type TestStore,
  textContent,
} from "../../harness/simulatedDevice.ts"
import type { Account } from "../accounts/accounts.ts"
import { tableRules } from "../store/buckets.ts"
import { findOwnRow } from "../store/ownRows.ts"
import { mergeDuplicates } from "./datedDuplicates.ts"
import { handleUpload } from "./handleUpload.ts"

/** The owner has the notes "note" and "other". The stranger has the note "den" with the block "lair". */
let server: TestStore
let owner: SimulatedDevice
let stranger: Account
let den: string
let uploads = 0

// The order matters: the owner's ids must be taken before the stranger acts, and `ask` needs both
// `stranger` and `den`.
beforeEach(() => {
  server = openTestStore()
  owner = new SimulatedDevice(server, "owner")
  owner.note("note", "Note").block("one", "note", "one").note("other", "Other").sync()
  stranger = addAccount(server.store, "user-2")
  den = spaceOf(server.store, stranger)
  ask("PUT", "objects", "den", { title: "Den", class_id: "RootPage", properties: "{}" })
  ask("PUT", "blocks", "lair", { ...block, object_id: "den" })
})

afterEach(() => server.close())

const block = { parent_id: null, sort_key: "a0", part: "notes", kind: "text", content: "[]" }

/** Uploads one change of the stranger and returns the reason of a refusal, or the status. */
const ask = (op: string, table: string, id: string, values: Columns = {}) => {
  // A PUT goes to the stranger's own space unless the values name one, since they are spread last.
  // Other kinds send just what they are given.
  const data = op === "PUT" ? { space_id: den, ...values } : values
  // The counter runs on across tests, so no two calls share an operation id.
  const operationId = `stranger:${++uploads}`
  const body = { operationId, ops: [{ op, table, id, data }] }
  const [result] = handleUpload(server.store, stranger, body).results
  return result?.reason ?? result?.status
}

/**
 * Reads by the stored id, whoever owns the row. A row that was stored under a new id isn't found
 * by its old one.
 */
const read = (table: SyncedTable, id: string) => server.store.readRow(table, id)

/** Values that would be accepted if none of them named a row of the owner. */
const sound: Columns = {
  ...block,
  object_id: "den",
  target_id: "den",
  class_id: "RootPage",
  title: "x",
  properties: "{}",
  definition: "{}",
  task_id: "den",
  day: "2026-01-01",
  action: "done",
  at: "2026-01-01T00:00:00.000Z",
  key: "k",
  value: "1",
  guide_id: "g",
}

/**
 * The owner has rows in these two tables, so only columns that name an object or a block become
 * cases below.
 */
const foreignRows: Partial<Record<SyncedTable, string>> = { objects: "note", blocks: "one" }

/**
 * The cases come from the table rules, so a new column that names a note or block is tested
 * without a change here. `id` is included even where it isn't a writable column, because a PUT
 * names a row by it as well.
 */
const namingColumns = syncedTableEntries.flatMap(([table]) => {
  const writable = writableColumns(table)
  return Object.entries(tableRules[table].names).flatMap(([column, named]) =>
    named && foreignRows[named as SyncedTable] && (column === "id" || writable.includes(column))
      ? [{ table, column, foreign: foreignRows[named as SyncedTable]!, writable }]
      : [],
  )
})

test.each(namingColumns)(
  "$column of $table can't name somebody else's row",
  ({ table, column, foreign, writable }) => {
    // For `id` the upload claims the owner's row itself. For other columns a new row points at it.
    const id = column === "id" ? foreign : "new"
    const values = Object.fromEntries(
      Object.entries({ ...sound, [column]: foreign }).filter(([name]) => writable.includes(name)),
    )
    const before = read(table, foreign)
    ask("PUT", table, id, values)
    // The answer isn't checked, since a refusal and a row under another id are both fine. What
    // counts is that the owner's row stays and that no stored row names it.
    expect(read(table, foreign)).toEqual(before)
    if (column !== "id") expect(read(table, id)?.[column]).not.toBe(foreign)
  },
)

test("a user can't change the rows of another", () => {
  // A PATCH of a foreign row gets the answer for a missing one, and a DELETE has nothing to do, so
  // neither tells that the row exists.
  expect(ask("PATCH", "blocks", "one", { content: "[]" })).toBe("block_not_found")
  expect(ask("DELETE", "objects", "note")).toBe("unchanged")
  // The stranger gets a note with another id, in which the same ids lead on.
  const put = (title: string) => ask("PUT", "objects", "note", { ...sound, title })
  // The PATCH still says "note" but reaches the stranger's own copy, because ids are translated
  // for each change.
  expect([put("Mine"), ask("PATCH", "objects", "note", { title: "Still mine" })]).toEqual([
    "applied",
    "applied",
  ])
  expect(read("blocks", "one")?.content).toBe(textContent("one"))
  // The stranger's note isn't stored under "note", so that id still leads to the owner's row
  // alone.
  expect(findOwnRow(server.store, stranger.id, "objects", "note")).toBeNull()
  expect(findOwnRow(server.store, server.account.id, "objects", "note")?.title).toBe("Note")
  // The store also refuses a mistake of the server.
  const stolen = { ...read("objects", "note")!, space_id: den }
  // This skips the upload and its checks, so the refusal has to come from the store.
  expect(() => server.store.writeRow("objects", stolen)).toThrow()
})

test("an id that is somebody's can't be used for anything else", () => {
  // The conflicts of a block or note are found by its id alone.
  expect(ask("PUT", "objects", "one", { title: "", class_id: "x", properties: "{}" })).toBe(
    "applied",
  )
  expect(ask("PUT", "blocks", "note", { ...block, object_id: "den" })).toBe("applied")
  // Both changes were applied, but under other ids: "one" is still no object and "note" still no
  // block.
  expect([read("objects", "one"), read("blocks", "note")]).toEqual([undefined, undefined])
})

test("a way leads to a note's new id as long as the note is stored, also on a server that gets both back", () => {
  // In the order in which they were written, so the last expectation can tell the older way from
  // the newer.
  const ways = () =>
    server.store.db.prepare("SELECT target_id FROM object_redirects ORDER BY rowid").pluck().all()
  const send = (operationId: string, ops: readonly object[], marks: object = {}) =>
    handleUpload(server.store, stranger, { operationId, ops, ...marks }).results
  const note = { op: "PUT", table: "objects", id: "note", data: { ...sound, space_id: den } }
  const lost = { op: "DELETE", table: "objects", id: "note", data: {} }
  const missing = { op: "PATCH", table: "blocks", id: "nowhere", data: { content: "[]" } }
  // The line "nowhere" doesn't exist, which makes the whole atomic upload fail. The second upload
  // creates the note and deletes it at once. Neither leaves a stored note, so neither may leave a
  // way.
  send("a:1", [note, missing], { atomic: true })
  send("a:2", [note, lost])
  expect(ways()).toEqual([])

  const id = ownIdIn(den, "note")
  const way = { ...note, table: "object_redirects", data: { space_id: den, target_id: id } }
  // The way that comes back is answered with `unchanged`, because the server writes it anew once
  // the note is stored. That is why just one way exists afterwards and not two.
  const outcomes = send(`a:${receivedTx}`, [way, { ...note, id }])
  expect(outcomes.map(({ status }) => status)).toEqual(["unchanged", "applied"])
  expect(ways()).toEqual([id])

  // Somebody can learn the new id from a copied link, too, and take it after a further loss.
  const taken = ownIdIn(den, "other")
  // The owner now holds the id that the stranger's "other" would get, so the new id has to be
  // derived once more, from the taken one.
  owner.note(taken, "Taken").sync()
  expect(ask("PUT", "objects", "other", sound)).toBe("applied")
  expect(ways()).toEqual([id, ownIdIn(den, taken)])
})

test("a note that is called like a guide changes nobody's progress in that guide", () => {
  expect(ask("PUT", "objects", "onboarding", sound)).toBe("applied")
  owner.insert("user_guides", "progress", { guide_id: "onboarding" }).sync()
  // A guide's id isn't the id of a note. If it were translated like one, the owner's progress
  // would point to another id, as the stranger has the note "onboarding".
  expect(read("user_guides", "progress")?.guide_id).toBe("onboarding")
})

test("nobody redirects a note that isn't theirs, not even before it exists", () => {
  expect(ask("PUT", "object_redirects", "tomorrow", { target_id: "den" })).toBe("object_not_found")
  // The earlier values of a change can complete a row that isn't stored, so a target hidden there
  // must be refused like one in the data. The cast is needed because `Columns` has no nested
  // values.
  const __before = { space_id: den, target_id: "den" } as unknown as string
  expect(ask("PATCH", "object_redirects", "tomorrow", { __before })).toBe("object_not_found")

  // Redirects that were accepted earlier have no effect.
  const planted = { space_id: den, target_id: "den" }
  // Written past the checks, one for a note that exists and one for a note that the owner makes
  // later.
  for (const id of ["note", "tomorrow"])
    server.store.writeRow("object_redirects", { id, ...planted })
  owner.update("blocks", "one", {
    content: JSON.stringify([{ type: "wikiLink", attrs: { id: "other" } }]),
  })
  owner.note("tomorrow", "Tomorrow").block("two", "tomorrow", "two").sync()
  // If the planted redirect counted, the new line would have gone to "den".
  expect(read("blocks", "two")?.object_id).toBe("tomorrow")
  owner.remove("objects", "note").sync()
  // The line is deleted together with its note and stays in it, instead of moving along the
  // redirect.
  expect(read("blocks", "one")).toMatchObject({ object_id: "note", deleted_at: expect.any(String) })

  // The owner can still make redirects for the same notes.
  owner
    .remove("objects", "tomorrow")
    .update("blocks", "two", { object_id: "other" })
    .insert("object_redirects", "tomorrow", { target_id: "other" })
    .commit({ atomic: true })
  // Three changes, three times `applied`: the planted row with the id "tomorrow" doesn't stand in
  // the way of the owner's redirect.
  expect(owner.upload().map(({ status }) => status)).toEqual(Array(3).fill("applied"))
  expect(read("object_redirects", "tomorrow")?.target_id).toBe("other")
})

test("nobody tells a restored server what it had lost of another's notes", () => {
  // The number in the operation id marks the upload as one that gives a restored server its
  // deletions or rows back.
  const tell = (tx: number, op: string, data: Columns, id = "gone") =>
    handleUpload(server.store, stranger, {
      operationId: `stranger:${tx}`,
      ops: [{ op, table: "blocks", id, data }],
    }).results[0]?.status
  const points = () => server.store.db.prepare("SELECT * FROM history_points").all()
  const before = points()
  // Three attempts: a deletion of an unknown line, a line put into the owner's note, and a
  // deletion of the owner's line with a base version far above its own. The answers are alike, so
  // they don't tell which of these exist.
  expect(tell(deletionsTx, "DELETE", { base_version: 9 })).toBe("unchanged")
  const line = { ...block, props: null, space_id: den, content: textContent("mine") }
  expect(tell(receivedTx, "PUT", { ...line, object_id: "note", base_version: 5 })).toBe("unchanged")
  expect(tell(deletionsTx, "DELETE", { base_version: 1e15 }, "one")).toBe("unchanged")
  expect(read("blocks", "one")?.deleted_at).toBeNull()
  // No attempt may leave a trace in the history either.
  expect(points()).toEqual(before)
})

test("links to a stranger's block tell nothing of it", () => {
  const content = JSON.stringify([{ type: "blockRef", attrs: { id: "one" } }])
  expect(ask("PATCH", "blocks", "lair", { content })).toBe("applied")
  // The move makes the server look at links to this block again, and the stranger's link must
  // still not learn the note that holds it.
  owner.update("blocks", "one", { object_id: "other" }).sync()
  const refs = server.store.db.prepare("SELECT target_id, target_object_id FROM refs").all()
  expect(refs).toEqual([{ target_id: "one", target_object_id: null }])
})

test("many notes of one day hold up neither the server nor the days of others", async () => {
  const day = { class_id: "RootDailyNote", properties: '{"date":"2026-01-01"}' }
  // One note of the day with one line of its own, whose text differs by the index.
  const make = (index: number) => [
    { op: "PUT", table: "objects", id: `d${index}`, data: { ...day, space_id: den, title: "x" } },
    {
      ...{ op: "PUT", table: "blocks", id: `t${index}` },
      data: { ...block, space_id: den, object_id: `d${index}`, content: textContent(`${index}`) },
    },
  ]
  const send = (ops: readonly object[]) =>
    handleUpload(server.store, stranger, { operationId: `stranger:${++uploads}`, ops })
  send(make(0))
  // With the one before, this makes 101 notes of one day, 100 of them in a single upload of 200
  // changes.
  send(Array.from({ length: 100 }, (_, index) => make(index + 1)).flat())
  owner.note("day1", "2026-01-01", day).sync()
  owner.note("day2", "2026-01-01", day).sync()
  // The time passed in lies 61 seconds ahead, so the test needn't wait.
  await mergeDuplicates(server.store, new Date(Date.now() + 61_000))
  expect(read("object_redirects", "day2")?.target_id).toBe("day1")
  const waiting = server.store.db.prepare("SELECT count(*) FROM dated_duplicates").pluck().get()
  // One run merges the owner's pair although the stranger's notes were there first, and leaves
  // many of those for later runs.
  expect(waiting).toBeGreaterThan(50)
})

test("JSON that the database can't read is refused, and stops nobody's upkeep where it lies already", async () => {
  // SQLite's JSON functions stop at 1000 levels of nesting, while `JSON.parse` reads these 1500
  // without trouble.
  const deep = `{"date":"2026-01-01","x":${"[".repeat(1500)}${"]".repeat(1500)}}`
  const day = {
    class_id: "RootDailyNote",
    title: "2026-01-01",
    properties: '{"date":"2026-01-01"}',
  }
  expect(ask("PUT", "objects", "deep", { ...day, properties: deep })).toBe("server_error")
  const before = { space_id: den, key: "k", item: "", value: deep }
  const changed = { __before: before, key: "l" } as unknown as Columns
  // No such setting is stored, so the earlier values would have to complete it. The unreadable one
  // doesn't get in that way, and the change finds no row.
  expect(ask("PATCH", "space_settings", "deep", changed)).toBe("not_found")

  const stored = { id: "deep", space_id: den, ...day, properties: deep, created_at: "2025" }
  // An upload would be refused, as shown above, so the row is stored directly.
  server.store.writeRow("objects", stored)
  for (const id of ["day1", "day2"]) expect(ask("PUT", "objects", id, day)).toBe("applied")
  owner.note("day3", "2026-01-01", day).sync()
  owner.note("day4", "2026-01-01", day).sync()
  const watch = server.store.db.prepare(
    "INSERT OR REPLACE INTO dated_duplicates VALUES (?, ?, '2026')",
  )
  // Puts the unreadable note in line for merging by hand. As text, "2026" sorts before the full
  // times of that year, so it comes ahead of the other notes.
  watch.run("deep", den)
  await mergeDuplicates(server.store, new Date(Date.now() + 61_000))
  // The stranger's other notes and the owner's are both merged, so the unreadable one has ended
  // neither account's turn.
  expect(read("object_redirects", "day2")?.target_id).toBe("day1")
  expect(read("object_redirects", "day4")?.target_id).toBe("day3")
  expect(owner.type("one", "uno").upload()).toMatchObject([{ status: "applied" }])
})
