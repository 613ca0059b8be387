import { type SyncedTable, syncedTableEntries } from "#exchange/syncedTables.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { keyBetween } from "#model/blocks/orderKeys.ts"
import { leaveRoom, needRoom, type Steps } from "../fairness/groupCommit.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { type AccountSpaces, freeId, isOwnRow, mayWriteRow } from "../store/ownRows.ts"
import { storedColumns } from "../store/rowStore.ts"

/** Who changed a row: the user, or the server to keep the data consistent. */
type Author = "user" | "server"

export interface RowChange {
  readonly table: SyncedTable
  /** The stored row before the upload. Undefined if there was none. */
  readonly before: Row | undefined
  readonly after: Row
  readonly author: Author
}

/**
 * The stored rows with the changes of an upload, which nobody else sees. Only the final state of each row
 * is written, and nothing if the draft is dropped. Rows of other accounts can't be read.
 */
export interface RowDraft {
  /** The present state of the row, also if it is deleted. */
  read(table: SyncedTable, id: string): Row | undefined
  /** The row as it was before the upload. */
  readStored(table: SyncedTable, id: string): Row | undefined
  /** Whether another account has a row with this id. */
  isTaken(table: SyncedTable, id: string): boolean
  /** Whether the account has the row or can make it. Whoever takes ids from elsewhere has to ask this first. */
  mayWrite(table: SyncedTable, id: string): boolean
  /** The id under which the account has the row or can make it: another one if somebody else has taken this one. */
  ownId(table: SyncedTable, id: string): string
  /** Throws if the account may not write the row. */
  write(table: SyncedTable, row: Row, author?: Author): void
  isChanged(table: SyncedTable, id: string): boolean
  changes(table: SyncedTable): RowChange[]
  changedTables(): SyncedTable[]
  /** Gives back the memory for the rows, if that is needed before the whole write has ended. */
  close(): void
  /** The live blocks of an object or under a parent, which are read one by one. */
  eachBlock(column: BlockIndex, value: string): Iterable<Row>
}

/** Reads blocks step by step, since other requests would have to wait for all those of a long note. */
export function* readBlocks(
  rows: Pick<RowDraft, "eachBlock">,
  column: BlockIndex,
  value: string,
): Steps<Row[]> {
  const blocks: Row[] = []
  for (const block of rows.eachBlock(column, value)) {
    yield
    blocks.push(block)
  }
  return blocks
}

/**
 * What a row takes beside its texts, in bytes. The longest notes have some ten thousand lines, and there is room for
 * those of 25 such notes. A device that is refused sends the changes in halves.
 */
const rowBytes = 600

/** The memory for rows is taken in pieces of so many bytes. */
const pieceBytes = 1024 * 1024

const emptyRows = new Map(
  syncedTableEntries.map(([table]) => [
    table,
    Object.fromEntries(storedColumns(table).map(column => [column, null])),
  ]),
)

/** A new row with all columns of its table. */
export const emptyRow = (table: SyncedTable, id: string): Row => ({ ...emptyRows.get(table), id })

type BlockIndex = "object_id" | "parent_id"

interface Entry {
  readonly isTaken: boolean
  readonly stored: Row | undefined
  now: Row | undefined
  author: Author
}

/** The number of rows that are found at a time. Other requests are answered in between. */
const pieceRows = 1000

const blockIds = perStore(({ db }: Pick<Store, "db">) => {
  const findBy = (column: BlockIndex) =>
    db.prepare<[string, string | null, number], { readonly place: number; readonly id: string }>(
      `SELECT rowid AS place, id FROM blocks WHERE ${column} = ? AND deleted_at IS ? AND rowid > ?
       ORDER BY rowid LIMIT ${pieceRows}`,
    )
  return { object_id: findBy("object_id"), parent_id: findBy("parent_id") }
})

/** The ids of the stored blocks of an object or under a parent, in pieces. Without a time the live ones. */
export function* storedBlocks(
  store: Pick<Store, "db">,
  column: BlockIndex,
  value: string,
  deletedAt: string | null = null,
): Generator<readonly string[]> {
  const find = blockIds(store)[column]
  for (let place = 0; ; ) {
    const piece = find.all(value, deletedAt, place)
    if (piece.length > 0) yield piece.map(({ id }) => id)
    if (piece.length < pieceRows) return
    place = piece.at(-1)!.place
  }
}

export const createRowDraft = (
  store: Pick<Store, "db" | "readRow">,
  spaces: AccountSpaces,
): RowDraft => {
  const tables = new Map<SyncedTable, Map<string, Entry>>()
  /** The blocks that the draft has put into an object or under a parent. Some may have moved on. */
  const placed = {
    object_id: new Map<string, Set<string>>(),
    parent_id: new Map<string, Set<string>>(),
  }
  /** The first piece is free, so that ordinary uploads never have to wait for large ones. */
  const taken = { bytes: 0, room: pieceBytes }

  const count = (row: Row): void => {
    taken.bytes += rowBytes
    for (const value of Object.values(row)) {
      if (typeof value === "string") taken.bytes += value.length
    }
    for (; taken.bytes > taken.room; taken.room += pieceBytes) needRoom(pieceBytes)
  }

  const entryOf = (table: SyncedTable, id: string): Entry => {
    let entries = tables.get(table)
    if (!entries) tables.set(table, (entries = new Map()))
    let entry = entries.get(id)
    if (!entry) {
      const row = store.readRow(table, id)
      if (row) count(row)
      const isTaken = row !== undefined && !isOwnRow(spaces, table, row)
      const stored = isTaken ? undefined : row
      entries.set(id, (entry = { isTaken, stored, now: stored, author: "server" }))
    }
    return entry
  }

  const addPlaced = (column: BlockIndex, row: Row) => {
    const value = row[column]
    if (typeof value !== "string") return
    const ids = placed[column].get(value)
    if (ids) ids.add(row.id)
    else placed[column].set(value, new Set([row.id]))
  }

  const read: RowDraft["read"] = (table, id) => entryOf(table, id).now

  const isIn = (row: Row | undefined, column: BlockIndex, value: string): row is Row =>
    row !== undefined && row.deleted_at === null && row[column] === value

  function* eachBlock(column: BlockIndex, value: string): Generator<Row> {
    for (const ids of storedBlocks(store, column, value)) {
      for (const id of ids) {
        const row = read("blocks", id)
        if (isIn(row, column, value)) yield row
      }
    }
    for (const id of placed[column].get(value) ?? []) {
      const { stored, now } = entryOf("blocks", id)
      if (!isIn(stored, column, value) && isIn(now, column, value)) yield now
    }
  }

  const mayWrite: RowDraft["mayWrite"] = (table, id) =>
    mayWriteRow(
      (each, eachId) => {
        const { isTaken, now } = entryOf(each, eachId)
        return isTaken ? "others" : now ? "own" : "nobody's"
      },
      table,
      id,
    )

  const [spaceId = ""] = spaces.spaces
  return {
    read,
    mayWrite,
    ownId: (table, id) => freeId(spaceId, id, each => mayWrite(table, each)),
    readStored: (table, id) => entryOf(table, id).stored,
    isTaken: (table, id) => entryOf(table, id).isTaken,
    write: (table, row, author = "user") => {
      const entry = entryOf(table, row.id)
      if (!entry.now && !mayWrite(table, row.id)) {
        throw new Error(`The id of ${table} ${row.id} belongs to somebody else`)
      }
      entry.now = row
      if (author === "user") entry.author = "user"
      if (table === "blocks") {
        addPlaced("object_id", row)
        addPlaced("parent_id", row)
      }
    },
    isChanged: (table, id) => {
      const entry = tables.get(table)?.get(id)
      return entry !== undefined && entry.now !== entry.stored
    },
    changes: table => {
      const changes: RowChange[] = []
      for (const { stored, now, author } of tables.get(table)?.values() ?? []) {
        if (now && now !== stored) changes.push({ table, before: stored, after: now, author })
      }
      return changes
    },
    changedTables: () => [...tables.keys()],
    close: () => leaveRoom(taken.room - pieceBytes),
    eachBlock,
  }
}

export const samePart = (a: SqlValue | undefined, b: SqlValue | undefined): boolean =>
  normalizePart(a) === normalizePart(b)

export const byKey = (a: Row, b: Row): number =>
  String(a.sort_key) < String(b.sort_key) ? -1 : a.sort_key === b.sort_key ? 0 : 1

function* eachOnTop(rows: RowDraft, objectId: string, part: SqlValue | undefined): Generator<Row> {
  for (const row of rows.eachBlock("object_id", objectId)) {
    if (row.parent_id === null && samePart(row.part, part)) yield row
  }
}

/** The top-level blocks of one part of an object, in order. */
export const topLevelOf = (...place: Parameters<typeof eachOnTop>): readonly Row[] =>
  [...eachOnTop(...place)].sort(byKey)

export const childrenOf = (rows: RowDraft, parentId: string): readonly Row[] =>
  [...rows.eachBlock("parent_id", parentId)].sort(byKey)

/** An order key between two others. Null stands for the beginning or the end. */
export const keyWithin = (lower: string | null, upper: string | null): string =>
  // Without room between them, two blocks share a key, until a device moves one of them.
  keyBetween(lower, upper) ?? lower ?? "a0"

/** The last keys that were given out, so that a thousand blocks don't each have to search for the end. */
const endKeys = new WeakMap<RowDraft, Map<string, string>>()

/** An order key behind all top-level blocks of a part, and behind the keys given out before. */
export const keyAtEnd = (rows: RowDraft, objectId: string, part: SqlValue | undefined): string => {
  let keys = endKeys.get(rows)
  if (!keys) endKeys.set(rows, (keys = new Map()))
  const place = `${normalizePart(part)} ${objectId}`
  let last = keys.get(place) ?? null
  if (last === null) {
    for (const { sort_key } of eachOnTop(rows, objectId, part)) {
      if (last === null || String(sort_key) > last) last = String(sort_key)
    }
  }
  const key = keyWithin(last, null)
  keys.set(place, key)
  return key
}
