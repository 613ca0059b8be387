import { isRecord } from "#shared/lib/isRecord.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { type Block, objectParts, treeKey } from "../blocks/block.ts"
import { contentRefs } from "../content/contentText.ts"
import { classIds, mergeRuleOf } from "../objects/builtinClasses.ts"
import { taskCompletedProperty, taskRelatedProperty } from "../objects/builtinProperties.ts"
import {
  isLive,
  type ObjectProperties,
  type ObjectRecord,
  type StoreSnapshot,
} from "../objects/objectRecord.ts"
import { iterationDays, linkedIdsOf, tagsOf } from "../objects/propertyValues.ts"
import { aliasesOf } from "../titles/objectNames.ts"
import { type TitleConflict, titleClashes } from "../titles/titleConflicts.ts"
import { normalizeTitle, titleKey } from "../titles/titleKeys.ts"

/** What the user decided before a merge. */
export interface MergeChoices {
  /** Whose value to keep, by the key of a conflicting property. */
  readonly properties: Readonly<Record<string, "source" | "target">>
  readonly omitAliases: readonly string[]
  /** Embeds between the two objects may become plain links. */
  readonly convertEmbeds: boolean
}

export const defaultMergeChoices: MergeChoices = {
  properties: {},
  omitAliases: [],
  convertEmbeds: false,
}

interface PropertyConflict {
  readonly key: string
  readonly source: unknown
  readonly target: unknown
}

/** What a merge will do, and what has to be decided before it. */
export interface MergePlan {
  readonly source: ObjectRecord
  readonly target: ObjectRecord
  /** The names that the target will have beside its title. */
  readonly aliases: readonly string[]
  /** The aliases that other objects have as well. */
  readonly aliasConflicts: readonly TitleConflict[]
  /** The target's properties after the merge, with its own value wherever there is a conflict. */
  readonly properties: ObjectProperties
  readonly conflicts: readonly PropertyConflict[]
  /** Blocks of either object that embed one of the two. */
  readonly embeds: readonly string[]
  /** How many objects are tagged with the source. */
  readonly tagged: number
}

export const canMerge = (
  a: ObjectRecord | null | undefined,
  b: ObjectRecord | null | undefined,
): boolean => {
  if (!a || !b || a.id === b.id || !isLive(a) || !isLive(b)) return false
  const rule = mergeRuleOf(a.objectClassId)
  if (rule === "sameType") return a.objectClassId === b.objectClassId
  return rule === "writing" && mergeRuleOf(b.objectClassId) === "writing"
}

/**
 * Whether menus offer to merge the object. Tasks and dated notes are only merged after a conflict
 * of names.
 */
export const offersMerge = ({ objectClassId }: Pick<ObjectRecord, "objectClassId">): boolean =>
  mergeRuleOf(objectClassId) === "writing" || objectClassId === classIds.tag

/** The names to compare by, without what people write differently: punctuation, symbols and spaces. */
const matchKeys = (object: ObjectRecord): string[] =>
  [object.title, ...aliasesOf(object)]
    .map(name => normalizeTitle(name).replace(/[\p{P}\p{S}\s]/gu, ""))
    .filter(key => [...key].length >= 2)

/** The objects that most likely mean the same thing, best first. */
export const mergeCandidates = (
  objects: Iterable<ObjectRecord>,
  object: ObjectRecord,
  limit = 5,
): ObjectRecord[] => {
  const own = matchKeys(object)
  if (!own.length) return []
  const scoreOf = (other: ObjectRecord): number => {
    const keys = matchKeys(other)
    if (keys.some(key => own.includes(key))) return 2
    return keys.some(key => own.some(mine => key.includes(mine) || mine.includes(key))) ? 1 : 0
  }
  return [...objects]
    .filter(other => canMerge(object, other))
    .map(other => ({ other, score: scoreOf(other) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || b.other.lastUpdated - a.other.lastUpdated)
    .slice(0, limit)
    .map(({ other }) => other)
}

/** Null when the two cannot be merged. */
export const planMerge = (
  snapshot: StoreSnapshot,
  sourceId: string,
  targetId: string,
): MergePlan | null => {
  const source = snapshot.objects.get(sourceId)
  const target = snapshot.objects.get(targetId)
  if (!source || !target || !canMerge(source, target)) return null
  const aliases = mergedAliases(source, target)
  const others = [...snapshot.objects.values()].filter(object => object.id !== sourceId)
  return {
    source,
    target,
    aliases,
    aliasConflicts: aliases.flatMap(alias => titleClashes(alias, target, others)),
    ...mergedProperties(source, target),
    embeds: embedsBetween(snapshot, source, target),
    tagged: others.filter(object => tagsOf(object).includes(sourceId)).length,
  }
}

const mergedAliases = (source: ObjectRecord, target: ObjectRecord): string[] => {
  const taken = new Set([titleKey(target.title)])
  return [...aliasesOf(target), ...aliasesOf(source), source.title].filter(name => {
    const key = titleKey(name)
    if (key === "" || taken.has(key)) return false
    taken.add(key)
    return true
  })
}

const isBlank = (value: unknown): boolean =>
  value == null || value === "" || (Array.isArray(value) && value.length === 0)

type PropertyRule = (source: ObjectRecord, target: ObjectRecord, key: string) => unknown

const targetValue: PropertyRule = (_, target, key) => target.properties[key]

/** Properties that merge in their own way; undefined leaves the property out. */
const propertyRules: ReadonlyMap<string, PropertyRule> = new Map([
  // Names and tags are merged by rules of their own, outside of the properties.
  ["aliases", targetValue],
  ["tags", targetValue],
  [taskCompletedProperty.id, targetValue],
  ["seriesStart", targetValue],
  [
    "mergeCandidate",
    (source, { id, properties: { mergeCandidate } }) =>
      mergeCandidate === source.id || mergeCandidate === id ? undefined : mergeCandidate,
  ],
  [
    "iteration",
    (source, target) => {
      const days = [source, target].flatMap(({ properties }) => iterationDays(properties))
      return iterationDays({ iteration: days })
    },
  ],
  [
    taskRelatedProperty.id,
    (source, target) => {
      const ids = [target, source].flatMap(({ properties }) =>
        linkedIdsOf(properties, taskRelatedProperty),
      )
      const others = new Set(ids.filter(id => id !== source.id && id !== target.id))
      return others.size ? [...others] : undefined
    },
  ],
])

const mergedProperties = (
  source: ObjectRecord,
  target: ObjectRecord,
): Pick<MergePlan, "properties" | "conflicts"> => {
  const properties: Record<string, unknown> = { ...target.properties }
  const conflicts: PropertyConflict[] = []
  for (const key of new Set([source, target].flatMap(object => Object.keys(object.properties)))) {
    const theirs = source.properties[key]
    const ours = target.properties[key]
    const rule = propertyRules.get(key)
    if (rule) {
      properties[key] = rule(source, target, key)
      if (properties[key] === undefined) delete properties[key]
    } else if (isBlank(ours) && !isBlank(theirs)) properties[key] = theirs
    else if (!isBlank(theirs) && !sameValue(theirs, ours)) {
      conflicts.push({ key, source: theirs, target: ours })
    }
  }
  return { properties, conflicts }
}

const embedsBetween = (
  { trees }: StoreSnapshot,
  source: ObjectRecord,
  target: ObjectRecord,
): string[] => {
  const blocks = [source, target].flatMap(({ id }) =>
    objectParts.flatMap(part => [...(trees.get(treeKey(id, part))?.blocks.values() ?? [])]),
  )
  const links = ({ content }: Block) => contentRefs(content).objects
  return blocks
    .filter(block => block.kind === "embed")
    .filter(block => links(block).some(id => id === source.id || id === target.id))
    .map(block => block.id)
}

const isMap = (value: unknown): value is ReadonlyMap<unknown, unknown> =>
  value instanceof Map || value instanceof PersistentMap

/** Whether two rows, records or outlines hold the same data. Times of change don't count. */
export const sameBlockData = (a: unknown, b: unknown): boolean => {
  if (a === b) return true
  if (isMap(a) && isMap(b)) {
    return a.size === b.size && [...a].every(([key, value]) => sameBlockData(value, b.get(key)))
  }
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => sameBlockData(item, b[index]))
  }
  if (!isRecord(a) || !isRecord(b) || isMap(a) || isMap(b)) return false
  const names = new Set([...Object.keys(a), ...Object.keys(b)])
  names.delete("lastUpdated")
  return [...names].every(name => sameBlockData(a[name], b[name]))
}
