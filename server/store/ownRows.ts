import type { SyncedTable } from "#exchange/syncedTables.ts"
import { type Row, type SqlValue, tableRules } from "./buckets.ts"
import type { Store } from "./openStore.ts"

/**
 * The border between accounts. Ids are no secret: copied links contain them, and some can be computed. So
 * every row that a request names must belong to the account. `tableRules` says which columns name rows.
 */
export interface AccountSpaces {
  readonly userId: string
  readonly spaces: ReadonlySet<string>
}

/** The spaces that a user can read and write. */
export const spacesOfUser = (store: Store, userId: string): string[] =>
  store.db
    .prepare<[string], string>("SELECT id FROM spaces WHERE created_by = ? ORDER BY created_at, id")
    .pluck()
    .all(userId)

export const accountSpaces = (store: Store, userId: string): AccountSpaces => ({
  userId,
  spaces: new Set(spacesOfUser(store, userId)),
})

export const isOwnRow = (
  { userId, spaces }: AccountSpaces,
  table: SyncedTable,
  row: Row,
): boolean => {
  const { owner } = tableRules[table]
  if (!owner) return true
  const [kind, column] = owner
  return kind === "user" ? row[column] === userId : spaces.has(String(row[column]))
}

/** The row, if it belongs to the user and devices can see it. Otherwise null. */
export const findOwnRow = (
  store: Store,
  userId: string,
  table: SyncedTable,
  id: string,
): Row | null => {
  const row = store.readRow(table, id)
  const isSeen = row && (row[tableRules[table].hiddenBy] ?? null) === null
  return isSeen && isOwnRow(accountSpaces(store, userId), table, row) ? row : null
}

interface RowName {
  readonly table: SyncedTable
  readonly id: string
}

/**
 * History and conflicts store ids of these tables without the table's name. So one id can't be an object
 * of one account and a block of another.
 */
const withCommonIds: readonly SyncedTable[] = ["objects", "blocks"]

/**
 * All rows that must belong to the writer of a change: the changed row and the rows that its values
 * name. A row that has the id of another row, as a redirect has the id of its note, belongs to the
 * owner of that row.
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
