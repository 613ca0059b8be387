import { nowDateTimeValue } from "#model/dates/timeZone.ts"
import { cleanProperties } from "#model/links/iconsAndCovers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectProperties, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore, upsertObjects } from "#model/store/outlineStore.ts"
import { stampCompletion, type TaskLogChange } from "#model/tasks/taskModel.ts"
import { aliasesOf, isTag, objectsCalled } from "#model/titles/objectNames.ts"
import { type TitleConflict, titleConflicts } from "#model/titles/titleConflicts.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { objectsUnderTitle, renamedDescendants } from "#model/titles/titleTree.ts"
import { parseDatabaseDefinition } from "#model/views/viewDefinitions.ts"
import { type RecordChange, saveInChunks, saveTogether, showSaveFailure } from "./recordChanges.ts"
import { createParentTags, tagPath } from "./tags.ts"

export interface ObjectPatch {
  readonly title?: string
  readonly objectClassId?: string
  /** Laid over the present properties of the object; the others stay. */
  readonly properties?: ObjectProperties
  /** Entries that the task log gets or loses with the change. Both are written, or neither. */
  readonly log?: TaskLogChange | undefined
}

/** Called with the titles that are taken; nothing is written then. */
type OnTitleConflicts = (conflicts: readonly TitleConflict[]) => void

/**
 * True when the change was written. Titles below a renamed one, as "Travel/Japan" is below
 * "Travel", change with it.
 */
export const updateObjectFields = async (
  objectId: string,
  patch: ObjectPatch,
  onConflicts?: OnTitleConflicts,
): Promise<boolean> => {
  const { objects, mergeBusy } = outlineStore.getState()
  const before = objects.get(objectId)
  if (!before || mergeBusy) return false
  const after = patchedObject(before, patch)
  if (after.title === "") return false
  const isRenamed = after.title !== before.title
  const under = isRenamed ? objectsUnderTitle(objects, before.title) : []
  const below = isRenamed ? renamedDescendants(under, before, after.title) : []
  const change = { before, after, log: patch.log }
  const written = below.length
    ? await renameWithCascade(change, below, onConflicts)
    : await saveWithoutConflicts([change], onConflicts)
  if (written && isRenamed && isTag(after)) createParentTags(after.title).catch(showSaveFailure)
  return written
}

/**
 * True when the definition was written. Refused for a database in the trash and for an invalid
 * definition.
 */
export const setDatabaseDefinition = async (
  objectId: string,
  definition: unknown,
): Promise<boolean> => {
  const object = outlineStore.getState().objects.get(objectId)
  const database = parseDatabaseDefinition(definition)
  if (!database || object?.objectClassId !== classIds.database || !isLive(object)) return false
  return updateObjectFields(objectId, { properties: { database } })
}

const patchedObject = (before: ObjectRecord, patch: ObjectPatch): ObjectRecord => {
  const title =
    isTag(before) && patch.title !== undefined
      ? tagPath(patch.title, before.id)
      : (patch.title ?? before.title).trim()
  const objectClassId = patch.objectClassId ?? before.objectClassId
  const merged = { ...before.properties, ...patch.properties }
  const properties = cleanProperties(
    patch.title === undefined ? merged : withoutAlias(merged, title),
  )
  const isTaskEdit = objectClassId === classIds.task && patch.properties !== undefined
  return {
    ...before,
    title,
    objectClassId,
    properties: isTaskEdit
      ? stampCompletion(before.properties, properties, nowDateTimeValue())
      : properties,
    lastUpdated: Date.now(),
  }
}

/** An object that takes one of its aliases as its title no longer needs the alias. */
const withoutAlias = (properties: ObjectProperties, title: string): ObjectProperties => {
  const aliases = aliasesOf({ properties })
  const key = titleKey(title)
  const others = aliases.filter(alias => titleKey(alias) !== key)
  return others.length === aliases.length ? properties : { ...properties, aliases: others }
}

const renameWithCascade = (
  change: RecordChange,
  below: readonly { readonly id: string; readonly title: string }[],
  onConflicts?: OnTitleConflicts,
): Promise<boolean> => {
  const { objects } = outlineStore.getState()
  const { lastUpdated } = change.after
  const following = below.flatMap(({ id, title }) => {
    const before = objects.get(id)
    return before ? [{ before, after: { ...before, title, lastUpdated } }] : []
  })
  return saveWithoutConflicts([change, ...following], onConflicts)
}

/** Compares each new record with all other objects, including the changed ones. */
const saveWithoutConflicts = async (
  changes: readonly RecordChange[],
  onConflicts?: OnTitleConflicts,
): Promise<boolean> => {
  const next = outlineStore.getState().objects.edit()
  for (const { after } of changes) next.set(after.id, after)
  const objects = next.finish()
  const conflicts = changes.flatMap(({ before, after }) => {
    const names = [after.title, ...aliasesOf(after)]
    const others = new Set(names.flatMap(name => objectsCalled(objects, name)))
    return titleConflicts(before, after, others)
  })
  if (!conflicts.length) return saveTogether(changes)
  onConflicts?.(conflicts)
  return false
}

/** Makes the same change to many objects; returns the ids of those that were written. */
export const updateObjectsBatch = async (
  ids: Iterable<string>,
  change: (record: ObjectRecord, now: number) => ObjectRecord,
  log?: TaskLogChange,
): Promise<string[]> => {
  const { objects, mergeBusy } = outlineStore.getState()
  if (mergeBusy) return []
  const now = Date.now()
  const changes = [...new Set(ids)].flatMap((id): RecordChange[] => {
    const before = objects.get(id)
    return before && isLive(before) ? [{ before, after: change(before, now), log }] : []
  })
  upsertObjects(changes.map(({ after }) => after))
  return saveInChunks(changes)
}
