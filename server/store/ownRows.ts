import { ownIdIn } from "#exchange/deterministicIds.ts"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import { type Row, type SqlValue, tableRules } from "./buckets.ts"
import type { Store } from "./openStore.ts"

/**
 * Whoever has a row may always write it, and nobody else can. Ids are no secret: copied links contain them, and
 * some can be computed. So every path that writes asks `mayWriteRow`, and every row that a request names must
 * belong to the account. `tableRules` says which columns name rows.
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

/** Whose a row is, also if it is deleted. */
type Whose = "own" | "others" | "nobody's"

/**
 * Whoever has a row may write it whatever others have under its id. A new row needs an id that others have neither
 * in its own table nor as a note or line: otherwise one account's row could be taken for the other's.
 */
export const mayWriteRow = (
  whose: (table: SyncedTable, id: string) => Whose,
  table: SyncedTable,
  id: string,
): boolean => {
  // A redirect has the id of its note, and belongs to whoever has the note.
  const owner = whose(tableRules[table].names.id ?? table, id)
  if (owner !== "nobody's") return owner === "own"
  return whose("objects", id) !== "others" && whose("blocks", id) !== "others"
}

/** Whether new notes and lines of a space can have this id, or have it already. */
export const mayWriteInSpace = (
  { readRow }: Pick<Store, "readRow">,
  spaceId: string,
  table: "objects" | "blocks",
  id: string,
): boolean => {
  const whose = (each: SyncedTable): Whose => {
    const row = readRow(each, id)
    return row === undefined ? "nobody's" : row.space_id === spaceId ? "own" : "others"
  }
  return mayWriteRow(whose, table, id)
}

/** How often somebody can have taken the next id, too. They learn each only after a further loss of data. */
const mostTaken = 3

/** The id under which a space has a row or can make it: another one if somebody else has taken this one. */
export const freeId = (
  spaceId: string,
  first: string,
  mayWrite: (id: string) => boolean,
): string => {
  let id = first
  for (let taken = 0; taken < mostTaken && !mayWrite(id); taken++) id = ownIdIn(spaceId, id)
  return id
}

/** The same for a row that doesn't come from a device. */
export const freeIdIn = (...[store, spaceId, table, id]: Parameters<typeof mayWriteInSpace>) =>
  freeId(spaceId, id, each => mayWriteInSpace(store, spaceId, table, each))

interface RowName {
  readonly column: string
  readonly table: SyncedTable
  readonly id: string
}

/** The rows that the values of a row name, such as its note. They must belong to its writer, too. */
export const namedRows = (
  table: SyncedTable,
  values: Readonly<Record<string, SqlValue>>,
): RowName[] => {
  const { id: _, ...names } = tableRules[table].names as Readonly<
    Record<string, SyncedTable | null>
  >
  return Object.entries(names).flatMap(([column, named]) => {
    const value = values[column]
    return named && typeof value === "string" ? [{ column, table: named, id: value }] : []
  })
}
