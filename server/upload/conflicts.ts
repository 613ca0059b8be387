import { createHash, randomUUID } from "node:crypto"
import { isRecord } from "#shared/lib/isRecord.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import type { RowOp } from "./checkRowOp.ts"

/**
 * A version of a text that gave way because another device changed the same text. The note's history
 * offers to use it or to drop it.
 */
export interface Conflict {
  readonly id: string
  readonly objectId: string
  /** The id of the object or of one of its blocks. */
  readonly rowId: string
  /** The device that wrote the version. */
  readonly clientId: string
  readonly at: string
  /**
   * The columns in which the version differs, as stored. Only `properties` is a record, with the
   * properties that differ.
   */
  readonly changes: Readonly<Record<string, unknown>>
}

interface StoredConflict {
  readonly id: string
  readonly object_id: string
  readonly row_id: string
  readonly client_id: string
  readonly at: string
  readonly changes: string
}

const statements = perStore(({ db }) => ({
  ofObject: db
    .prepare<[string], string>("SELECT id FROM conflicts WHERE object_id = ? ORDER BY at DESC, id")
    .pluck(),
  one: db.prepare<[string], StoredConflict>("SELECT * FROM conflicts WHERE id = ?"),
  // A row has few versions of one device, since further edits are added to the earlier version.
  ofRow: db.prepare<[string, string], { id: string; size: number }>(
    `SELECT id, octet_length(changes) AS size FROM conflicts
     WHERE row_id = ? AND client_id = ? ORDER BY at DESC LIMIT 20`,
  ),
  write: db.prepare<[string, string, string, string, string, string]>(
    `INSERT OR REPLACE INTO conflicts (id, object_id, row_id, client_id, at, changes)
     VALUES (?, ?, ?, ?, ?, ?)`,
  ),
  drop: db.prepare<[string]>("DELETE FROM conflicts WHERE id = ?"),
  keepRefused: db.prepare<[string, string, Buffer]>(
    "INSERT OR IGNORE INTO refused_values VALUES (?, ?, ?)",
  ),
  hasRefused: db.prepare<[string, string]>(
    "SELECT 1 FROM refused_values WHERE client_id = ? AND row_id = ? LIMIT 1",
  ),
  isRefused: db.prepare<[string, string, Buffer]>(
    "SELECT 1 FROM refused_values WHERE client_id = ? AND row_id = ? AND digest = ?",
  ),
  // Until 3 January 2027 imports could give a row the id of somebody else's.
  moveRow: db.prepare<[string, string, SqlValue]>(
    `UPDATE conflicts SET object_id = ?
     WHERE row_id = ? AND (SELECT space_id FROM objects WHERE id = conflicts.object_id) = ?`,
  ),
}))

const fromStored = (row: StoredConflict): Conflict => ({
  id: row.id,
  objectId: row.object_id,
  rowId: row.row_id,
  clientId: row.client_id,
  at: row.at,
  changes: JSON.parse(row.changes),
})

export const readConflict = (store: Store, id: string): Conflict | null => {
  const row = statements(store).one.get(id)
  return row ? fromStored(row) : null
}

/** The conflicts of an object, the latest first. Each is read when it is asked for. */
export function* conflictsOf(store: Store, objectId: string): Generator<Conflict> {
  for (const id of statements(store).ofObject.all(objectId)) {
    const conflict = readConflict(store, id)
    if (conflict) yield conflict
  }
}

/** In bytes. */
const mostRead = 4_000_000

/**
 * The latest versions of a row that a device wrote and that gave way, as far as they can be read while others wait.
 * A device writes on in one of its latest versions.
 */
const versionsOf = (
  store: Store,
  { rowId, clientId }: Pick<Conflict, "rowId" | "clientId">,
): Conflict[] => {
  let total = 0
  return statements(store)
    .ofRow.all(rowId, clientId)
    .filter(({ size }, index) => (total += size) <= mostRead || index === 0)
    .map(({ id }) => readConflict(store, id)!)
}

type Changes = Conflict["changes"]

/** Whether the new version was made from the version that was set aside earlier. */
const isContinued = (aside: Changes, version: Changes, before: Changes): boolean => {
  const shared = Object.keys(version).filter(name => name in aside)
  return (
    shared.length > 0 &&
    shared.every(name => {
      const [old, next, start] = [aside[name], version[name], before[name]]
      return isRecord(old) && isRecord(next) && isRecord(start)
        ? isContinued(old, next, start)
        : sameValue(old, start)
    })
  )
}

/** A column, or one of the properties of an object. */
export type ValuePath = readonly [column: string, property?: string]

const valueAt = (values: Changes, [column, property]: ValuePath): unknown => {
  const value = values[column]
  if (property === undefined) return value
  return isRecord(value) ? value[property] : undefined
}

const digestOf = (column: string, value: unknown): Buffer =>
  createHash("sha256")
    .update(JSON.stringify([column, value]))
    .digest()
    .subarray(0, 16)

/** Keeps what a change would have written that was refused together with others, for `valuesFromAside`. */
export const keepRefusedValues = (
  store: Store,
  clientId: string,
  { table, id, values }: RowOp,
): void => {
  if (table !== "blocks" && table !== "objects") return
  for (const [column, value] of Object.entries(values)) {
    statements(store).keepRefused.run(clientId, id, digestOf(column, value))
  }
}

/**
 * Returns a test for values that the device has from a version of its own that was set aside or refused.
 * Until it hears of that, its further edits belong to that version and not into the row.
 */
export const valuesFromAside = (
  store: Store,
  row: Pick<Conflict, "rowId" | "clientId">,
): ((path: ValuePath, value: unknown) => boolean) => {
  const { rowId, clientId } = row
  const sql = statements(store)
  /** Read once, since an edit can have thousands of values. */
  let versions: readonly Changes[] | undefined
  let hasRefused: boolean | undefined
  const isRefused = ([column, property]: ValuePath, value: unknown): boolean => {
    hasRefused ??= sql.hasRefused.get(clientId, rowId) !== undefined
    return (
      hasRefused &&
      property === undefined &&
      sql.isRefused.get(clientId, rowId, digestOf(column, value)) !== undefined
    )
  }
  return (path, value) => {
    if (value === undefined) return false
    versions ??= versionsOf(store, row).map(({ changes }) => changes)
    return versions.some(each => sameValue(valueAt(each, path), value)) || isRefused(path, value)
  }
}

/**
 * Stores a version that gave way. `before` has the values from which it was made: if the device has only
 * continued its earlier version, both become one conflict.
 */
export const setAside = (
  store: Store,
  version: Omit<Conflict, "id">,
  before: Changes = {},
): void => {
  const earlier = versionsOf(store, version).find(
    ({ changes }) =>
      // An interrupted upload comes again.
      sameValue(changes, version.changes) || isContinued(changes, version.changes, before),
  )
  const changes = { ...earlier?.changes, ...version.changes }
  if (isRecord(earlier?.changes.properties) && isRecord(version.changes.properties)) {
    changes.properties = { ...earlier.changes.properties, ...version.changes.properties }
  }
  statements(store).write.run(
    earlier?.id ?? randomUUID(),
    version.objectId,
    version.rowId,
    version.clientId,
    version.at,
    JSON.stringify(changes),
  )
}

/** Moves the conflicts of a row into another object, together with the row. */
export const moveConflicts = (store: Store, row: Row, objectId: string): void => {
  statements(store).moveRow.run(objectId, row.id, row.space_id ?? null)
}

export const dropConflict = (store: Store, id: string): void => {
  statements(store).drop.run(id)
}
