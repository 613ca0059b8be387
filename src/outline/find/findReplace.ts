/** Replaces one match, or all of them in one step of undo. */

import type { FindHost } from "#core/navigation/notes/findHost.ts"
import { offerUndo } from "#data/undo/undoToasts.ts"
import { treeKey } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { type FindMatch, nextMatchIndex, replacementText } from "#model/find/findMatches.ts"
import { translate } from "#model/i18n/translate.ts"
import { cellContentAt } from "#model/kinds/table.ts"
import { dispatch, dispatchAllParts, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { keepPlace } from "#model/store/places.ts"
import { currentIndex, findInNote, searchedParts, targetOfPart, zoomOf } from "./findInNote.ts"
import { placeOfMatch, revealCurrentMatch } from "./findReveal.ts"
import { findStore } from "./findState.ts"

const { getState } = outlineStore

/**
 * The text a match covers now, in its cell or its block. It is empty if the block or its content
 * is gone.
 */
const textOf = (objectId: string, { part, blockId, cell, from, to }: FindMatch): string => {
  const block = getState().trees.get(treeKey(objectId, part))?.blocks.get(blockId)
  const content = cell && block ? cellContentAt(block, cell) : block?.content
  return content ? contentPlainText(content).slice(from, to) : ""
}

/** Goes on to the first match from an index on that isn't in a link. */
const goToReplaceable = (host: FindHost, index: number): void => {
  const matches = findInNote(host)
  const isText = ({ links }: FindMatch) => !links
  const next = matches.findIndex((match, at) => at >= index && isText(match))
  // Goes round to the start if only links follow. With links at 0 and 2 and text at 1, index 2
  // leads to 1. If all are in links, it is 0.
  const activeIndex = Math.max(0, next < 0 ? matches.findIndex(isText) : next)
  findStore.setState({ activeIndex, isAtMatch: true })
  revealCurrentMatch(host)
}

export const replaceCurrent = (host: FindHost): void => {
  setEditing(null)
  const before = findInNote(host)
  const index = currentIndex(before)
  const match = before[index]
  // A match in a link is left as it is; the command just moves on to one that can be replaced.
  if (match?.links) {
    goToReplaceable(host, index)
    return
  }
  // Nothing is dispatched when the place no longer has any text.
  const expected = match && textOf(host.objectId, match)
  if (!match || !expected) return
  const { blockId: id, cell, from, to, part } = match
  const { replacement } = findStore.getState()
  const tree = getState().trees.get(treeKey(host.objectId, part))
  const isCode = !cell && kindHolds(tree?.blocks.get(id)?.kind, "code")
  // The length of the text as it is put in, which may differ in code. A cell isn't treated as
  // code.
  const { length } = replacementText(replacement, isCode)
  dispatch(
    { type: "replaceMatch", id, cell: cell ?? null, from, to, expected, replacement },
    undefined,
    targetOfPart(host, part),
  )
  // The outline has changed, so the matches are found again and compared with those from before.
  goToReplaceable(host, nextMatchIndex(match, length, findInNote(host), before, index))
}

export const replaceAll = (host: FindHost): void => {
  setEditing(null)
  const matches = findInNote(host)
  // Counted before anything changes: of five matches with two in links, count is 3 and left is 2.
  const left = matches.filter(({ links }) => links).length
  const count = matches.length - left
  // Taken while the match still exists, since replacing removes its text.
  const place = placeOfMatch(host)
  const restoreFocusPlace = place && keepPlace(place)
  const { query, replacement, matchCase } = findStore.getState()
  const op = { type: "replaceAllMatches", query, replacement, matchCase } as const
  const results = zoomOf(host)
    ? [dispatch(op, undefined, host.host)]
    : dispatchAllParts(host.objectId, op, searchedParts(host)).map(({ result }) => result)
  // If nothing changed, the current match stays and no undo is offered.
  if (!results.some(({ changed }) => changed)) return
  // With isAtMatch false, closing the bar returns to the place kept here instead of looking for a
  // match.
  const goesOn = { isAtMatch: false, restoreFocusPlace, restoreFocusField: null }
  findStore.setState({ activeIndex: 0, ...goesOn })
  // Read after the dispatch, so that the last step on the stack is this replacement.
  const step = getState().undoStack.at(-1)
  const message = left ? "noteFind.replacedSome" : "noteFind.replacedCount"
  if (step) offerUndo(translate(message, { count, left }), step)
}
