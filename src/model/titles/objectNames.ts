import { classIds } from "../objects/builtinClasses.ts"
import { groupIn, groupObjects, type Objects } from "../objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { straightKey, straightQuotes, titleKey, withoutAccents } from "./titleKeys.ts"
import { splitTitleParent } from "./titlePaths.ts"

/** Names of tags are compared only among tags: a tag may be called like a note. */
export const isTag = (object: Pick<ObjectRecord, "objectClassId">): boolean =>
  object.objectClassId === classIds.tag

/** Stored data may hold anything under `aliases`. */
export const aliasesOf = (object: Pick<ObjectRecord, "properties">): readonly string[] => {
  const aliases: unknown = object.properties.aliases
  if (!Array.isArray(aliases)) return []
  return aliases.every(alias => typeof alias === "string")
    ? aliases
    : aliases.filter(alias => typeof alias === "string")
}

export interface NameKeys {
  readonly title: string
  /** One key for each of `aliasesOf`. */
  readonly aliases: readonly string[]
}

const keysByObject = new WeakMap<ObjectRecord, NameKeys>()

/**
 * The keys of all names of an object, cached with the record: pickers ask for those of all
 * objects at every key press.
 */
export const nameKeysOf = (object: ObjectRecord): NameKeys => {
  let keys = keysByObject.get(object)
  if (!keys) {
    keys = { title: titleKey(object.title), aliases: aliasesOf(object).map(titleKey) }
    keysByObject.set(object, keys)
  }
  return keys
}

const plainKeysByObject = new WeakMap<NameKeys, NameKeys>()

/** The keys without accents; the same record when there are none. */
export const plainNameKeysOf = (object: ObjectRecord): NameKeys => {
  const keys = nameKeysOf(object)
  let plain = plainKeysByObject.get(keys)
  if (!plain) {
    const title = withoutAccents(keys.title)
    const aliases = keys.aliases.map(withoutAccents)
    const isSame = title === keys.title && aliases.every((alias, at) => alias === keys.aliases[at])
    plain = isSame ? keys : { title, aliases }
    plainKeysByObject.set(keys, plain)
  }
  return plain
}

const byName = groupObjects(object => {
  if (!isLive(object)) return []
  const { title, aliases } = nameKeysOf(object)
  return [title, ...aliases]
})

/** The live objects that have the name as their title or as an alias, tags among them. */
export const objectsCalled = (objects: Objects, name: string): ObjectRecord[] => [
  ...groupIn(byName(objects), titleKey(name)).values(),
]

const byLastPart = groupObjects(object => {
  if (!isLive(object) || isTag(object)) return []
  const { parent, leaf } = splitTitleParent(object.title)
  return parent ? [titleKey(leaf)] : []
})

/** The live notes whose title is a path that ends in the name, as "Places/Rome" for "Rome". */
export const notesEndingIn = (objects: Objects, name: string): ObjectRecord[] => [
  ...groupIn(byLastPart(objects), titleKey(name)).values(),
]

const quotes = /['"]/

const byQuotedName = groupObjects(object => {
  if (!isLive(object)) return []
  const { title, aliases } = nameKeysOf(object)
  return [title, ...aliases].map(straightQuotes).filter(name => quotes.test(name))
})

/**
 * The objects whose names differ from this one at most in their kind of quotation marks. None if
 * the name has no such marks.
 */
export const objectsQuotedAs = (objects: Objects, name: string): ObjectRecord[] => {
  const key = straightKey(name)
  return quotes.test(key) ? [...groupIn(byQuotedName(objects), key).values()] : []
}
