import type { SyncedTable } from "#exchange/syncedTables.ts"
import { type Row, type SqlValue, tableRules } from "./buckets.ts"
import type { Store } from "./openStore.ts"

/**
 * The border between accounts. Ids are no secret: they stand in copied links, and some can be
 * computed. So a row is found for its own account only, whoever names it, and `tableRules` says which
 * columns name one.
 */
export interface Reach {
  readonly userId: string
  readonly spaces: ReadonlySet<string>
}

/** The spaces that a user may read and write. */
export const spacesOfUser = (store: Store, userId: string): string[] =>
  store.db
    .prepare<[string], string>("SELECT id FROM spaces WHERE created_by = ? ORDER BY created_at, id")
    .pluck()
    .all(userId)

export const reachOf = (store: Store, userId: string): Reach => ({
  userId,
  spaces: new Set(spacesOfUser(store, userId)),
})

export const isOwnRow = ({ userId, spaces }: Reach, table: SyncedTable, row: Row): boolean => {
  const { owner } = tableRules[table]
  if (!owner) return true
  const [kind, column] = owner
  return kind === "user" ? row[column] === userId : spaces.has(String(row[column]))
}

/** A row that the account's devices see, too; null for all others. */
export const findOwnRow = (
  store: Store,
  userId: string,
  table: SyncedTable,
  id: string,
): Row | null => {
  const row = store.readRow(table, id)
  const isSeen = row && (row[tableRules[table].hiddenBy] ?? null) === null
  return isSeen && isOwnRow(reachOf(store, userId), table, row) ? row : null
}

interface RowName {
  readonly table: SyncedTable
  readonly id: string
}

/** History and conflicts know the rows of these by their ids alone, so an id belongs to one account. */
const withCommonIds: readonly SyncedTable[] = ["objects", "blocks"]

/**
 * The rows that must be the writer's for a change to be allowed: those that its values name, and the
 * changed row itself. Where the id of a row is the id of another, whoever has that one has both.
 */
export const touchedRows = (
  table: SyncedTable,
  id: string,
  values: Readonly<Record<string, SqlValue>>,
): RowName[] => {
  const { id: twin, ...names } = tableRules[table].names as Readonly<
    Record<string, SyncedTable | null>
  >
  const own = withCommonIds.includes(table) ? withCommonIds : [twin ?? table]
  const touched: RowName[] = own.map(each => ({ table: each, id }))
  for (const [column, named] of Object.entries(names)) {
    const value = values[column]
    if (named && typeof value === "string") touched.push({ table: named, id: value })
  }
  return touched
}
