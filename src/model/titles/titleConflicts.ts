import { groupBy } from "#shared/lib/groupBy.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { aliasesOf, isTag, nameKeysOf } from "./objectNames.ts"
import { normalizeTitle, parseAliases, titleKey } from "./titleKeys.ts"

/** A name that would lead to two things, or twice to the same one. */
export interface TitleConflict {
  /**
   * `title`, `alias`: another object has the name. `duplicate`: an alias of the object itself
   * repeats it. `selfTitle`: it is the object's own title.
   */
  readonly kind: "title" | "alias" | "duplicate" | "selfTitle"
  readonly name: string
  readonly objectId: string
  /** The title of that object. */
  readonly title: string
}

type Named = Pick<ObjectRecord, "id" | "objectClassId">

/** The live objects that already have the name. */
export const titleClashes = (
  name: string,
  object: Named,
  objects: Iterable<ObjectRecord>,
): TitleConflict[] => {
  const key = titleKey(name)
  if (key === "") return []
  const conflicts: TitleConflict[] = []
  for (const other of objects) {
    if (other.id === object.id || !isLive(other) || isTag(other) !== isTag(object)) continue
    const keys = nameKeysOf(other)
    const kind = keys.title === key ? "title" : keys.aliases.includes(key) ? "alias" : null
    if (kind) conflicts.push({ kind, name, objectId: other.id, title: other.title })
  }
  return conflicts
}

const ownConflict = (
  kind: "duplicate" | "selfTitle",
  name: string,
  object: Pick<ObjectRecord, "id" | "title">,
): TitleConflict => ({ kind, name, objectId: object.id, title: object.title })

/** The conflicts that keep an object from being written. Names that it already had aren't checked again. */
export const titleConflicts = (
  before: ObjectRecord | null | undefined,
  after: ObjectRecord,
  objects: Iterable<ObjectRecord>,
): TitleConflict[] => {
  if ((before && !isLive(before)) || !isLive(after)) return []
  const others = [...objects]
  const isRenamed = !before || normalizeTitle(before.title) !== normalizeTitle(after.title)
  const conflicts = isRenamed ? titleClashes(after.title, after, others) : []
  const had = new Map<string, number>()
  for (const key of before ? nameKeysOf(before).aliases : []) had.set(key, (had.get(key) ?? 0) + 1)
  const seen = new Map<string, number>()
  for (const alias of aliasesOf(after)) {
    const key = titleKey(alias)
    const count = (seen.get(key) ?? 0) + 1
    seen.set(key, count)
    if (count <= (had.get(key) ?? 0)) continue
    if (count > 1) conflicts.push(ownConflict("duplicate", alias, after))
    if (key === titleKey(after.title)) conflicts.push(ownConflict("selfTitle", alias, after))
    conflicts.push(...titleClashes(alias, after, others))
  }
  return conflicts
}

/** Checks the text typed for one alias, or for a new one when `replaced` is null. */
export const aliasEditConflicts = (
  object: ObjectRecord,
  replaced: string | null,
  text: string,
  objects: Iterable<ObjectRecord>,
): TitleConflict[] => {
  const others = [...objects]
  const taken = new Set(
    aliasesOf(object)
      .filter(alias => alias !== replaced)
      .map(titleKey),
  )
  return (parseAliases(text) ?? []).flatMap(alias => {
    const key = titleKey(alias)
    if (taken.has(key)) return [ownConflict("duplicate", alias, object)]
    taken.add(key)
    // The user only changes the spelling of the alias.
    if (replaced !== null && key === titleKey(replaced)) return []
    if (key === titleKey(object.title)) return [ownConflict("selfTitle", alias, object)]
    return titleClashes(alias, object, others)
  })
}

/** The live objects that share a title within their group. */
export const duplicateTitleGroups = <T extends ObjectRecord>(
  objects: Iterable<T>,
  groupOf: (object: T) => unknown,
): T[][] => {
  const groups = groupBy(
    [...objects].filter(isLive),
    object => `${String(groupOf(object))}:${nameKeysOf(object).title}`,
  )
  return [...groups.values()].filter(group => group.length > 1)
}
