import { classIds } from "../objects/builtinClasses.ts"
import { groupIn, groupObjects, type Objects } from "../objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { titleKey } from "./titleKeys.ts"

/** Tags have names of their own: a tag may be called like a note. */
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

/** The keys of all names of an object, kept with the record: pickers ask for all of them per key press. */
export const nameKeysOf = (object: ObjectRecord): NameKeys => {
  let keys = keysByObject.get(object)
  if (!keys) {
    keys = { title: titleKey(object.title), aliases: aliasesOf(object).map(titleKey) }
    keysByObject.set(object, keys)
  }
  return keys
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
