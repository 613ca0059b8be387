/** Finds blocks to refer to: first those of the open note, then those on the server. */

import { createDebouncedSearch, toastSearchFailure } from "#data/api/debouncedSearch.ts"
import { type ServerHit, searchBlocks } from "#data/api/readEndpoints.ts"
import { objectParts, treeKey } from "#model/blocks/block.ts"
import { contentSearchText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { plainKey, textFinder } from "#model/find/searchTerms.ts"
import { currentPane, type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { highlightedRow } from "./highlightedRow.ts"
import { type SuggestItemOf, suggestMenuState, whenSuggestionsClose } from "./suggestState.ts"

type BlockItem = SuggestItemOf<"block">

const limit = 10

/** The block with the caret, which can't refer to itself. */
let editedId: string | null = null

/** The text of a block with the titles of linked notes, as the reference will show it. */
const textOf = (content: InlineContent): string =>
  contentSearchText(content, id => outlineStore.getState().objects.get(id)?.title)

/** Puts blocks that contain the typed text before those that have only its words. */
const wholeFirst = (items: readonly BlockItem[], query: string): readonly BlockItem[] => {
  const typed = plainKey(query)
  const whole = new Set(items.filter(({ text }) => plainKey(text).includes(typed)))
  return [...whole, ...items.filter(item => !whole.has(item))]
}

/** The matching blocks in all loaded parts of the note. */
const blocksOfNote = ({ objectId }: ResolvedPane, query: string): BlockItem[] => {
  const isFound = textFinder(query)
  const { objects, trees } = outlineStore.getState()
  const objectTitle = objects.get(objectId)?.title ?? ""
  const found: { item: BlockItem; time: number }[] = []
  const blocks = objectParts.flatMap(part => [
    ...(trees.get(treeKey(objectId, part))?.blocks.values() ?? []),
  ])
  for (const { id: blockId, content, lastUpdated: time } of blocks) {
    const text = textOf(content)
    if (blockId === editedId || !isFound(text)) continue
    found.push({ item: { kind: "block", blockId, objectId, text, objectTitle }, time })
  }
  return found.sort((a, b) => b.time - a.time).map(({ item }) => item)
}

const blockOfHit = ({ id, object_id, content: json, title }: ServerHit): BlockItem => {
  const content = readStoredContent(json)
  return {
    kind: "block",
    blockId: id,
    objectId: object_id,
    text: textOf(content),
    content,
    objectTitle: title ?? "",
  }
}

const showFound = (hits: readonly ServerHit[], query: string): void => {
  const { open, kind, query: typed, items: shown, index } = suggestMenuState.getState()
  const outline = outlineStore.getState()
  const pane = resolvePane(outline, currentPane(outline))
  if (!open || kind !== "block" || typed.trim() !== query || !pane) return
  // The open note can have changes that the server doesn't know yet.
  const elsewhere = hits.filter(hit => hit.object_id !== pane.objectId).map(blockOfHit)
  const items = wholeFirst([...blocksOfNote(pane, query), ...elsewhere], query).slice(0, limit)
  const last = shown[index]
  const kept = items.findIndex(({ blockId }) => last?.kind === "block" && last.blockId === blockId)
  // An answer may come late, and what is highlighted stays so.
  suggestMenuState.setState({ items, index: kept < 0 ? highlightedRow(items, query) : kept })
}

const search = createDebouncedSearch(
  (query, signal) => searchBlocks({ query, limit, signal }),
  ({ rows }, query) => showFound(rows, query),
  (error, query) => {
    const failure = toastSearchFailure(error)
    if (!failure) throw error
    if (failure !== "errors.serverBusy") showFound([], query)
  },
)

whenSuggestionsClose(search.cancel)

/** Starts a search. With `isFresh` it also runs if the same text was searched for before. */
export const startBlockSearch = (query: string, blockId: string, isFresh: boolean): void => {
  if (isFresh) search.cancel()
  editedId = blockId
  if (!search.search(query)) suggestMenuState.setState({ items: [], index: 0 })
}
