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

/** `row` is the content of a row without its number. */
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

/** A long row begins in its page and goes on in a chain of others. */
const readContent = (file: DataView, pageSize: number, at: number, length: number): DataView => {
  const most = pageSize - 35
  if (length <= most) return new DataView(file.buffer, at, length)
  if (length > file.byteLength) throw new RangeError("no row is longer than its file")
  const least = Math.floor(((pageSize - 12) * 32) / 255) - 23
  const fitting = least + ((length - least) % (pageSize - 4))
  let filled = fitting <= most ? fitting : least
  const content = new Uint8Array(length)
  content.set(new Uint8Array(file.buffer, at, filled))
  for (let nextAt = at + filled; filled < length; ) {
    nextAt = (file.getUint32(nextAt) - 1) * pageSize
    const part = Math.min(pageSize - 4, length - filled)
    content.set(new Uint8Array(file.buffer, nextAt + 4, part), filled)
    filled += part
  }
  return new DataView(content.buffer)
}

/** Pages that are out of use still contain old rows. The file's head leads to a list of them. */
const unusedPages = (file: DataView, pageSize: number): ReadonlySet<number> => {
  const unused = new Set<number>()
  try {
    for (let list = file.getUint32(32); list && !unused.has(list); ) {
      unused.add(list)
      const at = (list - 1) * pageSize
      const count = Math.min(file.getUint32(at + 4), pageSize / 4 - 2)
      for (let index = 0; index < count; index++) unused.add(file.getUint32(at + 8 + 4 * index))
      list = file.getUint32(at)
    }
  } catch {
    // The rest of the list is damaged.
  }
  return unused
}

const rowsWithSize = (file: DataView, pageSize: number, isHeadWhole: boolean): FoundRow[] => {
  const rows: FoundRow[] = []
  const unused = isHeadWhole ? unusedPages(file, pageSize) : new Set()
  for (let start = 0; start + pageSize <= file.byteLength; start += pageSize) {
    const head = start || headLength
    if (file.getUint8(head) !== rowPage || unused.has(start / pageSize + 1)) continue
    const count = Math.min(file.getUint16(head + 3), pageSize / 4)
    for (let index = 0; index < count; index++) {
      try {
        const place = file.getUint16(head + 8 + 2 * index)
        const [length, idAt] = readNumber(file, start + place)
        const [id, at] = readNumber(file, idAt)
        rows.push([id, ...readValues(readContent(file, pageSize, at, length))])
      } catch {
        // This row is damaged.
      }
    }
  }
  return rows
}

/**
 * All rows of all tables that can still be read. The caller has to see from the values which table each
 * belongs to. `pageSizes` are tried when the file doesn't tell its own any more.
 */
export const readDamagedRows = (
  content: ArrayBuffer,
  pageSizes: readonly number[],
): readonly FoundRow[] => {
  const file = new DataView(content)
  const isHeadWhole = text.decode(content.slice(0, magic.length)) === magic
  // The largest size, 65536, is stored as 1.
  const ownSize = isHeadWhole && file.getUint16(16)
  const sizes = ownSize ? [ownSize === 1 ? 65536 : ownSize] : pageSizes
  const found = sizes.map(size => rowsWithSize(file, size, isHeadWhole))
  return found.reduce((most, rows) => (rows.length > most.length ? rows : most), [])
}
