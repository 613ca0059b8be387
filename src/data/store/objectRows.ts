import type { LockContext } from "@powersync/common"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { PersistentMap } from "#shared/lib/persistentMap.ts"
import { type BlockRow, keepEqualJsonText, msToIso, type ObjectRow } from "../rows/rowMappers.ts"
import { currentSpaceId } from "../sync/currentSpace.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { insertBlocks } from "./blockRows.ts"
import { idList, inIds, readAllObjectRows, readObjectRows, readRedirects } from "./rowReads.ts"

export const listObjects = async (): Promise<{ objects: ObjectRow[] }> => ({
  objects: await readAllObjectRows(),
})

export const objectRedirects = async (): Promise<{ redirects: PersistentMap<string> }> => ({
  redirects: await readRedirects(),
})

/**
 * The live objects of a dated class that have the value under the property, and others that have it
 * for a title: a day may have been written as an ordinary page.
 */
export const findDated = async ({
  classId,
  key,
  value,
}: {
  classId: string
  key: string
  value: string
}): Promise<{ objects: ObjectRow[] }> => ({
  objects: await readObjectRows(
    `WHERE deleted_at IS NULL AND ((class_id = ? AND json_extract(properties, ?) = ?)
      OR (class_id <> ? AND lower(trim(title)) = lower(?)))
    ORDER BY created_at, id`,
    [classId, `$.${key}`, value, classIds.tag, value],
  ),
})

export const insertObjects = async (tx: LockContext, rows: readonly ObjectRow[]) => {
  const spaceId = currentSpaceId()
  await tx.executeBatch(
    `INSERT INTO objects
      (id, space_id, title, class_id, properties, deleted_at, version, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, 0, ?, ?)`,
    rows.map(row => [
      row.id,
      spaceId,
      row.title,
      row.object_class_id,
      row.properties,
      msToIso(row.deleted_at),
      msToIso(row.created_at),
      msToIso(row.last_updated),
    ]),
  )
}

/** Leaves everything as it is when the object exists. */
export const createObject = ({
  object,
  blocks = [],
}: {
  object: ObjectRow
  blocks?: readonly BlockRow[]
}): Promise<{ existed?: true }> =>
  syncDatabase.writeTransaction(async tx => {
    if (await tx.getOptional("SELECT 1 FROM objects WHERE id = ?", [object.id])) {
      return { existed: true }
    }
    await insertObjects(tx, [object])
    await insertBlocks(tx, blocks)
    return {}
  })

/** Objects that aren't stored are left out. */
export const updateStoredObjects = async (tx: LockContext, rows: readonly ObjectRow[]) => {
  const stored = await tx.getAll<{ id: string; deleted_at: string | null; properties: string }>(
    `SELECT id, deleted_at, properties FROM objects WHERE id ${inIds}`,
    [idList(rows.map(({ id }) => id))],
  )
  const storedById = new Map(stored.map(row => [row.id, row]))
  await tx.executeBatch(
    `UPDATE objects SET title = ?, class_id = ?, properties = ?, deleted_at = ?, updated_at = ?
    WHERE id = ?`,
    rows.flatMap(row => {
      const old = storedById.get(row.id)
      if (!old) return []
      // What lies in the trash keeps the time at which it went there.
      const deletedAt = row.deleted_at === null ? null : old.deleted_at || msToIso(row.deleted_at)
      const properties = keepEqualJsonText(old.properties, row.properties)
      const updatedAt = msToIso(row.last_updated)
      return [[row.title, row.object_class_id, properties, deletedAt, updatedAt, row.id]]
    }),
  )
}

export const updateObjectRows = (rows: readonly ObjectRow[]): Promise<void> =>
  syncDatabase.writeTransaction(tx => updateStoredObjects(tx, rows))

export const updateObjects = async ({ objects }: { objects: readonly ObjectRow[] }) => {
  await updateObjectRows(objects)
  return {}
}

export const updateObject = ({ object }: { object: ObjectRow }) =>
  updateObjects({ objects: [object] })

/** The server removes the blocks of a deleted object. */
export const deleteObjectRows = (ids: readonly string[]): Promise<void> =>
  syncDatabase.writeTransaction(async tx => {
    await tx.execute(`DELETE FROM objects WHERE id ${inIds}`, [idList(ids)])
  })

export const deleteObjectsForever = async ({ ids }: { ids: readonly string[] }) => {
  await deleteObjectRows(ids)
  return {}
}

export const deleteObjectForever = ({ id }: { id: string }) => deleteObjectsForever({ ids: [id] })
