import { keepEqualJsonText, nowIso, type ObjectRow } from "#exchange/rowMappers.ts"
import { AppError } from "#model/errors/appError.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { applyPropertyMigration, type PropertyMigration } from "#model/objects/propertyValues.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { currentSpaceId, syncDatabase } from "../sync/syncDatabase.ts"
import { isNewerThan, rebaseEdit } from "./editBases.ts"
import { insertRow } from "./insertRow.ts"
import { type WriteArgs, writeTransaction } from "./requestQueue.ts"
import { idList, inIds, readObjectRows } from "./rowReads.ts"

interface ClassRow {
  /** The id of the class; the row itself has another one. */
  readonly id: string
  /** JSON text. */
  readonly definition: string
}

export const listClasses = async (): Promise<{ rows: ClassRow[] }> => ({
  rows: await syncDatabase.getAll<ClassRow>(
    "SELECT class_id AS id, definition FROM object_classes ORDER BY class_id",
  ),
})

const propertiesOf = (row: ObjectRow): ObjectProperties => JSON.parse(row.properties || "{}")

interface ClassEdit extends WriteArgs {
  readonly row: ClassRow
  /**
   * The definition that the new one was made from. Changes that others have made since then stay.
   */
  readonly seen?: string
  readonly cleanup?: PropertyMigration | null
}

const rebasedDefinition = (stored: string, edited: string, { seen, late }: ClassEdit): string => {
  if (seen === undefined) return edited
  const sides = { seen: JSON.parse(seen), edited: JSON.parse(edited), stored: JSON.parse(stored) }
  return JSON.stringify(rebaseEdit(sides, late !== undefined))
}

/**
 * Writes a class. With `cleanup`, the values that its objects have are changed to fit the new
 * definition; returns these objects.
 */
export const saveClass = (edit: ClassEdit): Promise<{ objects: ObjectRow[] }> =>
  writeTransaction(async tx => {
    const { row, seen, cleanup, late } = edit
    const { id, definition } = row
    const stored = await tx.getOptional<ClassRow & { readonly updated_at: string }>(
      "SELECT id, definition, updated_at FROM object_classes WHERE class_id = ?",
      [id],
    )
    // A late definition that has no `seen`, or changes values as well, can't be merged with a newer
    // one: the newer one stays.
    const isOvertaken = seen === undefined || cleanup
    if (stored && isOvertaken && isNewerThan(stored, late)) return { objects: [] }
    if (stored) {
      await tx.execute("UPDATE object_classes SET definition = ?, updated_at = ? WHERE id = ?", [
        keepEqualJsonText(
          stored.definition,
          rebasedDefinition(stored.definition, definition, edit),
        ),
        nowIso(),
        stored.id,
      ])
    } else {
      await insertRow(tx, "object_classes", {
        id: crypto.randomUUID(),
        space_id: currentSpaceId(),
        class_id: id,
        definition,
        version: 0,
        updated_at: nowIso(),
      })
    }
    if (!cleanup) return { objects: [] }

    const objects = (await readObjectRows("WHERE class_id = ?", [id], tx)).flatMap(row => {
      const properties = applyPropertyMigration(propertiesOf(row), cleanup)
      return properties ? [{ ...row, properties: JSON.stringify(properties) }] : []
    })
    await tx.executeBatch(
      "UPDATE objects SET properties = ? WHERE id = ?",
      objects.map(row => [row.properties, row.id]),
    )
    return { objects }
  })

const showsClass = (row: ObjectRow, classId: string): boolean => {
  const { database } = propertiesOf(row)
  return (
    isRecord(database) && Array.isArray(database.classIds) && database.classIds.includes(classId)
  )
}

/** Fails while anything uses the class. Deletes its templates as well, and returns their ids. */
export const deleteClass = ({ id }: { id: string }): Promise<{ templates: string[] }> =>
  writeTransaction(async tx => {
    const concerned = await readObjectRows(
      `WHERE class_id ${inIds}`,
      [idList([id, classIds.database, classIds.template])],
      tx,
    )
    const ofClass = (classId: string) =>
      concerned.filter(({ object_class_id }) => object_class_id === classId)
    if (ofClass(id).length > 0) throw new AppError("errors.classInUse")
    if (ofClass(classIds.database).some(row => showsClass(row, id))) {
      throw new AppError("errors.classUsedByDatabase")
    }
    const templates = ofClass(classIds.template)
      .filter(row => propertiesOf(row).templateFor === id)
      .map(row => row.id)
    await tx.execute(`DELETE FROM objects WHERE id ${inIds}`, [idList(templates)])
    await tx.execute("DELETE FROM object_classes WHERE class_id = ?", [id])
    return { templates }
  })
