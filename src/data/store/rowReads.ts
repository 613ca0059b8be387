import type { LockContext } from "@powersync/common"
import {
  type BlockRow,
  blockColumns,
  blockRowFromSql,
  type ObjectRow,
  objectColumns,
  objectRowFromSql,
} from "#exchange/rowMappers.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"

/** The database or, for reads that are part of a write, its transaction. */
export type RowReader = Pick<LockContext, "getAll">

/**
 * A condition on any number of ids that takes one parameter, their `idList`. With a question mark
 * for each id SQLite would end at some 32,000.
 */
export const inIds = "IN (SELECT value FROM json_each(?))"

export const idList = (ids: Iterable<string>): string => JSON.stringify([...ids])

/**
 * Reads all rows as one JSON text without column names. In the browser every value that leaves the
 * database costs a call, and these calls take most of the time of a long read.
 */
const readRows = async (
  db: RowReader,
  columns: readonly string[],
  source: string,
  params: readonly unknown[],
): Promise<Record<string, unknown>[]> => {
  const [answer] = await db.getAll<{ rows: string }>(
    `SELECT json_group_array(json_array(${columns})) AS rows
    FROM (SELECT ${columns} FROM ${source})`,
    [...params],
  )
  return (JSON.parse(answer!.rows) as unknown[][]).map(values => {
    const row: Record<string, unknown> = {}
    for (let n = 0; n < columns.length; n++) row[columns[n]!] = values[n]
    return row
  })
}

/** The condition follows `FROM objects`. */
export const readObjectRows = async (
  condition: string,
  params: readonly unknown[] = [],
  db: RowReader = syncDatabase,
): Promise<ObjectRow[]> => {
  const rows = await readRows(db, objectColumns, `objects ${condition}`, params)
  return rows.map(objectRowFromSql)
}

/** Includes the objects in the trash. */
export const readAllObjectRows = (db?: RowReader): Promise<ObjectRow[]> =>
  readObjectRows("", [], db)

/**
 * The condition is about the table `b`. Rows are sorted by id, so that blocks with equal sort keys
 * stand in the same order on every device.
 */
export const readBlockRows = async (
  condition: string,
  params: readonly unknown[] = [],
  db: RowReader = syncDatabase,
): Promise<BlockRow[]> => {
  const source = `blocks b WHERE ${condition} ORDER BY id`
  const rows = await readRows(db, blockColumns, source, params)
  return rows.map(blockRowFromSql)
}

/**
 * For objects that were merged: their old ids, each with the id of the object that they went into.
 */
export const readRedirects = async (
  db: RowReader = syncDatabase,
): Promise<PersistentMap<string>> => {
  const rows = await db.getAll<{ id: string; target_id: string }>(
    "SELECT id, target_id FROM object_redirects",
  )
  return PersistentMap.from(rows.map(({ id, target_id }) => [id, target_id]))
}
