/*
 * Answers a search with matching titles, matching blocks and an offer to create a concept. Titles
 * are ranked from the notes in the store, while blocks come from the server and are then checked
 * against the store. The server is asked first and the titles are ranked after its reply, so both
 * parts see nearly the same state. A failed request leaves the blocks empty and the rest intact.
 */
import type { ServerHit } from "#data/api/readEndpoints.ts"
import { findNote, liveObjects } from "#data/objects/findObjects.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { classifyNewTitle } from "#editor/menus/newTitleClasses.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { rankObjectsByTitle } from "#model/titles/objectNames.ts"
import { newestFirst } from "../records/listedNotes.ts"
import { classKind, shellObjectSummary } from "../records/shellObjectSummary.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"

const limits = { objects: 30, blocks: 100 } as const

type Order = "best" | "updated"

/**
 * No kind means no restriction.
 */
const isOfKind =
  (kind: string) =>
  ({ objectClassId }: ObjectRecord): boolean =>
    !kind || classKind(objectClassId) === kind

const objectTitleRanking = (query: string, kind: string, order: Order) => {
  // Sorting by date needs every match, since a cut by rank could lose the newest note. Of 50
  // matches, all are sorted and the first 30 stay.
  const all = order === "updated"
  const ranked = rankObjectsByTitle(
    liveObjects().filter(isOfKind(kind)),
    query,
    all ? Number.POSITIVE_INFINITY : limits.objects,
  ).map(({ object }) => object)
  return (all ? ranked.sort(newestFirst).slice(0, limits.objects) : ranked).map(shellObjectSummary)
}

/**
 * Shows links under the present titles of their notes, and uses the plain text of the hit if the
 * content can't be read.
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
  // The titles are still worth showing when the server can't be asked.
  const { rows } = await dataStore
    .searchBlocks({ query, limit: limits.blocks })
    .catch(() => ({ rows: [] }))
  const { objects } = outlineStore.getState()
  // Rows whose note is unknown, in the trash or of another kind are dropped after the limit of 100
  // was applied, so fewer may remain.
  const hits = rows.flatMap(row => {
    const object = objects.get(row.object_id)
    return object && isLive(object) && isOfKind(kind)(object) ? [{ row, object }] : []
  })
  if (order === "updated") hits.sort((a, b) => newestFirst(a.object, b.object))
  return hits.map(({ row, object }) => ({
    id: row.id,
    objectId: object.id,
    title: object.title,
    text: hitText(row),
  }))
}

/** What could be made of the text when there is no such note. */
const conceptCreateOption = (query: string) => {
  const { title, direct } = classifyNewTitle(query)
  const [classId] = direct
  // No offer is made if a note has this title or if another class comes first for it.
  if (classId !== classIds.concept || findNote(title)) return null
  return { title, classId, label: translate("searchDialog.createConceptValue", { v0: title }) }
}

export const shellSearch = async ({ query: text, scope, kind: kindWord, sort }: CallArguments) => {
  const query = textArgument(text).trim()
  // Blank input gets an empty answer without a request.
  if (!query) return { objects: [], blocks: [], create: null }
  const kind = textArgument(kindWord)
  const order = sort === "updated" ? sort : "best"
  // Only the scope "title" skips the server; an unknown scope searches titles and blocks.
  const blocks = scope === "title" ? [] : await findBlocks(query, kind, order)
  return {
    objects: scope === "body" ? [] : objectTitleRanking(query, kind, order),
    blocks,
    create: conceptCreateOption(query),
  }
}
