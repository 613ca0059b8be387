/** Moving objects to the trash, restoring them, and deleting them for good. */
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { DataChangeKind } from "#model/store/outlineState.ts"
import { outlineStore, removeObject, upsertObjects } from "#model/store/outlineStore.ts"
import { addDataStep, waitForStep } from "#model/store/undo.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { titleKey, uniqueTitle } from "#model/titles/titleKeys.ts"
import { announce } from "#shared/lib/announce.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isDatedNote } from "../objects/datedLookup.ts"
import { takeInReplacement } from "../objects/datedNotes.ts"
import { reinsertFavorites, removeFavorite, setFavoritesList } from "../objects/favorites.ts"
import { findNoteTitled, findTag, loadedObject } from "../objects/findObjects.ts"
import {
  chunksOf,
  type RecordChange,
  saveChanges,
  showSaveFailure,
  writeChanges,
} from "../objects/recordChanges.ts"
import { deletedHere } from "../saving/creations.ts"
import { flushSaves } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { homeObjectId } from "../sync/syncDatabase.ts"
import { showUndoToast } from "./undoToasts.ts"

/** The loaded objects that pass the test, without duplicates. */
const loadedObjects = (ids: Iterable<string>, test: (object: ObjectRecord) => boolean) =>
  [...new Set(ids)].flatMap(id => {
    const object = loadedObject(id)
    return object && test(object) ? [object] : []
  })

const isTrashed = (object: ObjectRecord): boolean => !isLive(object)

const restored = ({ deletedAt: _trashed, ...object }: ObjectRecord, title: string) => ({
  ...object,
  title,
})

// Moves one object to the trash. The caller shows a failure.

export const trashObject = async (objectId: string): Promise<void> => {
  const object = loadedObject(objectId)
  if (!object || isTrashed(object)) return
  const trashed = { ...object, deletedAt: Date.now() }
  upsertObjects([trashed])
  const { favorites } = outlineStore.getState()
  const unpinned = favorites.includes(objectId) && removeFavorite(objectId)
  await writeChanges([{ before: object, after: trashed }])
  await unpinned
}

interface TrashedObjects {
  readonly ids: readonly string[]
  /** The favourites before the objects went to the trash. */
  readonly favorites: readonly string[]
  /** Whether the objects can still go to the trash. Without it they always can. */
  readonly mayGo?: () => Promise<boolean>
}

const trashChange: DataChangeKind<TrashedObjects & { readonly isTrashed: boolean }> = {
  async move(from, to) {
    if (to.isTrashed) await flushSaves()
    // The user may have restored the objects by hand, or deleted them for good.
    const objects = loadedObjects(to.ids, object => isTrashed(object) !== to.isTrashed)
    const isRefused = to.isTrashed && (await to.mayGo?.()) === false
    if (!objects.length || isRefused) return "noLongerFits"
    if (!to.isTrashed) return (await restoreFromTrash(to.ids, to)).length ? "done" : "notSaved"
    const trashed = await moveToTrash(objects)
    return trashed ? { from: { ...from, ...trashed }, to: { ...to, ...trashed } } : "notSaved"
  },
}

const trashing = (trashed: TrashedObjects) => ({
  kind: trashChange,
  undo: { ...trashed, isTrashed: false },
  redo: { ...trashed, isTrashed: true },
})

export const restoring = (restored: TrashedObjects) => {
  const { kind, undo, redo } = trashing(restored)
  return { kind, undo: redo, redo: undo }
}

/**
 * The step of undo comes first: an undo before everything is written would otherwise take back the
 * last edit of some note.
 */
export const trashUndoably = async (objectId: string): Promise<void> => {
  const { favorites } = outlineStore.getState()
  addDataStep(objectId, trashing({ ids: [objectId], favorites }))
  await trashObject(objectId)
}

/**
 * For a press on something that shows the object and disappears with it: the message offers to undo
 * that.
 */
export const trashWithNotice = async (
  objectId: string,
  message = translate("batchTrash.done", { count: 1 }),
): Promise<void> => {
  const { favorites } = outlineStore.getState()
  showUndoToast({ message, objectId, ...trashing({ ids: [objectId], favorites }) })
  await trashObject(objectId)
}

/** If another object has taken the title meanwhile, the restored one gets a number. */
export const restoreObject = async (objectId: string): Promise<void> => {
  const object = loadedObject(objectId)
  if (!object || !isTrashed(object)) return
  const live = restored(object, uniqueRestoreTitles([object])[0]!)
  await writeChanges([{ before: object, after: live }])
  upsertObjects([live])
}

/**
 * Restores objects by the user's hand, as a step of undo. Users of screen readers are told, since
 * they can't see the objects leave the trash.
 */
export const restoreUndoably = (objectIds: readonly string[]): Promise<void> =>
  waitForStep(restoreByHand(objectIds))

const restoreByHand = async (objectIds: readonly string[]): Promise<void> => {
  const ids = await restoreFromTrash(objectIds)
  const [first] = ids
  if (!first) return
  addDataStep(first, restoring({ ids, favorites: [] }))
  announce(translate("trashPage.restored", { count: ids.length }))
}

export const deleteTrashedObject = async (objectId: string): Promise<void> => {
  const object = loadedObject(objectId)
  if (!object || !isTrashed(object)) return
  await flushSaves()
  await dataStore.deleteObjectForever({ id: objectId })
  forgetObjects([objectId])
}

const forgetObjects = (ids: readonly string[]): void => {
  for (const id of ids) {
    deletedHere.add(id)
    removeObject(id)
  }
}

/** A free title for each object, which no live object and no other one of the list has. */
const uniqueRestoreTitles = (objects: readonly ObjectRecord[]): string[] => {
  const given = { tags: new Set<string>(), others: new Set<string>() }
  return objects.map(object => {
    // The note of a day keeps its name, whatever has taken its place: both soon become one note.
    if (isDatedNote(object)) return object.title
    const [names, find] = isTag(object) ? [given.tags, findTag] : [given.others, findNoteTitled]
    const title = uniqueTitle(object.title, candidate => {
      const holder = find(candidate)
      return names.has(titleKey(candidate)) || (holder !== undefined && holder.id !== object.id)
    })
    names.add(titleKey(title))
    return title
  })
}

// Many objects

/** Why an object can't go to the trash together with others. */
type TrashProtection = "home" | "task" | "today"

export const trashProtection = (
  { id, objectClassId, properties }: ObjectRecord,
  { today, homeId }: { readonly today: string; readonly homeId: string },
): TrashProtection | undefined => {
  if (id === homeId) return "home"
  if (objectClassId === classIds.task) return "task"
  return objectClassId === classIds.dailyNote && properties.date === today ? "today" : undefined
}

/** Null when nothing was trashed. */
export const trashObjects = async (ids: Iterable<string>): Promise<TrashedObjects | null> => {
  await flushSaves()
  const guard = { today: todayString(), homeId: homeObjectId() }
  const objects = loadedObjects(ids, object => isLive(object) && !trashProtection(object, guard))
  return objects.length ? moveToTrash(objects) : null
}

const moveToTrash = async (objects: readonly ObjectRecord[]): Promise<TrashedObjects | null> => {
  const deletedAt = Date.now()
  const changes = objects.map(
    (before): RecordChange => ({
      before,
      after: { ...before, deletedAt },
    }),
  )
  const trashedIds = new Set(objects.map(({ id }) => id))
  const favoritesBefore = outlineStore.getState().favorites
  const favorites = favoritesBefore.filter(id => !trashedIds.has(id))
  const hadFavorites = favorites.length < favoritesBefore.length
  outlineStore.setState(state => {
    const next = state.objects.edit()
    for (const { after } of changes) next.set(after.id, after)
    return { objects: next.finish(), ...(hadFavorites && { favorites }) }
  })
  const written = await saveChanges(changes)
  if (hadFavorites) {
    const unwritten = [...trashedIds].slice(written.length)
    // The favourites may have been read again meanwhile, still with all of these objects.
    const current = outlineStore.getState().favorites.filter(id => !trashedIds.has(id))
    await setFavoritesList(reinsertFavorites(current, favoritesBefore, unwritten))
  }
  return written.length ? { ids: written, favorites: favoritesBefore } : null
}

/**
 * Restores the objects and returns their ids. `favorites` is an earlier list of favourites: objects
 * in it become favourites again.
 */
export const restoreFromTrash = async (
  ids: Iterable<string>,
  { favorites }: { readonly favorites?: readonly string[] } = {},
): Promise<string[]> => {
  const objects = loadedObjects(ids, isTrashed)
  const titles = uniqueRestoreTitles(objects)
  const changes = objects.map(
    (before, index): RecordChange => ({ before, after: restored(before, titles[index]!) }),
  )
  const written: string[] = []
  for (const chunk of chunksOf(changes)) {
    try {
      await writeChanges(chunk)
    } catch (error) {
      showSaveFailure(error)
      break
    }
    upsertObjects(chunk.map(({ after }) => after))
    for (const { after } of chunk) {
      written.push(after.id)
      await takeInReplacement(after)
    }
  }
  if (favorites && written.length) {
    const current = outlineStore.getState().favorites
    const next = reinsertFavorites(current, favorites, written)
    if (next.length !== current.length) await setFavoritesList(next)
  }
  return written
}

export const deleteForever = async (ids: Iterable<string>): Promise<void> => {
  const trashedIds = loadedObjects(ids, isTrashed).map(({ id }) => id)
  if (!trashedIds.length) return
  await flushSaves()
  const chunks = chunksOf(trashedIds)
  for (const [chunksWritten, chunk] of chunks.entries()) {
    try {
      await dataStore.deleteObjectsForever({ ids: chunk })
    } catch (error) {
      showSaveFailure(error)
      const total = trashedIds.length
      const extra = { op: "deleteObjectsForever", total, chunks: chunks.length, chunksWritten }
      reporter.reportError(error, extra)
      return
    }
    forgetObjects(chunk)
  }
}

/**
 * Returns how many objects went to the trash. `skipped` counts further ones that the user had
 * chosen but that can't be trashed.
 */
export const trashWithUndo = (ids: Iterable<string>, skipped = 0): Promise<number> =>
  waitForStep(trashByHand(ids, skipped))

const trashByHand = async (ids: Iterable<string>, skipped: number): Promise<number> => {
  const trashed = await trashObjects(ids)
  if (!trashed) return 0
  const count = trashed.ids.length
  const message = translate("batchTrash.done", { count })
  const tail = skipped > 0 ? translate("batchTrash.skippedTail", { count: skipped }) : ""
  showUndoToast({ message: message + tail, objectId: trashed.ids[0]!, ...trashing(trashed) })
  return count
}
