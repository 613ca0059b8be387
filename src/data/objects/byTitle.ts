/** Finds objects by their title, and makes those that don't exist. */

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
import { outlineStore } from "#model/store/outlineStore.ts"
import { normalizeTitle, uniqueTitle } from "#model/titles/titleKeys.ts"
import { deletedHere, pendingCreations } from "../saving/creations.ts"
import { createByHand } from "../undo/creationSteps.ts"
import { createInBackground, persistNewObject } from "./createObject.ts"
import { syncedSpaceId } from "./datedLookup.ts"
import { dailyNoteIdNow, ensureDailyNote, ensurePeriodNote, periodNoteIdNow } from "./datedNotes.ts"
import {
  areTitlesKnown,
  findNote,
  liveObjectsCalled,
  liveObjectsOf,
  loadedObject,
  titlesKnown,
} from "./findObjects.ts"
import { showSaveFailure } from "./recordChanges.ts"
import { updateObjectFields } from "./updateObject.ts"

/**
 * The daily or period note, when the title is a day or a period; the class only decides what a bare
 * year means.
 */
const ensureDated = async (title: string, classId: string): Promise<ObjectRecord | undefined> => {
  const period = parsePeriodKey(title, { year: classId === classIds.period })
  if (period) return loadedObject(await ensurePeriodNote(period))
  if (classId === classIds.period) throw new AppError("errors.notPeriod")
  const day = title.trim()
  if (isDayString(day)) return loadedObject(await ensureDailyNote(day))
  if (classId === classIds.dailyNote) throw new AppError("errors.notDay")
  return undefined
}

/** The note with this title, found or newly made as a step of undo. */
export const findOrCreateTitled = async (
  title: string,
  classId: string = classIds.concept,
): Promise<ObjectRecord> => {
  await titlesKnown()
  const found = classId === classIds.period ? undefined : findNote(title)
  const known = found ?? (await ensureDated(title, classId))
  if (known) return known
  const record = newObjectRecord(title, classId)
  await createByHand(record)
  return record
}

/** As `findOrCreateTitled`, but returns the id at once and writes a new note in the background. */
export const resolveOrCreateId = (title: string, classId: string = classIds.concept): string => {
  const found = findNote(title)
  if (found) return found.id
  const day = title.trim()
  if (isDayString(day)) return dailyNoteIdNow(day)
  const period = parsePeriodKey(title, { year: classId === classIds.period })
  if (period) return periodNoteIdNow(period)
  return createInBackground(newObjectRecord(title, classId))
}

/**
 * As `resolveOrCreateId`, for a page that is being closed and can't wait until all titles are
 * known. If another note has the title, the server renames one of the two.
 */
export const idAtPageEnd = (title: string, classId: string): string => {
  const isDated = isDayString(title.trim()) || parsePeriodKey(title, { year: true })
  if (areTitlesKnown() || findNote(title) || isDated) return resolveOrCreateId(title, classId)
  const record = newObjectRecord(title, classId)
  persistNewObject(record).catch(showSaveFailure)
  return record.id
}

/**
 * The object that already has this title; null when the title is empty, undefined when it is free.
 */
export const titleConflict = (title: string): ObjectRecord | null | undefined => {
  if (normalizeTitle(title) === "") return null
  return findNote(title) ?? liveObjectsCalled(title, false)[0]
}

/** Either the new object, or the one that already has the title (null for an empty title). */
export type TitleAnswer =
  | { readonly made: ObjectRecord; readonly conflict?: undefined }
  | { readonly conflict: ObjectRecord | null; readonly made?: undefined }

interface CreationOptions {
  /** The first blocks of the object. */
  readonly specs?: readonly BlockSpec[] | undefined
  /** False if the creation belongs to another step, or to none since nobody has just asked for it. */
  readonly history?: boolean
}

/** Makes a new object as a step of undo, unless the title is taken. */
export const createTitled = async (
  title: string,
  classId: string,
  properties: ObjectProperties = {},
  { specs, history = true }: CreationOptions = {},
): Promise<TitleAnswer> => {
  await titlesKnown()
  const conflict = titleConflict(title)
  if (conflict !== undefined) return { conflict }
  const { objects } = outlineStore.getState()
  const dated = classId === classIds.task ? undefined : await ensureDated(title, classId)
  if (dated) {
    // A daily or period note keeps its own class: it can't become an object of another one.
    if (objects.has(dated.id) || dated.objectClassId !== classId) return { conflict: dated }
    await updateObjectFields(dated.id, { properties })
    return { made: loadedObject(dated.id)! }
  }
  const made = newObjectRecord(title, classId, properties)
  await (history ? createByHand : persistNewObject)(made, specs)
  return { made }
}

/**
 * The object that stands for an article of the article service. Its id is the same on every device.
 */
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
