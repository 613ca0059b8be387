import { plainKey } from "../find/searchTerms.ts"
import { classIds } from "../objects/builtinClasses.ts"
import { groupIn, groupObjects, type Objects } from "../objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { straightKey, straightQuotes, titleKey } from "./titleKeys.ts"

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

interface NameKeys {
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

/** The key by which lists find a name: as `titleKey`, and as `plainKey`. */
export const plainNameKey = (name: string): string => {
  const key = titleKey(name)
  const plain = plainKey(key)
  return plain === key ? key : titleKey(plain)
}

const plainKeysByObject = new WeakMap<NameKeys, NameKeys>()

/** One `plainNameKey` for each name; the same record when that changes none. */
export const plainNameKeysOf = (object: ObjectRecord): NameKeys => {
  const keys = nameKeysOf(object)
  let plain = plainKeysByObject.get(keys)
  if (!plain) {
    const title = plainNameKey(keys.title)
    const aliases = keys.aliases.map(plainNameKey)
    const isSame = title === keys.title && aliases.every((alias, at) => alias === keys.aliases[at])
    plain = isSame ? keys : { title, aliases }
    plainKeysByObject.set(keys, plain)
  }
  return plain
}

const byName = groupObjects(object => {
  if (!isLive(object)) return []
  const { title, aliases } = nameKeysOf(object)
  return [title, ...aliases].map(straightQuotes)
})

/** The live objects that have the name as their title or as an alias, tags among them. */
export const objectsCalled = (objects: Objects, name: string): ObjectRecord[] => [
  ...groupIn(byName(objects), straightKey(name)).values(),
]
