/**
 * A name means the object whose title or alias is exactly that, upper and lower case and the kind of quotation
 * mark aside. Tags have names of their own: a tag and a note may be called the same.
 */
import { AppError } from "#model/errors/appError.ts"
import { liveOfClass } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { isTag, objectsCalled } from "#model/titles/objectNames.ts"
import { normalizeTitle, straightKey } from "#model/titles/titleKeys.ts"

/** False while only today's page is loaded: another object may then have any title. */
export const areTitlesKnown = (): boolean => outlineStore.getState().savingWhileLoading === null

export const titlesKnown = (): Promise<void> =>
  new Promise(resolve => onceState(outlineStore, areTitlesKnown, resolve))

/**
 * Throws while titles aren't known, for callers that can't wait. What they read stays plain text.
 */
export const requireTitles = (): void => {
  if (!areTitlesKnown()) throw new AppError("errors.notesBeingRead")
}

export const loadedObject = (id: string): ObjectRecord | undefined =>
  outlineStore.getState().objects.get(id)

/** The object of a link, also when it was merged into another one since. */
const linkedObject = (id: string): ObjectRecord | undefined =>
  loadedObject(resolveRedirect(id, outlineStore.getState().redirects))

/** What the writers of Markdown ask about the objects of links. */
export const markdownLookups = {
  objectTitle: (id: string): string => linkedObject(id)?.title ?? id,
  isTag: (id: string): boolean => {
    const object = linkedObject(id)
    return object !== undefined && isTag(object)
  },
}

/** Faster than a search of all objects: the store keeps them by class. */
export const liveObjectsOf = (classId: string): ObjectRecord[] => [
  ...liveOfClass(outlineStore.getState().objects, classId).values(),
]

export const liveObjects = (): ObjectRecord[] =>
  [...outlineStore.getState().objects.values()].filter(isLive)

/** By title or alias. */
export const liveObjectsCalled = (name: string, tags: boolean): ObjectRecord[] =>
  objectsCalled(outlineStore.getState().objects, name).filter(object => isTag(object) === tags)

/** A title that is spelled the same wins over one that only has the same key. */
const titledAmong = (called: readonly ObjectRecord[], title: string): ObjectRecord | undefined => {
  const [key, normal] = [straightKey(title), normalizeTitle(title)]
  const found = called.filter(object => straightKey(object.title) === key)
  return found.find(object => normalizeTitle(object.title) === normal) ?? found[0]
}

export const findNoteTitled = (title: string): ObjectRecord | undefined =>
  titledAmong(liveObjectsCalled(title, false), title)

/** By title, else by an alias that no second object has. */
const findNamed = (name: string, tags: boolean): ObjectRecord | undefined => {
  const called = liveObjectsCalled(name, tags)
  return titledAmong(called, name) ?? (called.length === 1 ? called[0] : undefined)
}

export const findTag = (title: string): ObjectRecord | undefined => findNamed(title, true)

/** The note that a written link means, whose title or alias is exactly the name. */
export const findNote = (name: string): ObjectRecord | undefined => findNamed(name, false)
