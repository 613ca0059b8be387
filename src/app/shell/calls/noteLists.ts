/**
 * Lists that the native shells draw: notes, favourites, recent notes, tags, types and search
 * results.
 */

import { tagUsage, tagUsageSummary } from "#collections/tags/tagUsage.ts"
import { recentIds, recentVisitsStore } from "#core/navigation/notes/recentVisits.ts"
import type { ServerHit } from "#data/api/readEndpoints.ts"
import { findNote, liveObjects, liveObjectsOf } from "#data/objects/findObjects.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { classifyNewTitle } from "#editor/menus/newTitleClasses.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds, pinnedClasses } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { compareTitlesZh } from "#model/titles/titleKeys.ts"
import { countByClass, sidebarTypeOrder, sidebarTypes } from "../../frame/sidebar/TypeSection.tsx"
import {
  type ClassChoice,
  classChoice,
  classKind,
  listedNotes,
  newestFirst,
  type ShellObjectSummary,
  shellObjectSummary,
} from "../shellObjects.ts"
import { type CallArguments, countArgument, textArgument } from "./callArguments.ts"

/**
 * Keeps the order of the ids. Those that are unknown or in the trash are left out, so the result
 * can be shorter than the input.
 */
const summariesOf = (ids: readonly string[]): ShellObjectSummary[] => {
  const { objects } = outlineStore.getState()
  return ids.flatMap(id => {
    const object = objects.get(id)
    return object && isLive(object) ? [shellObjectSummary(object)] : []
  })
}

/**
 * Without a tag or a type this is the general list of notes. With either one, all objects are
 * searched, which is how tag objects can be listed by their class. If both are given, the tag
 * decides and the type is ignored.
 */
const candidates = ({ tagId, classId }: CallArguments): ObjectRecord[] => {
  const objects = [...outlineStore.getState().objects.values()]
  const tag = textArgument(tagId)
  const type = textArgument(classId)
  if (!tag && !type) return listedNotes(objects)
  const fits = (object: ObjectRecord) =>
    tag ? tagsOf(object).includes(tag) : object.objectClassId === type
  // The store also holds objects in the trash, so they have to be excluded here.
  return objects.filter(object => isLive(object) && fits(object))
}

/**
 * Filters and sorts before it cuts out the page, so that consecutive pages fit together. The total
 * counts every match, not just the rows returned.
 */
export const listNotesForShell = (args: CallArguments) => {
  const kind = textArgument(args.kind)
  const found = candidates(args)
    .filter(({ objectClassId }) => !kind || classKind(objectClassId) === kind)
    .sort(args.sort === "title" ? compareTitlesZh : newestFirst)
  const offset = countArgument(args.offset, 0)
  // For the notes b, c, a, an offset of 1 and a limit of 1 give the row c and a total of 3. A
  // limit of 0 gives no rows but still the total.
  const rows = found.slice(offset, offset + countArgument(args.limit, 100)).map(shellObjectSummary)
  return { total: found.length, rows }
}

export const listFavorites = () => summariesOf(outlineStore.getState().favorites)

const recentCount = 50

export const listRecent = ({ mode }: CallArguments) => {
  const { objects, redirects } = outlineStore.getState()
  const { visits } = recentVisitsStore.getState()
  // Any mode other than "modified" is treated as "viewed".
  const ids = recentIds(
    mode === "modified" ? mode : "viewed",
    visits,
    objects,
    redirects,
    recentCount,
  )
  return summariesOf(ids)
}

export const tagCounts = async () => {
  // If the query fails, only notes that have the tag as a property are counted.
  const { rows } = await dataStore.tagRefs().catch(() => ({ rows: [] }))
  // Read after the wait, so the counts rest on the notes as they are once the query has answered.
  const { objects } = outlineStore.getState()
  const usage = tagUsage(rows)
  // Tags that no note uses stay in the list with a count of 0. The highest count comes first, and
  // equal counts are ordered by title.
  return liveObjectsOf(classIds.tag)
    .map(({ id, title }) => ({ id, title, count: tagUsageSummary(usage, [id], objects).notes }))
    .sort((a, b) => b.count - a.count || compareTitlesZh(a, b))
}

/**
 * Follows the order of the sidebar. A type in that order without any notes is listed with 0.
 */
export const typeCounts = (): (ClassChoice & { kind: string; count: number })[] => {
  const counts = countByClass(outlineStore.getState().objects)
  return sidebarTypeOrder(sidebarTypes(), counts, pinnedClasses).map(id => ({
    ...classChoice(id),
    kind: classKind(id),
    count: counts.get(id) ?? 0,
  }))
}

// Search

const limits = { objects: 30, blocks: 100 } as const

type Order = "best" | "updated"

/**
 * An empty kind lets every object through. The kind is bound first so that the result can be
 * passed to filter.
 */
const isOfKind =
  (kind: string) =>
  ({ objectClassId }: ObjectRecord): boolean =>
    !kind || classKind(objectClassId) === kind

/**
 * For "best" the ranking itself stops at the limit. For "updated" it must return every match,
 * because the newest note may rank below the first 30. With 40 matches, all 40 are sorted by date
 * and then 30 are kept.
 */
const objectTitleRanking = (query: string, kind: string, order: Order) => {
  const all = order === "updated"
  const ranked = rankObjectsByTitle(
    liveObjects().filter(isOfKind(kind)),
    query,
    all ? Number.POSITIVE_INFINITY : limits.objects,
  ).map(({ object }) => object)
  // Sorting in place is harmless because map has just made this array.
  return (all ? ranked.sort(newestFirst).slice(0, limits.objects) : ranked).map(shellObjectSummary)
}

/**
 * Builds the text from the stored content with the present titles of linked notes. Content that
 * can't be read falls back to the text that came with the hit.
 */
const hitText = ({ content, text }: ServerHit): string => {
  const { objects } = outlineStore.getState()
  try {
    return contentDisplayText(readStoredContent(content), id => objects.get(id)?.title)
  } catch {
    return text
  }
}

const findBlocks = async (query: string, kind: string, order: Order) => {
  // If the server can't be asked, the matching titles are shown alone.
  const { rows } = await dataStore
    .searchBlocks({ query, limit: limits.blocks })
    .catch(() => ({ rows: [] }))
  const { objects } = outlineStore.getState()
  // The request carries no kind, so the kind is applied to the rows that come back, along with the
  // check for missing and trashed notes. If 20 of 100 rows fit, 20 are shown.
  const hits = rows.flatMap(row => {
    const object = objects.get(row.object_id)
    return object && isLive(object) && isOfKind(kind)(object) ? [{ row, object }] : []
  })
  // The sort is stable, so hits in the same note keep the order in which the server sent them.
  if (order === "updated") hits.sort((a, b) => newestFirst(a.object, b.object))
  return hits.map(({ row, object }) => ({
    id: row.id,
    objectId: object.id,
    title: object.title,
    text: hitText(row),
  }))
}

/** The offer to create a note with the searched text as its title, if there is none. */
const conceptCreateOption = (query: string) => {
  const { title, direct } = classifyNewTitle(query)
  const [classId] = direct
  // Only a title whose first direct class is the concept gets an offer. An empty list of classes
  // leaves classId undefined and ends here too.
  if (classId !== classIds.concept || findNote(title)) return null
  return { title, classId, label: translate("searchDialog.createConceptValue", { v0: title }) }
}

export const shellSearch = async ({ query: text, scope, kind: kindWord, sort }: CallArguments) => {
  const query = textArgument(text).trim()
  // A query of nothing but spaces is answered without asking the server.
  if (!query) return { objects: [], blocks: [], create: null }
  const kind = textArgument(kindWord)
  const order = sort === "updated" ? sort : "best"
  // The scope "title" saves the request and "body" leaves out the titles; any other value searches
  // both. The titles are ranked after this wait, so they reflect the store at that time.
  const blocks = scope === "title" ? [] : await findBlocks(query, kind, order)
  return {
    objects: scope === "body" ? [] : objectTitleRanking(query, kind, order),
    blocks,
    create: conceptCreateOption(query),
  }
}
