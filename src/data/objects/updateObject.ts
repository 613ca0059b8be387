import { nowDateTimeValue } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { cleanProperties } from "#model/links/iconsAndCovers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskRepeatProperty } from "#model/objects/builtinProperties.ts"
import { isLive, type ObjectProperties, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { normalizeRepeatRule } from "#model/tasks/repeatRules.ts"
import { keepSeries } from "#model/tasks/repeatSeries.ts"
import { isTask, isTaskClosed, stampCompletion } from "#model/tasks/taskModel.ts"
import { aliasesOf, isTag } from "#model/titles/objectNames.ts"
import type { TitleConflict } from "#model/titles/titleConflicts.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { isSameLeaf } from "#model/titles/titlePaths.ts"
import { objectsUnderTitle, renamedDescendants } from "#model/titles/titleTree.ts"
import { parseDatabaseDefinition } from "#model/views/viewDefinitions.ts"
import { type SavedStep, type StepOptions, saveAsStep, takenNames } from "../undo/recordSteps.ts"
import { offerUndo } from "../undo/undoToasts.ts"
import { type RecordChange, showSaveFailure } from "./recordChanges.ts"
import { createParentTags, tagPath } from "./tags.ts"

export interface ObjectPatch extends Pick<StepOptions, "log" | "stepKey"> {
  readonly title?: string
  readonly objectClassId?: string
  /** Laid over the present properties of the object; the others stay. */
  readonly properties?: ObjectProperties
}

/** Called with the titles that are taken; nothing is written then. */
type OnTitleConflicts = (conflicts: readonly TitleConflict[]) => void

/** Whether a repeating task was closed as a whole, not only its next occurrence. */
const endsSeries = (before: ObjectRecord, after: ObjectRecord): boolean =>
  isTask(after) &&
  !isTaskClosed(before) &&
  isTaskClosed(after) &&
  normalizeRepeatRule(after.properties[taskRepeatProperty.id]) !== null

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
  const { log, stepKey, ...fields } = patch
  const after = Object.keys(fields).length ? patchedObject(before, fields) : before
  if (after.title === "") return false
  const isRenamed = after.title !== before.title
  const under = isRenamed ? objectsUnderTitle(objects, before.title) : []
  const below = isRenamed ? renamedDescendants(under, before, after.title) : []
  const following = below.flatMap(({ id, title }) => {
    const other = objects.get(id)
    return other ? [{ before: other, after: { ...other, title } }] : []
  })
  const changes = [{ before, after }, ...following]
  const conflicts = takenNames(changes)
  if (conflicts.length) {
    onConflicts?.(conflicts)
    return false
  }
  const { ids, step } = await saveAsStep(changes, { log, stepKey, isWhole: true })
  const written = ids.length > 0
  // A series that ends with an occurrence in the log has a message of its own.
  if (step && !log && endsSeries(before, after)) {
    offerUndo(translate("tasks.seriesEnded", { title: after.title }), step)
  }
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
  // A tick says itself from where the task counts.
  const isTick = "seriesStart" in (patch.properties ?? {})
  const isMove = Object.keys(patch).join() === "title" && isSameLeaf(before.title, title)
  return {
    ...before,
    title,
    objectClassId,
    properties: isTaskEdit
      ? stampCompletion(
          before.properties,
          isTick ? properties : keepSeries(before.properties, properties),
          nowDateTimeValue(),
        )
      : properties,
    lastUpdated: isMove ? before.lastUpdated : Date.now(),
  }
}

/** An object that takes one of its aliases as its title no longer needs the alias. */
const withoutAlias = (properties: ObjectProperties, title: string): ObjectProperties => {
  const aliases = aliasesOf({ properties })
  const key = titleKey(title)
  const others = aliases.filter(alias => titleKey(alias) !== key)
  return others.length === aliases.length ? properties : { ...properties, aliases: others }
}

/** Makes the same change to many objects, as one step of undo. */
export const updateObjectsBatch = async (
  ids: Iterable<string>,
  change: (record: ObjectRecord, now: number) => ObjectRecord,
): Promise<SavedStep> => {
  const { objects, mergeBusy } = outlineStore.getState()
  if (mergeBusy) return { ids: [], step: null }
  const now = Date.now()
  const changes = [...new Set(ids)].flatMap((id): RecordChange[] => {
    const before = objects.get(id)
    return before && isLive(before) ? [{ before, after: change(before, now) }] : []
  })
  return saveAsStep(changes)
}
