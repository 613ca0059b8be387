/*
 * Checks that rows of one account stay as they are, and can still be edited, while another account
 * uploads or imports rows with the same ids. `beforeEach` builds a fresh server with the owner's
 * notes in several states, and the stranger acts through `ask` (one uploaded change) or
 * `importInto` (a whole package). Tests then compare stored rows by `read` or visible lines by
 * `textsOf`. Several end with `expectOwnersWriteOn`, which relies on the notes and the one
 * conflict from `beforeEach`.
 */
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { afterEach, beforeEach, expect, test } from "vitest"
import { ownIdIn } from "#exchange/deterministicIds.ts"
import { receivedTx } from "#exchange/returnedRows.ts"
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
import { finish } from "../fairness/groupCommit.ts"
import { historyPoints, restoreNote } from "../history/pastNotes.ts"
import type { StoredJob } from "../imports/importJobs.ts"
import { importLibrary } from "../imports/importLibrary.ts"
import type { LibraryFiles } from "../imports/libraryFiles.ts"
import type { ImportTask } from "../imports/runImport.ts"
import { type Ask, createServerCalls } from "../imports/serverCalls.ts"
import { handleUpload } from "../upload/handleUpload.ts"

/** The owner has two devices. The stranger has the note "den". */
let server: TestStore
let laptop: SimulatedDevice
let phone: SimulatedDevice
let stranger: Account
/**
 * Runs on through all tests, as `beforeEach` doesn't reset it. Operation ids, job ids and parts
 * folders take their numbers from it.
 */
let uploads = 0

const lineAt = { parent_id: null, sort_key: "a0", part: "notes", kind: "text" }
const head = { class_id: "RootPage", properties: "{}" }

/** A row for each table that devices write, for an account with this note. */
const rowFor = (table: SyncedTable, note: string): Columns => {
  // Mixes the columns of several tables. The filter below keeps those that devices may write in
  // `table`, so one set of values serves for each.
  const values: Columns = {
    ...{ ...lineAt, ...head, title: `A ${table}`, content: textContent("x"), object_id: note },
    ...{ target_id: note, task_id: note, day: "2026-01-01", action: "done" },
    ...{ at: "2026-01-01T00:00:00.000Z", key: "k", value: "1", guide_id: "g", definition: "{}" },
  }
  return Object.fromEntries(
    Object.entries(values).filter(([column]) => writableColumns(table).includes(column)),
  )
}

/** Uploads one change of the stranger. */
const ask = (op: string, table: SyncedTable, id: string, data: Columns, tx = ++uploads) => {
  // With the default `tx`, each call has an operation id of its own. A test passes `receivedTx`
  // instead to upload a row as one that a restored server had lost.
  const space_id = spaceOf(server.store, stranger)
  const ops = [{ op, table, id, data: { space_id, ...data } }]
  const body = { operationId: `stranger:${tx}`, ops }
  return handleUpload(server.store, stranger, body).results[0]!
}

const writableTables = syncedTableEntries.flatMap(([table, { writable }]) =>
  writable && table !== "rejected_changes" ? table : [],
)

type Packed = Partial<Record<Parameters<LibraryFiles["rows"]>[0], readonly object[]>>

/** Imports a package like one that a device has made of its notes. */
const importInto = async (account: Account, tables: Packed, keepsIds = true): Promise<void> => {
  const { store, folder } = server
  const spaceId = spaceOf(store, account)
  // Raises `uploads` first, so that the parts folder below gets the same number as the job.
  const job = { id: `job ${++uploads}`, userId: account.id, report: {} } as unknown as StoredJob
  const calls = { ...createServerCalls(store, job, spaceId), tell: () => {} }
  const partsFolder = join(folder, `parts-${uploads}`)
  mkdirSync(folder, { recursive: true })
  const files: LibraryFiles = {
    ...{ homeObjectId: null, exportedAt: "2027-01-01T00:00:00.000Z", keepsIds, assets: new Map() },
    // Gives no rows for a table that the package lacks, so a test names just the tables it needs.
    async *rows(table) {
      yield* (tables[table] ?? []) as readonly Readonly<Record<string, unknown>>[]
    },
  }
  const task = { store, spaceId, job, partsFolder } as unknown as ImportTask & {
    store: typeof store
  }
  // Calls the functions of `calls` directly in this process. As the wrapper is async, an error
  // that one of them throws becomes a rejected promise.
  await importLibrary(task, files, (async (name: keyof typeof calls, value: never) =>
    calls[name](value)) as Ask)
}

/**
 * Packages hold `properties` and `content` as parsed JSON, where uploaded rows have them as
 * strings (compare `head`).
 */
const packedNote = (id: string, title: string) => ({
  id,
  title,
  class_id: "RootPage",
  properties: {},
})
const packedLine = (id: string, object_id: string, text: string, sort_key = "a0") => ({
  ...{ id, object_id, part: "notes", sort_key, kind: "text" },
  content: JSON.parse(textContent(text)),
})

/**
 * Gives an account's lines as "title: text", sorted, with the first piece of text alone. Deleted
 * lines, empty lines and those of purged notes are left out. Lines of trashed notes stay in, since
 * the note's `deleted_at` isn't looked at: after `beforeEach`, `inTrash` gives "Trashed: in the
 * trash".
 */
const textsOf = (account: Account): readonly string[] =>
  server.store.db
    .prepare<[string], string>(
      `SELECT title || ': ' || (content ->> '$[0].text')
       FROM blocks JOIN objects ON objects.id = object_id
       WHERE objects.space_id = ? AND blocks.deleted_at IS NULL AND purged_at IS NULL
         AND content <> '[]' ORDER BY 1`,
    )
    .pluck()
    .all(spaceOf(server.store, account))

const read = (table: SyncedTable, id: string) => server.store.readRow(table, id)

beforeEach(() => {
  server = openTestStore()
  laptop = new SimulatedDevice(server, "laptop")
  stranger = addAccount(server.store, "user-2")
  laptop.note("note", "Note").note("trashed", "Trashed").note("deleted", "Deleted")
  laptop.block("line", "note", "line").block("gone", "note", "gone")
  laptop.block("aside", "note", "aside").block("inTrash", "trashed", "in the trash").sync()
  laptop.insert("object_classes", "type", { class_id: "c", definition: "{}" })
  laptop.insert("space_settings", "setting", { key: "k", value: "1" }).sync()
  laptop.update("objects", "trashed", { deleted_at: "2026-01-01T00:00:00.000Z" }).sync()
  laptop.remove("blocks", "gone").remove("objects", "deleted").sync()
  // Must be made before the laptop types again. The phone's edit is then based on an older `aside`
  // and ends in the conflict that `expectOwnersWriteOn` looks for.
  phone = new SimulatedDevice(server, "phone")
  laptop.type("aside", "from the laptop").sync()
  expect(phone.type("aside", "from the phone").upload()).toMatchObject([{ status: "conflict" }])
  for (const device of [laptop, phone]) device.download()
  ask("PUT", "objects", "den", { ...head, title: "Den" })
})

afterEach(() => server.close())

/**
 * The owner's notes and lines in each state: live, trashed and deleted. The id of a deleted row
 * stays taken, because the server keeps the row.
 */
const ownersRows: readonly (readonly [SyncedTable, string])[] = [
  ["objects", "note"],
  ["objects", "trashed"],
  ["objects", "deleted"],
  ["blocks", "line"],
  ["blocks", "gone"],
  ["blocks", "aside"],
  ["blocks", "inTrash"],
]

/** Both devices write one after the other, each with the other's words in sight, and nothing is set aside. */
const expectOwnersWriteOn = () => {
  const versions = server.store.db.prepare("SELECT object_id FROM conflicts WHERE row_id = 'aside'")
  // This is still the one conflict from `beforeEach`. A second one, or one that had moved to
  // another note, would show here.
  expect(versions.pluck().all()).toEqual(["note"])
  for (const [device, text] of [
    [laptop, "one"],
    [phone, "two"],
    [laptop, "three"],
  ] as const) {
    // Without this download, the device would edit an older version, and its upload could end in a
    // conflict as in `beforeEach`.
    device.download()
    for (const id of ["line", "aside", "inTrash"]) device.type(id, text)
    device.update("objects", "note", { title: text })
    // Three lines and one title make four results.
    expect(device.upload().map(({ status }) => status)).toEqual(Array(4).fill("applied"))
  }
  // Inserts a deleted line and a deleted note under their old ids, which must still be open to
  // their owner.
  const back = { ...lineAt, object_id: "note", content: textContent("back") }
  laptop.insert("blocks", "gone", back).note("deleted", "Back")
  expect(laptop.upload().map(({ status }) => status)).toEqual(["applied", "applied"])
  // By now `note` has the title "three", and its lines `line` and `aside` both say "three".
  // Capitals sort before small letters, so "Trashed" comes first. The returned note "Back" has no
  // line with text and so doesn't appear.
  expect(textsOf(server.account)).toEqual([
    "Trashed: three",
    "three: back",
    "three: three",
    "three: three",
  ])
}

test.each(writableTables)("nobody takes the id of somebody else's note or line for %s", table => {
  for (const [own, id] of ownersRows) {
    const row = rowFor(table, "den")
    // The whole row is compared, with its version, so a write that left the text alone but raised
    // the version would show too.
    const before = read(own, id)
    ask("PUT", table, id, row)
    // As if a restored server had lost it.
    ask("PUT", table, id, { ...row, base_version: 1e15 }, receivedTx)
    expect(read(own, id)).toEqual(before)
    // Where the tables differ, the id must not turn up in the other one either. Where they are the
    // same, the comparison above covers it.
    if (table !== own) expect(read(table, id), id).toBeUndefined()
  }
  expectOwnersWriteOn()
})

test("a package takes no ids of others, also when it comes again, and its links go along", async () => {
  // In the package, `line` is the note "Taken line", though on the server it is a line of the
  // owner.
  const link = { type: "wikiLink", attrs: { id: "line" } }
  // This package uses the owner's ids for its notes, and `lines` uses them for its lines. Between
  // them, each id is tried as both.
  const tables: Packed = {
    objects: ownersRows.map(([, id]) => packedNote(id, `Taken ${id}`)),
    blocks: ownersRows.map(([, id]) => ({
      ...packedLine(`own ${id}`, id, `of ${id}`),
      content: [{ type: "text", text: `of ${id}` }, link],
    })),
  }
  const lines: Packed = {
    objects: [packedNote("lair", "Lair")],
    blocks: ownersRows.map(([, id], at) => packedLine(id, "lair", `as ${id}`, `a${at}`)),
  }
  const rows = () => ownersRows.map(([table, id]) => read(table, id))
  const before = rows()
  // The second round must find what the first one stored. Both times there are 14 lines: 7 in
  // "Lair" and one in each of the 7 "Taken" notes.
  for (const _ of ["first", "second"]) {
    await importInto(stranger, tables)
    await importInto(stranger, lines)
    expect(textsOf(stranger)).toEqual(
      [
        ...ownersRows.map(([, id]) => `Lair: as ${id}`),
        ...ownersRows.map(([, id]) => `Taken ${id}: of ${id}`),
      ].sort(),
    )
  }
  expect(rows()).toEqual(before)
  for (const [table, id] of ownersRows) {
    expect(read(table === "blocks" ? "objects" : "blocks", id), id).toBeUndefined()
  }
  const linked = server.store.db
    .prepare("SELECT DISTINCT title FROM refs JOIN objects ON objects.id = target_id")
    .pluck()
  // Each line of the first package links to `line`. If the link kept that id while the note got
  // another, it would lead to no note and the list would be empty.
  expect(linked.all()).toEqual(["Taken line"])
  expectOwnersWriteOn()
})

test("a package arrives whole, though somebody has learnt and taken the ids that its rows get", async () => {
  const space = spaceOf(server.store, stranger)
  // `ownIdIn` gives the same result for the same space and id, so the laptop can occupy these ids
  // before the import comes to them.
  for (const id of ["novel", "chapter"]) laptop.note(ownIdIn(space, id), `Taken ${id}`)
  laptop.sync()
  const novel = {
    objects: [packedNote("novel", "Novel")],
    blocks: [packedLine("chapter", "novel", "one")],
  }
  for (const _ of ["first", "second"]) {
    await importInto(stranger, novel)
    expect(textsOf(stranger)).toEqual(["Novel: one"])
  }
})

test("lines whose ids a stranger took earlier can be written, and their versions stay with them", () => {
  const space_id = spaceOf(server.store, stranger)
  // As the server has stored them before.
  for (const id of ["line", "aside", "gone", "inTrash"]) {
    // Writing to the store directly passes by the checks of an upload, which would not store rows
    // under these ids.
    const row = { ...rowFor("objects", ""), id, space_id, version: 1, title: `Planted ${id}` }
    server.store.writeRow("objects", row)
    server.store.writeRow("space_settings", { id, space_id, key: id, value: "1", version: 1 })
  }
  server.store.writeRow("blocks", { ...rowFor("blocks", "den"), id: "note", space_id, version: 1 })
  const meddle = () => {
    for (const id of ["line", "aside", "inTrash"]) {
      // The counter makes each patch a real change. From 5, the title is "Again 6" and its upload
      // takes 7, then the setting gets "7" and its upload takes 8.
      const title = `Again ${++uploads}`
      expect(ask("PATCH", "objects", id, { title }).reason).toBeUndefined()
      expect(ask("PATCH", "space_settings", id, { value: `${uploads}` }).status).toBe("applied")
    }
    expect(ask("PATCH", "blocks", "note", { content: textContent(`${uploads}`) }).status).toBe(
      "applied",
    )
  }
  meddle()
  expect(ask("DELETE", "objects", "aside", {}).status).toBe("applied")
  expect(ask("PUT", "object_redirects", "aside", { target_id: "den" }).status).toBe("applied")
  laptop.download().type("line", "one").upload()
  phone.download()
  // The stranger writes again after the phone's download. If these changes counted for the owner's
  // line of the same id, the phone's edit would seem outdated and might not be applied.
  meddle()
  expect(phone.type("line", "two").upload()).toMatchObject([{ status: "applied" }])
  expectOwnersWriteOn()
})

test("a new line may have the id of a stranger's setting, and each writes on", () => {
  const tables = ["space_settings", "object_classes", "user_settings", "user_guides"] as const
  for (const table of tables) {
    const id = `id of ${table}`
    expect(ask("PUT", table, id, rowFor(table, "den")).status, table).toBe("applied")
    expect(laptop.block(id, "note", "").upload(), table).toMatchObject([{ status: "applied" }])
    // Keeps the line as the laptop had it while it was still empty.
    const seen = laptop.download().read("blocks", id)!
    laptop.type(id, "in one tab").upload()
    const steps = '{"done":true}'
    const changed = { definition: '{"name":"x"}', value: "2", steps, guide_id: "g" }
    const columns = Object.entries(changed).filter(([name]) =>
      writableColumns(table).includes(name),
    )
    expect(ask("PATCH", table, id, Object.fromEntries(columns)).status, table).toBe("applied")
    // Puts the empty line back, like a second tab that hasn't seen the text of the first. The
    // server then has to merge, and both texts must be there, in whichever order.
    laptop.rows.get("blocks")!.set(id, seen)
    expect(laptop.type(id, "in another").upload(), table).toMatchObject([{ status: "applied" }])
    expect(read("blocks", id)?.content, table).toMatch(/one tab.*another|another.*one tab/)
  }
})

test("whoever links to somebody else's note with long texts doesn't keep its owner from merging it", () => {
  const link = { type: "wikiLink", attrs: { id: "note" } }
  // With 3.9 million letters each, the 18 lines below come to 70.2 million.
  const content = JSON.stringify([{ type: "text", text: "w".repeat(3_900_000) }, link])
  // Together they are more than an upload may read.
  for (let count = 0; count < 18; count++) {
    const row = { ...rowFor("blocks", "den"), content }
    expect(ask("PUT", "blocks", `linking ${count}`, row).status).toBe("applied")
  }
  laptop.note("target", "Target").block("linking", "target", "").sync()
  laptop.update("blocks", "linking", { content: JSON.stringify([link]) }).sync()
  laptop.insert("object_redirects", "note", { target_id: "target" }).remove("objects", "note")
  laptop.commit({ atomic: true })
  expect(laptop.upload().map(({ status }) => status)).toEqual(["applied", "applied"])
  // The owner's link now names `target`, while the stranger's line keeps its link to `note`
  // unchanged.
  expect(read("blocks", "linking")?.content).toContain('"id":"target"')
  expect(read("blocks", "linking 0")?.content).toBe(content)
})

test("notes that two devices put into a new account stand there once, whatever the server still has of them", async () => {
  // The ids `novel` and `chapter` are free, while `note` and `line` belong to the owner. So the
  // package has both rows that can keep their ids and rows that can't.
  const tables = (text: string): Packed => ({
    objects: [packedNote("novel", "Novel"), packedNote("note", "Note")],
    blocks: [packedLine("chapter", "novel", text), packedLine("line", "note", "my own line")],
  })
  const anew = addAccount(server.store, "user-3")
  for (const text of ["chapter one", "chapter one", "chapter one"]) {
    await importInto(anew, tables(text))
    expect(textsOf(anew)).toEqual(["Note: my own line", "Novel: chapter one"])
  }
  // Links from elsewhere still lead to what only this account has.
  expect(read("objects", "novel")?.space_id).toBe(spaceOf(server.store, anew))
  expectOwnersWriteOn()
})

test("a line that was erased long ago comes back with its note's version, though somebody has its id now", () => {
  // Takes the row out entirely, unlike a deletion by a device, after which the server keeps it.
  // This leaves the id free for the stranger.
  server.store.removeRow("blocks", "gone")
  expect(ask("PUT", "blocks", "gone", rowFor("blocks", "den")).status).toBe("applied")
  // The last point in the list is from a time when `gone` was still in the note.
  const [first] = historyPoints(server.store, "note").slice(-1)
  finish(restoreNote(server.store, server.account, "note", first!.id))
  expect(textsOf(server.account)).toContain("Note: gone")
  expect(textsOf(stranger)).toEqual(["Den: x"])
})

test("a restored server takes back what it has lost, and what others had under other ids stays theirs", () => {
  const { store, account } = server
  // Must be read before the rows are removed, as the ops below are made from these copies.
  const lost = ["line", "aside"].map(id => read("blocks", id)!)
  for (const { id } of lost) store.removeRow("blocks", id)
  // The line's `version` goes up as `base_version`, and the other columns taken out here are not
  // sent.
  const ops = lost.map(({ id, version, created_at, updated_at, deleted_at, ...data }) => ({
    ...{ op: "PUT", table: "blocks", id },
    data: { ...data, base_version: version },
  }))
  const { results } = handleUpload(store, account, { operationId: `laptop:${receivedTx}`, ops })
  expect(results.map(({ status }) => status)).toEqual(["applied", "applied"])
  // Also shows that the conflict of `aside` has outlived the loss of its line.
  expectOwnersWriteOn()
})
