import type { EditorView } from "prosemirror-view"
import { resolveTagPath, tagFinder } from "#data/objects/tags.ts"
import { recordRecentTag } from "#data/prefs/recentTags.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { isTag, nameKeysOf } from "#model/titles/objectNames.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { compareTitlesZh } from "#model/titles/titleOrder.ts"
import { titleParentChange } from "#model/titles/titlePaths.ts"
import { insertObjectLink, withCreatedFlag } from "./linkInsertion.ts"
import {
  compareOrders,
  firstOf,
  isNamed,
  matchName,
  type NameMatch,
  type Objects,
  type Order,
  oncePerObjects,
} from "./nameMatches.ts"
import { closeSuggestions, type SuggestItem, type SuggestItemOf } from "./suggestState.ts"

const limit = 8

interface TagUsage {
  /** How many notes carry a tag. */
  readonly usage: ReadonlyMap<string, number>
  readonly tags: readonly ObjectRecord[]
}

const tagPropertyUsage = oncePerObjects((objects): TagUsage => {
  const usage = new Map<string, number>()
  const tags: ObjectRecord[] = []
  for (const object of objects.values()) {
    if (!isLive(object)) continue
    if (isTag(object)) tags.push(object)
    else for (const id of tagsOf(object)) usage.set(id, (usage.get(id) ?? 0) + 1)
  }
  return { usage, tags }
})

export const beginsTag = (objects: Objects, query: string): boolean => {
  const key = titleKey(query)
  return tagPropertyUsage(objects).tags.some(tag => {
    const { title, aliases } = nameKeysOf(tag)
    return title.startsWith(key) || aliases.some(alias => alias.startsWith(key))
  })
}

const cleanPath = (path: string): string =>
  path
    .split("/")
    .map(segment => segment.trim())
    .filter(Boolean)
    .join("/")

/** With the titles of parents that were named by an alias. */
const readTagPath = (text: string, tags: readonly ObjectRecord[]) => {
  const slash = text.lastIndexOf("/")
  const parent = cleanPath(text.slice(0, Math.max(0, slash)))
  return {
    /** What a new tag would be called. */
    path: resolveTagPath(cleanPath(text), tags),
    /** What to look for: "Travel/" asks for all that is under "Travel". */
    typed: parent ? resolveTagPath(`${parent}/${text.slice(slash + 1)}`, tags) : text,
  }
}

const tagNameRank = (name: string, typed: string): number => {
  if (name === typed) return 0
  if (name.startsWith(typed)) return 1
  return titleKey(name.slice(name.lastIndexOf("/") + 1)).startsWith(typed) ? 2 : 3
}

export const suggestTags = (
  objects: Objects,
  recentIds: readonly string[],
  query: string,
): SuggestItem[] => {
  const { usage, tags } = tagPropertyUsage(objects)
  const { path, typed } = readTagPath(query.trim(), tags)
  const newKey = titleKey(path)
  const typedKey = newKey && titleKey(typed)
  const parentRank = titleParentChange(typed)
  const recentRanks = new Map(recentIds.map((id, index) => [id, index]))

  const orderOf = ({ id, title }: ObjectRecord, { key }: NameMatch): Order => [
    typedKey ? tagNameRank(key, typedKey) : 0,
    typedKey ? parentRank(title) : 0,
    recentRanks.get(id) ?? recentIds.length,
    -(usage.get(id) ?? 0),
  ]

  const matches = tags.flatMap(tag => {
    const match = matchName(tag, typedKey)
    return match ? [{ tag, alias: match.alias, order: orderOf(tag, match) }] : []
  })
  const rows = firstOf(
    matches,
    (a, b) => compareOrders(a.order, b.order) || compareTitlesZh(a.tag, b.tag),
    limit,
  ).map(
    ({ tag: { id: objectId, title }, alias }): SuggestItem => ({
      kind: "tag",
      objectId,
      title,
      ...(alias !== undefined && { alias }),
    }),
  )
  const isNew = newKey !== "" && !tags.some(tag => isNamed(tag, newKey))
  return isNew ? [...rows, { kind: "newTag", title: path }] : rows
}

/** Takes the place of everything from the hash sign to the caret. */
export const insertTag = (
  view: EditorView,
  from: number,
  item: SuggestItemOf<"tag" | "newTag">,
): void => {
  const tag = withCreatedFlag(() =>
    item.kind === "tag" ? item.objectId : tagFinder.ensure(item.title),
  )
  closeSuggestions()
  recordRecentTag(tag.id)
  insertObjectLink(view, from, tag)
}
