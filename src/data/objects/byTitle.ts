/** Objects that are asked for by name, and made when there is none. */

import { articleIdFor } from "#exchange/deterministicIds.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { isDayString, parsePeriodKey } from "#model/dates/dayMath.ts"
import { AppError } from "#model/errors/appError.ts"
import {
  type ArticleMetadata,
  articleProperties,
  articleTitle,
  parseArticleUrl,
} from "#model/links/articles.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { articleLinkProperty } from "#model/objects/builtinProperties.ts"
import { isLive, type ObjectProperties, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { normalizeTitle, uniqueTitle } from "#model/titles/titleKeys.ts"
import { deletedHere, pendingCreations } from "../saving/creations.ts"
import { createInBackground, persistNewObject } from "./createObject.ts"
import { syncedSpaceId } from "./datedLookup.ts"
import { dailyNoteIdNow, ensureDailyNote, ensurePeriodNote, periodNoteIdNow } from "./datedNotes.ts"
import { findNote, liveObjectsCalled, liveObjectsOf, loadedObject } from "./findObjects.ts"
import { updateObjectFields } from "./updateObject.ts"

/**
 * A title that is a day or a period leads to the note of that time, whatever the class. The properties
 * are for an object of the class, unless it was found by its title.
 */
export const findOrCreateTitled = async (
  title: string,
  classId: string = classIds.concept,
  properties: ObjectProperties = {},
): Promise<ObjectRecord> => {
  const period = parsePeriodKey(title, { year: classId === classIds.period })
  if (classId === classIds.period && !period) throw new AppError("errors.notPeriod")
  const found = classId === classIds.period ? undefined : findNote(title)
  if (found) return found
  const day = title.trim()
  if (period || isDayString(day)) {
    const id = await (period ? ensurePeriodNote(period) : ensureDailyNote(day))
    const isOfClass = loadedObject(id)!.objectClassId === classId
    if (isOfClass && Object.keys(properties).length) await updateObjectFields(id, { properties })
    return loadedObject(id)!
  }
  if (classId === classIds.dailyNote) throw new AppError("errors.notDay")
  const record = newObjectRecord(title, classId, properties)
  await persistNewObject(record)
  return record
}

/** The id at once. A title that is a day or a period leads to the note of that time. */
export const resolveOrCreateId = (title: string, classId: string = classIds.concept): string => {
  const found = findNote(title)
  if (found) return found.id
  const day = title.trim()
  if (isDayString(day)) return dailyNoteIdNow(day)
  const period = parsePeriodKey(title, { year: classId === classIds.period })
  if (period) return periodNoteIdNow(period)
  return createInBackground(newObjectRecord(title, classId))
}

/** What already has the name; null when the title is empty. */
type TaskCreation =
  | { readonly task: ObjectRecord; readonly conflict?: undefined }
  | { readonly conflict: ObjectRecord | null; readonly task?: undefined }

/** What keeps a task from having the title: another object, or null for a text that cannot be one. */
export const taskTitleConflict = (title: string): ObjectRecord | null | undefined => {
  if (normalizeTitle(title) === "") return null
  return findNote(title) ?? liveObjectsCalled(title, false)[0]
}

/** The specs become the first blocks of the task's notes. */
export const createTaskObject = async (
  title: string,
  properties: ObjectProperties = {},
  specs?: readonly BlockSpec[],
): Promise<TaskCreation> => {
  const conflict = taskTitleConflict(title)
  if (conflict !== undefined) return { conflict }
  const task = newObjectRecord(title, classIds.task, properties)
  await persistNewObject(task, specs)
  return { task }
}

/** The object of an article of the article service; the same one on every device. */
export const ensureZevrinObject = async (
  article: ArticleMetadata & { readonly articleId: string },
): Promise<ObjectRecord> => {
  const { articleId } = article
  const spaceId = syncedSpaceId()
  const sharedId = spaceId ? articleIdFor(spaceId, articleId) : undefined
  const shared = sharedId ? loadedObject(sharedId) : undefined
  const found =
    shared && isLive(shared)
      ? shared
      : liveObjectsOf(classIds.article).find(object => articleIdOf(object) === articleId)
  if (found) {
    await pendingCreations.get(found.id)
    return found
  }
  const isTaken = (title: string) => liveObjectsCalled(title, false).length > 0
  const isFree = sharedId !== undefined && !loadedObject(sharedId) && !deletedHere.has(sharedId)
  const record = newObjectRecord(
    uniqueTitle(articleTitle(article), isTaken),
    classIds.article,
    articleProperties(article),
    isFree ? sharedId : undefined,
  )
  await persistNewObject(record)
  return loadedObject(record.id) ?? record
}

const articleIdOf = ({ objectClassId, properties }: ObjectRecord): string | undefined => {
  const link = properties[articleLinkProperty.id]
  if (objectClassId !== classIds.article || typeof link !== "string") return undefined
  return parseArticleUrl(link, true)?.articleId
}
