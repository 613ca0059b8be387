/*
 * Checks that the text of notes deleted for good leaves the database once the longest absence of a
 * device is over, and that the file then shrinks. A simulated device writes and deletes notes by
 * syncing, and `eraseAfter` passes a date in the future instead of waiting. What is left is read
 * from the tables themselves or from the size of the file. Each test has its own store and device.
 */
import { statSync } from "node:fs"
import { join } from "node:path"
import { afterEach, beforeEach, expect, test } from "vitest"
import { longestAwayDays } from "#exchange/serverTerms.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { openTestStore, SimulatedDevice, type TestStore } from "../../harness/simulatedDevice.ts"
import { shrinkDatabase, shrinkOldDatabase } from "../store/spareRoom.ts"
import { eraseDeletedNotes } from "./eraseDeleted.ts"

let server: TestStore
let a: SimulatedDevice

beforeEach(() => {
  server = openTestStore()
  a = new SimulatedDevice(server, "a")
})

afterEach(() => server.close())

const eraseAfter = (days: number) => {
  // Each call erases only what fits into some milliseconds.
  for (let call = 0; call < 100; call++) {
    eraseDeletedNotes(server.store, new Date(Date.now() + days * dayMs))
  }
}

/** The tables in which any row contains the word. */
const tablesWith = (word: string): string[] => {
  const { db } = server.store
  const tables = db
    .prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name")
    .pluck()
    .all()
  // Keeps the order of the names, so the expected lists are alphabetical.
  return tables.filter(table =>
    db
      .prepare<[], Record<string, unknown>>(`SELECT * FROM ${table}`)
      .all()
      .some(row => Object.values(row).some(value => String(value).includes(word))),
  )
}

test("the text of a note that was deleted for good goes once every device knows of it", () => {
  a.note("note", "A secret title", { properties: '{"of":"secret"}' })
    .block("one", "note", "a secret")
    .block("two", "note", "old secret")
    .note("kept", "Kept")
    .block("there", "kept", "no riddle")
    .note("merged", "Merged riddle")
    .note("between", "Between")
    .sync()
  server.store.db.exec("UPDATE history_points SET started_at = '2001'")
  a.type("one", "a new secret").remove("blocks", "two").sync()
  const merge = (from: string, to: string) =>
    a.insert("object_redirects", from, { target_id: to }).remove("objects", from).sync()
  merge("merged", "between")
  merge("between", "kept")
  a.update("objects", "note", { deleted_at: "2026" }).sync()
  a.remove("objects", "note").sync()

  // A note goes if it was deleted before the given date less `longestAwayDays`. Here that limit is
  // yesterday, so nothing goes yet; with one day more than the term it is tomorrow.
  eraseAfter(longestAwayDays - 1)
  expect(tablesWith("secret")).toEqual(["blocks", "history_rows", "objects"])
  eraseAfter(longestAwayDays + 1)
  expect(tablesWith("secret")).toEqual([])
  // Notes merged into `kept` keep their text as long as `kept` is there.
  expect(tablesWith("riddle")).toEqual(["blocks", "history_rows", "objects", "ops"])
  // The stored place is already past the two merged notes, so they go along with `kept`, found
  // through the redirects that lead to it.
  a.remove("objects", "kept").sync()
  eraseAfter(longestAwayDays + 1)
  expect(tablesWith("riddle")).toEqual([])

  // A device returns that was offline for very long and has an edit of the erased note.
  const late = new SimulatedDevice(server, "late")
  // Set by hand at an old version, so this device knows nothing of the deletion when it syncs.
  late.rows.get("objects")!.set("note", { id: "note", version: 1 })
  late.rows.get("blocks")!.set("one", { id: "one", object_id: "note", version: 1 })
  late.type("one", "words from far away").sync()
  expect(tablesWith("far away")).not.toEqual([])
})

test.each(["new", "old"])("a %s database file gets smaller with what is erased", kind => {
  const { store, folder } = server
  const size = () => {
    // Moves the write-ahead log into the main file, whose size would otherwise lag behind.
    store.db.pragma("wal_checkpoint(TRUNCATE)")
    return statSync(join(folder, "notes.sqlite")).size
  }
  // SQLite applies this change to an existing file only with a `VACUUM`.
  if (kind === "old") store.db.exec("PRAGMA auto_vacuum = NONE; VACUUM")
  a.note("note", "Note")
  // 1000 lines of 4000 characters, about 4 MB. `eraseSome` takes 200 lines at a time, so they need
  // at least five transactions.
  for (let line = 0; line < 1000; line++) a.block(`${line}`, "note", "long ".repeat(800))
  a.sync()
  const full = size()
  a.remove("objects", "note").sync()
  eraseAfter(longestAwayDays + 1)
  shrinkOldDatabase(store)
  for (let call = 0; call < 100; call++) shrinkDatabase(store)
  expect(size()).toBeLessThan(full / 2)
})
