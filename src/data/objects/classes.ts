/** The classes that the user made. */
import { AppError } from "#model/errors/appError.ts"
import { isBuiltinClassId } from "#model/objects/builtinClasses.ts"
import {
  type ClassDefinition,
  newCustomClass,
  parseClassDefinition,
} from "#model/objects/classDefinitions.ts"
import { applyPropertyMigration, type PropertyMigration } from "#model/objects/propertyValues.ts"
import { outlineStore, removeObject, upsertObjects } from "#model/store/outlineStore.ts"
import { databasesUsingClass } from "#model/views/viewDefinitions.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { flushSaves } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { setStoredClasses, storedClassesStore } from "./definitionStores.ts"
import { type RecordChange, showSaveFailure } from "./recordChanges.ts"

/** The classes in the database, which may be newer than those on the screen. */
export const readClasses = async (): Promise<Map<string, ClassDefinition>> => {
  const { rows } = await dataStore.listClasses()
  return new Map(
    rows.flatMap(({ id, definition }) => {
      const stored = parseJsonText(definition)
      const name = isRecord(stored) ? textOf(stored.name).trim() : ""
      if (isBuiltinClassId(id) || !isRecord(stored) || name === "") return []
      const createdAt = typeof stored.createdAt === "number" ? stored.createdAt : 0
      return [[id, parseClassDefinition(stored, newCustomClass(id, name, createdAt))] as const]
    }),
  )
}

/** A class that the user changes while the database is read is newer than the answer, and stays. */
export const loadClasses = async (): Promise<void> => {
  const before = storedClassesStore.getState().stored
  const stored = await readClasses()
  if (storedClassesStore.getState().stored === before) setStoredClasses(stored)
}

/** Adds, replaces or (without a definition) removes one class of this page. */
const installClass = (id: string, definition: ClassDefinition | undefined): void => {
  const classes = new Map(storedClassesStore.getState().stored)
  if (definition) classes.set(id, definition)
  else classes.delete(id)
  setStoredClasses(classes)
}

/** What the migration changes in the loaded notes of the class. */
export const migratedNotes = (classId: string, migration: PropertyMigration): RecordChange[] =>
  [...outlineStore.getState().objects.values()].flatMap(before => {
    const properties =
      before.objectClassId === classId && applyPropertyMigration(before.properties, migration)
    return properties ? [{ before, after: { ...before, properties } }] : []
  })

/** `cleanup` rewrites the values of all objects of the class in the same step. */
export const persistClass = async (
  definition: ClassDefinition,
  cleanup?: PropertyMigration,
): Promise<boolean> => {
  const { id } = definition
  const before = storedClassesStore.getState().stored.get(id)
  const changes = cleanup ? migratedNotes(id, cleanup) : []
  installClass(id, definition)
  upsertObjects(changes.map(({ after }) => after))
  try {
    await dataStore.saveClass({
      row: { id, definition: JSON.stringify(definition) },
      ...(before && { seen: JSON.stringify(before) }),
      ...(cleanup && { cleanup }),
    })
    return true
  } catch (error) {
    if (storedClassesStore.getState().stored.get(id) === definition) installClass(id, before)
    // Notes that somebody has changed since stay as they are.
    const { objects } = outlineStore.getState()
    const unchanged = changes.filter(({ after }) => objects.get(after.id) === after)
    upsertObjects(unchanged.map(({ before }) => before))
    showSaveFailure(error)
    return false
  }
}

/** Fails while an object or a database uses the class. Its templates go with it. */
export const deleteClass = async (classId: string): Promise<void> => {
  if (databasesUsingClass(classId, outlineStore.getState().objects.values()).length) {
    throw new AppError("errors.classUsedByDatabase")
  }
  await flushSaves()
  const { templates } = await dataStore.deleteClass({ id: classId })
  for (const templateId of templates) removeObject(templateId)
  installClass(classId, undefined)
}
