/** The one note of each day and of each week, month, quarter and year. */

import { dailyNoteIdIn } from "#exchange/deterministicIds.ts"
import { type Block, objectParts, treeKey } from "#model/blocks/block.ts"
import { sameSpecs } from "#model/blocks/blockSpecs.ts"
import { childrenOf, saysSomething } from "#model/blocks/treeReading.ts"
import type { PeriodKey } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds, datedKeys } from "#model/objects/builtinClasses.ts"
import { periodGranularityProperty } from "#model/objects/builtinProperties.ts"
import {
  chooseDatedNote,
  type ObjectProperties,
  type ObjectRecord,
} from "#model/objects/objectRecord.ts"
import { moveToOtherTree } from "#model/ops/outlineMoves.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { dropHistory, outlineStore } from "#model/store/outlineStore.ts"
import { loadBody } from "../bodies/bodyLoading.ts"
import { deletedHere } from "../saving/creations.ts"
import { dataStore } from "../store/dataStore.ts"
import { createInBackground, persistNewObject } from "./createObject.ts"
import { findDatedInDatabase, syncedSpaceId } from "./datedLookup.ts"
import { findNoteTitled, liveObjectsOf } from "./findObjects.ts"

const searches = new Map<string, Promise<string>>()

/** Callers that ask at the same time share one search and one creation. */
const findOrCreateDated = (
  key: string,
  findLoaded: () => string | undefined,
  findStored: () => Promise<string | undefined>,
  create: () => ObjectRecord,
): Promise<string> => {
  const loaded = findLoaded()
  if (loaded !== undefined) return Promise.resolve(loaded)
  const running = searches.get(key)
  if (running) return running
  const search = async () => {
    try {
      const found = (await findStored()) ?? findLoaded()
      if (found !== undefined) return found
      const record = create()
      await persistNewObject(record)
      return record.id
    } finally {
      searches.delete(key)
    }
  }
  const started = search()
  searches.set(key, started)
  return started
}

const findDated = (classId: string, key: "date" | "period", value: string): string | undefined => {
  const { redirects } = outlineStore.getState()
  const dated = liveObjectsOf(classId).filter(
    ({ id, properties }) => properties[key] === value && !redirects.has(id),
  )
  if (dated.length) return dated.reduce(chooseDatedNote).id
  // Any note with the day as its title counts as that day's note.
  const titled = findNoteTitled(value)
  return titled && resolveRedirect(titled.id, redirects)
}

// Days

/**
 * Today's note has the same id on every device, so that two devices make one note of it. Undefined
 * for other days, while the space isn't known, and when the id was used before.
 */
const dailyNoteIdFor = (date: string): string | undefined => {
  const spaceId = syncedSpaceId()
  if (!spaceId || date !== todayString()) return undefined
  const id = dailyNoteIdIn(spaceId, date)
  return outlineStore.getState().objects.has(id) || deletedHere.has(id) ? undefined : id
}

export const findDailyNote = (date: string): string | undefined =>
  findDated(classIds.dailyNote, "date", date)

const newDailyNote = (date: string): ObjectRecord =>
  newObjectRecord(date, classIds.dailyNote, { date }, dailyNoteIdFor(date))

export const ensureDailyNote = (date: string = todayString()): Promise<string> =>
  findOrCreateDated(
    `daily:${date}`,
    () => findDailyNote(date),
    () => findDatedInDatabase(classIds.dailyNote, "date", date),
    () => newDailyNote(date),
  )

/** Returns the id at once; a new note is written in the background. */
export const dailyNoteIdNow = (date: string = todayString()): string =>
  findDailyNote(date) ?? createInBackground(newDailyNote(date))

const answeredIds = new Map<string, string>()

interface Attempt {
  readonly note: Promise<string | undefined>
  /** Makes the note now, without waiting for the server any longer. */
  readonly hurry: () => void
}

const attempts = new Map<string, Attempt>()

/** Whether another device has removed the note that this page showed for the day. */
const wasRemovedElsewhere = (date: string): boolean => {
  const id = answeredIds.get(date)
  return id !== undefined && !outlineStore.getState().objects.has(id) && !deletedHere.has(id)
}

/**
 * Today's note. It is made only after this device has learned what the others did, or once `needed`
 * resolves, as the server may be away for days. Undefined when another device has removed the note:
 * it isn't made again behind the user's back.
 */
export const ensureTodayOnceCaughtUp = (
  date: string = todayString(),
  needed?: Promise<unknown>,
): Promise<string | undefined> => {
  const loaded = findDailyNote(date)
  if (loaded !== undefined) {
    answeredIds.set(date, loaded)
    return Promise.resolve(loaded)
  }
  const running = attempts.get(date) ?? beginAttempt(date)
  needed?.then(running.hurry)
  return running.note
}

const beginAttempt = (date: string): Attempt => {
  let hurry = () => {}
  const hurried = new Promise<void>(resolve => {
    hurry = resolve
  })
  const make = async () => {
    try {
      if (wasRemovedElsewhere(date)) return undefined
      await Promise.race([dataStore.caughtUp(), hurried])
      if (wasRemovedElsewhere(date)) return undefined
      const id = await ensureDailyNote(date)
      answeredIds.set(date, id)
      return id
    } finally {
      attempts.delete(date)
    }
  }
  const attempt = { note: make(), hurry }
  attempts.set(date, attempt)
  return attempt
}

// Periods

const periodNoteProperties = ({ unit, key }: PeriodKey): ObjectProperties => ({
  period: key,
  [periodGranularityProperty.id]: [unit],
})

const findPeriodNote = (key: string): ObjectRecord | undefined => {
  const id = findDated(classIds.period, "period", key)
  return id === undefined ? undefined : outlineStore.getState().objects.get(id)
}

const newPeriodNote = (period: PeriodKey): ObjectRecord =>
  newObjectRecord(period.key, classIds.period, periodNoteProperties(period))

export const ensurePeriodNote = (period: PeriodKey): Promise<string> =>
  findOrCreateDated(
    `period:${period.key}`,
    () => findPeriodNote(period.key)?.id,
    () => findDatedInDatabase(classIds.period, "period", period.key),
    () => newPeriodNote(period),
  )

export const periodNoteIdNow = (period: PeriodKey): string =>
  findPeriodNote(period.key)?.id ?? createInBackground(newPeriodNote(period))

// Back from the trash

/**
 * Called for the note of a day or period that has come back from the trash. It takes in what was written in
 * the note that had taken its place. The server does so too, but only once it is reached, and until then the
 * user would miss one of both texts.
 */
export const takeInReplacement = async ({
  id: noteId,
  objectClassId,
  properties,
  createdAt,
}: ObjectRecord): Promise<void> => {
  const key = datedKeys.get(objectClassId)
  if (!key) return
  const findReplacement = () =>
    liveObjectsOf(objectClassId).find(
      other =>
        other.createdAt > createdAt &&
        other.properties[key] === properties[key] &&
        !outlineStore.getState().redirects.has(other.id),
    )
  const isLoaded = (id: string) => outlineStore.getState().trees.has(id)
  const found = findReplacement()
  if (!found) return
  for (const id of [noteId, found.id]) if (!isLoaded(id)) await loadBody(id, "line")
  // Somebody may have deleted it meanwhile.
  const replacement = findReplacement()
  if (!replacement || !isLoaded(replacement.id) || !isLoaded(noteId)) return
  const { redirects, trees } = outlineStore.getState()
  const joined = new Map(trees)
  for (const part of objectParts) {
    const [from, to] = [treeKey(replacement.id, part), treeKey(noteId, part)]
    const [added, present] = [trees.get(from), trees.get(to)]
    const known = [...(present?.blocks.values() ?? [])]
    // Both may have begun with the same template.
    const isNew = (block: Block) =>
      saysSomething(block) && !known.some(line => sameSpecs([line], [block]))
    if (!added || ![...added.blocks.values()].some(isNew)) continue
    const top = childrenOf(added, null)
    const move = present && moveToOtherTree(added, present, top, Date.now(), null)
    if (!move) return
    joined.set(from, move.source.tree).set(to, move.target.tree)
  }
  outlineStore.setState({ trees: joined, redirects: redirects.set(replacement.id, noteId) })
  dropHistory([replacement.id])
}
