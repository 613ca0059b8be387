/*
 * Turns the text behind a hash sign into rows of tags, and puts the chosen tag into the document.
 * The query is read as a path, the live tags are ranked against it, and a row for a new tag
 * follows if no tag has that name yet. Choosing a row records its tag as recent, which moves it up
 * among the next suggestions.
 */
import type { EditorView } from "prosemirror-view"
import { resolveTagPath, tagFinder } from "#data/objects/tags.ts"
import { recordRecentTag } from "#data/prefs/recentChoices.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { groupIn, liveOfClass, type Objects } from "#model/objects/objectGroups.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { taggedObjects } from "#model/objects/propertyLinks.ts"
import { rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { isTag, nameKeysOf, objectsCalled } from "#model/titles/objectNames.ts"
import { compareTitlesZh, titleKey } from "#model/titles/titleKeys.ts"
import { insertObjectLink, withCreatedFlag } from "./linkInsertion.ts"
import { closeSuggestions, type SuggestItem, type SuggestItemOf } from "./suggestState.ts"

const limit = 8

const liveTags = (objects: Objects): ObjectRecord[] => [
  ...liveOfClass(objects, classIds.tag).values(),
]

/**
 * The tag list asks this for queries with a blank: one that is long for a tag keeps the list open
 * only while a title or an alias begins with it.
 */
export const beginsTag = (objects: Objects, query: string): boolean => {
  const key = titleKey(query)
  return liveTags(objects).some(tag => {
    const { title, aliases } = nameKeysOf(tag)
    return title.startsWith(key) || aliases.some(alias => alias.startsWith(key))
  })
}

/**
 * Drops blanks around the segments and empty segments, so " a / /b/" becomes "a/b".
 */
const cleanPath = (path: string): string =>
  path
    .split("/")
    .map(segment => segment.trim())
    .filter(Boolean)
    .join("/")

/** Reads a typed path of a tag. Parents that were named by an alias get their titles. */
const readTagPath = (text: string, tags: readonly ObjectRecord[]) => {
  const slash = text.lastIndexOf("/")
  // Without a slash the index is -1. `Math.max` then gives an empty parent, where `slice(0, -1)`
  // would take all but the last letter for one. For "Travel/Ja" the index is 6 and the parent
  // "Travel".
  const parent = cleanPath(text.slice(0, Math.max(0, slash)))
  return {
    /** The title that a new tag would get. */
    path: resolveTagPath(cleanPath(text), tags),
    /** The text to search for. "Travel/" finds all tags below "Travel". */
    typed: parent ? resolveTagPath(`${parent}/${text.slice(slash + 1)}`, tags) : text,
  }
}

export const suggestTags = (
  objects: Objects,
  recentIds: readonly string[],
  query: string,
): SuggestItem[] => {
  const tags = liveTags(objects)
  const tagged = taggedObjects(objects)
  const { path, typed } = readTagPath(query.trim(), tags)
  const isEmpty = titleKey(path) === ""
  const recentRanks = new Map(recentIds.map((id, index) => [id, index]))
  // Tags that weren't used recently share the rank behind the last recent one, so among them the
  // number of uses decides, then the title.
  const recentRank = ({ id }: ObjectRecord) => recentRanks.get(id) ?? recentIds.length
  const usesOf = ({ id }: ObjectRecord) => groupIn(tagged, id).size

  const rows = rankObjectsByTitle(
    tags,
    isEmpty ? "" : typed,
    limit,
    (a, b) => recentRank(a) - recentRank(b) || usesOf(b) - usesOf(a) || compareTitlesZh(a, b),
  ).map(
    ({ object: { id: objectId, title }, alias }): SuggestItem => ({
      kind: "tag",
      objectId,
      title,
      ...(alias !== undefined && { alias }),
    }),
  )
  // Asks the objects and not the rows, because the rows are limited and may lack a tag that
  // exists. An object of another class with the same name doesn't prevent a new tag.
  const isNew = !isEmpty && !objectsCalled(objects, path).some(isTag)
  return isNew ? [...rows, { kind: "newTag", title: path }] : rows
}

/** Replaces the text from the hash sign to the caret by the tag. */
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
