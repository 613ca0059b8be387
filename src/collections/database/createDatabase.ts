/** Makes databases, and objects in them. */

import { createTitled, type TitleAnswer } from "#data/objects/byTitle.ts"
import { persistClass } from "#data/objects/classes.ts"
import { liveObjectsCalled } from "#data/objects/findObjects.ts"
import { createByHand } from "#data/undo/creationSteps.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newCustomClass } from "#model/objects/classDefinitions.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { normalizeTitle } from "#model/titles/titleKeys.ts"
import {
  type DatabaseDefinition,
  type DatabaseView,
  defaultDatabaseViews,
  parseDatabaseDefinition,
} from "#model/views/viewDefinitions.ts"
import { databaseScope, scopeProperties } from "../views/scopeFields.ts"
import type { ViewGroup } from "../views/viewGroups.ts"
import { databaseNewItemPreset, newItemClass, presetForNewItem } from "./viewCommands.ts"

/** Whether an object has the name. Tags don't count: a database may be called like a tag. */
const isTaken = (name: string): boolean => liveObjectsCalled(name, false).length > 0

/** Makes a class for the notes of a database, and gives it the name of the database. */
const newClassFor = async (name: string): Promise<string | null> => {
  const definition = newCustomClass(crypto.randomUUID(), name, Date.now())
  return (await persistClass(definition)) ? definition.id : null
}

type DatabaseDraft = Partial<DatabaseDefinition>

/** Resolves to null when the title is empty or taken, or when the database would show nothing. */
export const createDatabase = async (
  title: string,
  draft?: DatabaseDraft,
): Promise<ObjectRecord | null> => {
  const name = normalizeTitle(title)
  if (!name || isTaken(name)) return null
  const newClass = draft ? null : await newClassFor(title.trim())
  if (!draft && !newClass) return null
  const database = parseDatabaseDefinition({
    views: defaultDatabaseViews,
    filters: [],
    ...(draft ?? { classIds: [newClass] }),
  })
  if (!database || isTaken(name)) return null
  const record = newObjectRecord(title, classIds.database, { database })
  await createByHand(record)
  return record
}

/** Makes an object that a database shows. With a view and a group, it belongs to these. */
export const createInDatabase = (
  definition: DatabaseDefinition,
  title: string,
  view?: DatabaseView,
  group?: ViewGroup,
): Promise<TitleAnswer> => {
  const { scope, fixed } = databaseScope(definition)
  const viewFilters = view?.filters ?? []
  const classId = newItemClass(group ?? {}, scope, viewFilters, definition.classIds[0])
  const properties = databaseNewItemPreset(definition, classId)
  const filters = [...fixed, ...viewFilters]
  const preset = presetForNewItem(
    properties,
    group?.preset,
    scope,
    filters,
    scopeProperties(scope, filters),
  )
  return createTitled(title, classId, { ...properties, ...preset })
}
