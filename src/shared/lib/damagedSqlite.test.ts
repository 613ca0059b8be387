/*
 * Builds SQLite databases in memory, overwrites bytes of the serialized file and checks which rows
 * `readDamagedRows` still finds. A row follows from its id alone through `lineOf`, so whatever is
 * read can be compared in full. Ids 501 to 1000 are the ones that must survive.
 */
import Database from "better-sqlite3"
import { expect, test } from "vitest"
import { readDamagedRows } from "./damagedSqlite.ts"

const pageSizes = [4096, 32768]

/**
 * SQLite stores null for an INTEGER PRIMARY KEY, whose value is the number of the row. Id 556
 * repeats four bytes 8932 times, 35728 in all, so its row outgrows even a page of 32768.
 */
const lineOf = (id: number) => [id, null, "长 ".repeat((id * 97) % 9000), id % 2 ? id * -1e9 : 0.5]
const lines = Array.from({ length: 1000 }, (_, index) => lineOf(index + 1))

/** Of 1000 rows, the first 500 are deleted before the file is read. */
const makeFile = (pageSize: number): Buffer => {
  const database = new Database(":memory:")
  database.pragma(`page_size = ${pageSize}`)
  database.exec("CREATE TABLE lines (id INTEGER PRIMARY KEY, text, number)")
  const insert = database.prepare("INSERT INTO lines VALUES (?, ?, ?)")
  for (const [id, , text, number] of lines) insert.run(id, text, number)
  database.exec("DELETE FROM lines WHERE id <= 500")
  const file = database.serialize()
  database.close()
  return file
}

const readLines = async (file: Buffer) => {
  const { rows } = await readDamagedRows(
    new Blob([new Uint8Array(file)]),
    pageSizes,
    row => row.length === 4,
  )
  return rows.toSorted(([a], [b]) => a - b)
}

test.each(pageSizes)(
  "rows are read without SQLite's list of tables, pages of %d bytes",
  async size => {
    const file = makeFile(size)
    // The first 100 bytes keep the page size and the way to the unused pages, so deleted rows stay
    // out.
    file.fill(90, 100, size)
    expect(await readLines(file)).toEqual(lines.slice(500))
  },
)

test.each(pageSizes)("rows are read when the first page is lost, pages of %d bytes", async size => {
  const file = makeFile(size)
  file.fill(90, 0, size)
  // Deleted rows may come back, since the list of unused pages is lost.
  const found = new Map((await readLines(file)).map(row => [row[0], row]))
  for (const line of lines.slice(500)) expect(found.get(Number(line[0]))).toEqual(line)
})

test.each(pageSizes)("no other page size is tried on the rows, pages of %d bytes", async size => {
  const file = new Blob([new Uint8Array(makeFile(size).fill(90, 0, size))])
  const offered = async (sizes: readonly number[]) => {
    const ids: number[] = []
    // The search for the page size counts with a function of its own, so this one sees only the
    // final reading.
    await readDamagedRows(file, sizes, ([id]) => {
      ids.push(id)
      return false
    })
    return ids
  }
  expect(await offered(pageSizes)).toEqual(await offered([size]))
})

test("every other row outlives a damaged part of the file", async () => {
  const file = makeFile(4096)
  file.fill(90, file.length / 2, file.length / 2 + 100 * 4096)
  const found = await readLines(file)
  // Of the 500 rows left, at most 149 may be lost with the 100 damaged pages.
  expect(found.length).toBeGreaterThan(350)
  for (const row of found) expect(row).toEqual(lineOf(row[0]))
})
