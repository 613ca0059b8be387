/**
 * Tags form a tree by their titles: "Travel/Japan" lies under "Travel", and "Travel" is a tag too.
 */

import { objectFromRow } from "#exchange/rowMappers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { isTag, nameKeysOf } from "#model/titles/objectNames.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { titlePathSteps } from "#model/titles/titlePaths.ts"
import { dataStore } from "../store/dataStore.ts"
import { createByHand } from "../undo/creationSteps.ts"
import { createInBackground, persistNewObject } from "./createObject.ts"
import {
  findTag,
  liveObjectsCalled,
  liveObjectsOf,
  requireTitles,
  titlesKnown,
} from "./findObjects.ts"
import { showSaveFailure } from "./recordChanges.ts"

const liveTags = (): ObjectRecord[] => liveObjectsOf(classIds.tag)

/** A parent that is named by an alias gets the title of that tag. */
export const resolveTagPath = (
  path: string,
  tags: readonly ObjectRecord[],
  exceptId?: string,
): string => {
  const segments = path.split("/")
  if (segments.length < 2) return path
  const titles = new Set<string>()
  const titleByAlias = new Map<string, string>()
  for (const tag of tags) {
    const keys = nameKeysOf(tag)
    titles.add(keys.title)
    if (tag.id === exceptId) continue
    for (const key of keys.aliases) {
      if (!titleByAlias.has(key)) titleByAlias.set(key, tag.title)
    }
  }
  const [first, ...further] = segments.slice(0, -1)
  const resolve = (prefix: string) => {
    const key = titleKey(prefix)
    return titles.has(key) ? prefix : (titleByAlias.get(key) ?? prefix)
  }
  const parent = further.reduce(
    (prefix, segment) => resolve(`${prefix}/${segment}`),
    resolve(first!),
  )
  return `${parent}/${segments.at(-1)}`
}

/** A title as the user typed it becomes the one to store. */
export const tagPath = (title: string, exceptId?: string): string => {
  const segments = title.split("/").map(segment => segment.trim())
  return resolveTagPath(segments.filter(Boolean).join("/"), liveTags(), exceptId)
}

/** The tags above a title, from the top down: "a" and "a/b" for "a/b/c". */
export const tagParentPaths = (title: string): string[] =>
  titlePathSteps(title)
    .slice(0, -1)
    .map(step => step.path)

const tagPathTaken = (path: string): boolean => liveObjectsCalled(path, true).length > 0

const newTag = (title: string): ObjectRecord => newObjectRecord(title, classIds.tag)

/** Returns how many tags were created. */
const createMissingTags = async (paths: readonly string[]): Promise<number> => {
  let created = 0
  for (const path of paths) {
    if (tagPathTaken(path)) continue
    await persistNewObject(newTag(path))
    created++
  }
  return created
}

export const createParentTags = async (path: string): Promise<void> => {
  await createMissingTags(tagParentPaths(path))
}

/** The tag with this title, found or newly made as a step of undo. */
export const ensureTag = async (title: string): Promise<ObjectRecord> => {
  await titlesKnown()
  const path = tagPath(title)
  if (!findTag(path)) await createParentTags(path)
  // Another caller may have created the tag meanwhile.
  const found = findTag(path)
  if (found) return found
  const tag = newTag(path)
  await createByHand(tag)
  return tag
}

/**
 * How writers of text find tags: the id is answered at once, and a new tag is written in the
 * background.
 */
export const tagFinder = {
  find: (title: string): string | undefined => findTag(tagPath(title))?.id,
  ensure: (title: string): string => {
    const path = tagPath(title)
    const found = findTag(path)
    if (found) return found.id
    requireTitles()
    createParentTags(path).catch(showSaveFailure)
    return createInBackground(newTag(path))
  },
}

let parentsEnsured: Promise<number> | null = null

/** Creates all missing parent tags of the space, once per page. */
export const ensureTagParents = (): Promise<number> => {
  parentsEnsured ??= createMissingParents().catch(error => {
    parentsEnsured = null
    throw error
  })
  return parentsEnsured
}

const createMissingParents = async (): Promise<number> => {
  await dataStore.caughtUp()
  const { objects: rows } = await dataStore.listObjects()
  const stored = rows.map(objectFromRow).filter(object => isTag(object) && isLive(object))
  const storedKeys = new Set(
    stored.flatMap(tag => [nameKeysOf(tag).title, ...nameKeysOf(tag).aliases]),
  )
  const missing = new Map<string, string>()
  for (const tag of [...stored, ...liveTags()]) {
    for (const path of tagParentPaths(tag.title)) {
      const key = titleKey(path)
      if (!storedKeys.has(key) && !tagPathTaken(path)) missing.set(key, path)
    }
  }
  const depth = (path: string) => titlePathSteps(path).length
  return createMissingTags([...missing.values()].sort((a, b) => depth(a) - depth(b)))
}
