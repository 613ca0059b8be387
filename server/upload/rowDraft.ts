import { type SyncedTable, syncedTableEntries } from "#exchange/syncedTables.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { keyBetween } from "#model/blocks/orderKeys.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { type AccountSpaces, isOwnRow } from "../store/ownRows.ts"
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
  write(table: SyncedTable, row: Row, author?: Author): void
  changes(table: SyncedTable): RowChange[]
  changedTables(): SyncedTable[]
  /**
   * The ids of all blocks that are there, were there or may be. With them, long work can read the blocks
   * step by step before `blocksBy`.
   */
  blockIdsBy(column: BlockIndex, value: string): ReadonlySet<string>
  /** The live blocks of an object or under a parent. */
  blocksBy(column: BlockIndex, value: string): Row[]
}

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

const blockIds = perStore(({ db }: Pick<Store, "db">) => ({
  object_id: db
    .prepare<[string], string>("SELECT id FROM blocks WHERE object_id = ? AND deleted_at IS NULL")
    .pluck(),
  parent_id: db
    .prepare<[string], string>("SELECT id FROM blocks WHERE parent_id = ? AND deleted_at IS NULL")
    .pluck(),
}))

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

  const entryOf = (table: SyncedTable, id: string): Entry => {
    let entries = tables.get(table)
    if (!entries) tables.set(table, (entries = new Map()))
    let entry = entries.get(id)
    if (!entry) {
      const found = store.readRow(table, id)
      const isTaken = found !== undefined && !isOwnRow(spaces, table, found)
      const stored = isTaken ? undefined : found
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

  const blockIdsBy: RowDraft["blockIdsBy"] = (column, value) => {
    const ids = new Set(blockIds(store)[column].all(value))
    for (const id of placed[column].get(value) ?? []) ids.add(id)
    return ids
  }

  const read: RowDraft["read"] = (table, id) => entryOf(table, id).now

  return {
    read,
    readStored: (table, id) => entryOf(table, id).stored,
    isTaken: (table, id) => entryOf(table, id).isTaken,
    write: (table, row, author = "user") => {
      const entry = entryOf(table, row.id)
      entry.now = row
      if (author === "user") entry.author = "user"
      if (table === "blocks") {
        addPlaced("object_id", row)
        addPlaced("parent_id", row)
      }
    },
    changes: table => {
      const changes: RowChange[] = []
      for (const { stored, now, author } of tables.get(table)?.values() ?? []) {
        if (now && now !== stored) changes.push({ table, before: stored, after: now, author })
      }
      return changes
    },
    changedTables: () => [...tables.keys()],
    blockIdsBy,
    blocksBy: (column, value) =>
      [...blockIdsBy(column, value)].flatMap(id => {
        const row = read("blocks", id)
        return row && row.deleted_at === null && row[column] === value ? [row] : []
      }),
  }
}

export const samePart = (a: SqlValue | undefined, b: SqlValue | undefined): boolean =>
  normalizePart(a) === normalizePart(b)

const byKey = (a: Row, b: Row): number => {
  const [left, right] = [String(a.sort_key), String(b.sort_key)]
  return left < right ? -1 : left > right ? 1 : 0
}

/** The top-level blocks of one part of an object, in order. */
export const topLevelOf = (
  rows: RowDraft,
  objectId: string,
  part: SqlValue | undefined,
): readonly Row[] =>
  rows
    .blocksBy("object_id", objectId)
    .filter(row => row.parent_id === null && samePart(row.part, part))
    .sort(byKey)

export const childrenOf = (rows: RowDraft, parentId: string): readonly Row[] =>
  rows.blocksBy("parent_id", parentId).sort(byKey)

/** An order key right behind another one. */
export const keyAfter = (lower: string | null, siblings: readonly Row[]): string => {
  const upper = siblings.find(row => lower === null || String(row.sort_key) > lower)
  // Without room between them, two blocks share a key, until a device moves one of them.
  return keyBetween(lower, upper ? String(upper.sort_key) : null) ?? lower ?? "a0"
}

/** The last keys that were given out, so that a thousand blocks don't each have to search for the end. */
const endKeys = new WeakMap<RowDraft, Map<string, string>>()

/** An order key behind all top-level blocks of a part, and behind the keys given out before. */
export const keyAtEnd = (rows: RowDraft, objectId: string, part: SqlValue | undefined): string => {
  let keys = endKeys.get(rows)
  if (!keys) endKeys.set(rows, (keys = new Map()))
  const place = `${normalizePart(part)} ${objectId}`
  const last = keys.get(place) ?? topLevelOf(rows, objectId, part).at(-1)?.sort_key
  const key = keyAfter(last === undefined ? null : String(last), [])
  keys.set(place, key)
  return key
}
