/**
 * Reads the rows of a damaged SQLite file. SQLite itself refuses such a file as a whole, or finds no
 * table once the list of tables is broken. The rows lie in pages that can be read one by one.
 */

/** The number of the row, and then its values. Bytes are read as null. */
export type FoundRow = readonly [id: number, ...values: (string | number | null)[]]

const magic = "SQLite format 3\0"

const headLength = 100
/** The first byte of a page with rows of a table. */
const rowPage = 13

const text = new TextDecoder()

/** A number of SQLite: each byte has seven bits of it, and says whether another one follows. */
const readNumber = (view: DataView, start: number): [value: number, end: number] => {
  let value = 0
  for (let at = start; at < start + 8; at++) {
    const byte = view.getUint8(at)
    value = value * 128 + (byte & 127)
    if (byte < 128) return [value, at + 1]
  }
  return [value * 256 + view.getUint8(start + 8), start + 9]
}

/** The lengths of the kinds of values before texts and bytes. */
const lengths = [0, 1, 2, 3, 4, 6, 8, 8, 0, 0]
const lengthOf = (kind: number) => lengths[kind] ?? Math.floor((kind - 12) / 2)

const readValue = (view: DataView, at: number, kind: number): string | number | null => {
  const length = lengthOf(kind)
  if (kind >= 12) {
    if (kind % 2 === 0) return null
    return text.decode(new Uint8Array(view.buffer, view.byteOffset + at, length))
  }
  if (kind === 0) return null
  if (kind === 7) return view.getFloat64(at)
  if (kind >= 8) return kind - 8
  let value = view.getInt8(at)
  for (let next = at + 1; next < at + length; next++) value = value * 256 + view.getUint8(next)
  return value
}

/** `row` is the content of a row without its number. The kinds of its values stand before these. */
const readValues = (row: DataView): (string | number | null)[] => {
  const values = []
  let [at, kindAt] = readNumber(row, 0)
  for (const end = at; kindAt < end; ) {
    const [kind, next] = readNumber(row, kindAt)
    values.push(readValue(row, at, kind))
    at += lengthOf(kind)
    kindAt = next
  }
  return values
}

/** Reads a page by its number, of which the first is 1. The pages after it may be read `ahead`. */
type ReadPage = (number: number, ahead?: number) => Promise<DataView>

/** A file can be larger than the memory that a page gets. */
const openPages = (file: Blob, pageSize: number): ReadPage => {
  let part = new ArrayBuffer(0)
  let first = 1
  return async (number, ahead = 1) => {
    const at = (number - first) * pageSize
    if (at >= 0 && at < part.byteLength) return new DataView(part, at, pageSize)
    const start = (number - 1) * pageSize
    const read = await file.slice(start, start + ahead * pageSize).arrayBuffer()
    if (ahead > 1) {
      part = read
      first = number
    }
    return new DataView(read, 0, pageSize)
  }
}

/** A long row begins in its page and goes on in a chain of others. */
const readLongRow = async (
  readPage: ReadPage,
  page: DataView,
  at: number,
  length: number,
): Promise<DataView> => {
  const pageSize = page.byteLength
  const least = Math.floor(((pageSize - 12) * 32) / 255) - 23
  const fitting = least + ((length - least) % (pageSize - 4))
  let filled = fitting <= pageSize - 35 ? fitting : least
  const content = new Uint8Array(length)
  content.set(new Uint8Array(page.buffer, page.byteOffset + at, filled))
  let next = page.getUint32(at + filled)
  while (filled < length) {
    const { buffer, byteOffset } = await readPage(next)
    next = new DataView(buffer, byteOffset).getUint32(0)
    const part = Math.min(pageSize - 4, length - filled)
    content.set(new Uint8Array(buffer, byteOffset + 4, part), filled)
    filled += part
  }
  return new DataView(content.buffer)
}

/**
 * Pages that are out of use still contain old rows. The file's head leads to a list of them. Null if that
 * is damaged.
 */
const readUnusedPages = async (readPage: ReadPage): Promise<ReadonlySet<number> | null> => {
  const unused = new Set<number>()
  try {
    for (let list = (await readPage(1)).getUint32(32); list && !unused.has(list); ) {
      unused.add(list)
      const page = await readPage(list)
      const count = page.getUint32(4)
      for (let index = 0; index < count; index++) unused.add(page.getUint32(8 + 4 * index))
      list = page.getUint32(0)
    }
    return unused
  } catch {
    return null
  }
}

/** What could be read from a damaged file. */
export interface FoundRows {
  readonly rows: readonly FoundRow[]
  /** False if deleted rows and earlier states of rows may be among them. */
  readonly areCurrent: boolean
}

/** `page` is the number of the page in which the row begins. */
type IsWanted = (row: FoundRow, page: number) => boolean

/** How much of a file is read at once. */
const partLength = 2 ** 25

const readRows = async (
  file: Blob,
  pageSize: number,
  isHeadWhole: boolean,
  isWanted: IsWanted,
  pages?: ReadonlySet<number>,
): Promise<FoundRows> => {
  const rows: FoundRow[] = []
  const readPage = openPages(file, pageSize)
  const unused = isHeadWhole ? await readUnusedPages(readPage) : null
  for (let number = 1; number * pageSize <= file.size; number++) {
    if (pages && !pages.has(number)) continue
    const page = await readPage(number, pages ? 1 : partLength / pageSize)
    const head = number === 1 ? headLength : 0
    if (page.getUint8(head) !== rowPage || unused?.has(number)) continue
    const count = Math.min(page.getUint16(head + 3), pageSize / 4)
    for (let index = 0; index < count; index++) {
      try {
        const [length, idAt] = readNumber(page, page.getUint16(head + 8 + 2 * index))
        const [id, at] = readNumber(page, idAt)
        if (length > file.size) continue
        const isLong = length > pageSize - 35
        const content = isLong
          ? await readLongRow(readPage, page, at, length)
          : new DataView(page.buffer, page.byteOffset + at, length)
        const row: FoundRow = [id, ...readValues(content)]
        if (isWanted(row, number)) rows.push(row)
      } catch {
        // This row is damaged.
      }
    }
  }
  return { rows, areCurrent: unused !== null }
}

const readHead = async (file: Blob) => {
  const head = new DataView(await file.slice(0, headLength).arrayBuffer())
  const isWhole = text.decode(new Uint8Array(head.buffer, 0, magic.length)) === magic
  return { isWhole, pageSize: isWhole ? head.getUint16(16) : 0 }
}

/** If the file doesn't tell its page size any more, it is the one among these with which most rows are found. */
export const findPageSize = async (file: Blob, pageSizes: readonly number[]): Promise<number> => {
  const { pageSize } = await readHead(file)
  // The largest size, 65536, is stored as 1.
  if (pageSize) return pageSize === 1 ? 65536 : pageSize
  let [best = 0] = pageSizes
  let most = 0
  if (pageSizes.length === 1) return best
  for (const size of pageSizes) {
    let count = 0
    const countRow = () => {
      count++
      return false
    }
    await readRows(file, size, false, countRow)
    if (count > most) [best, most] = [size, count]
  }
  return best
}

/**
 * All wanted rows of all tables that can still be read. The caller has to see from the values which table
 * each belongs to. For `pageSizes` see `findPageSize`. With `pages`, only these are read.
 */
export const readDamagedRows = async (
  file: Blob,
  pageSizes: readonly number[],
  isWanted: IsWanted = () => true,
  pages?: ReadonlySet<number>,
): Promise<FoundRows> => {
  const { isWhole } = await readHead(file)
  return readRows(file, await findPageSize(file, pageSizes), isWhole, isWanted, pages)
}
