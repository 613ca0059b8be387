/** Where a coming caret goes once its pane shows the note. */
import { getRouter } from "#core/navigation/routes/router.ts"
import { zoomIdOfPath } from "#core/navigation/routes/routes.ts"
import { missingMarks, rereadMarks } from "#data/bodies/bodyLoading.ts"
import { isUncachedWhileOffline, offlineStore } from "#data/bodies/offlineBodies.ts"
import { isUntouchedPlaceholder } from "#data/objects/seedBody.ts"
import { firstEmptyBlock, lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { isContentEmpty } from "#model/content/contentText.ts"
import { firstLineOf, isPlainEmpty } from "#model/ops/blockContent.ts"
import {
  type CaretRequest,
  type EditingState,
  paneToWriteIn,
  type ResolvedPane,
  resolvePane,
} from "#model/store/outlineState.ts"
import { dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"

/** Whether the first text of a new note is still being loaded. It would replace anything written before. */
const isFirstTextLoading = (objectId: string): boolean => {
  if (!rereadMarks.getState().ids.has(objectId) || !isUntouchedPlaceholder(objectId)) return false
  const state = offlineStore.getState()
  return !state.offline || isUncachedWhileOffline(state, objectId)
}

/**
 * Puts the caret at the end of the text. Returns false while the text is being loaded, unless somebody is
 * writing there already. Words don't wait for a text that takes long, or nobody would see them: they go into
 * the line that stands in for it, and the text comes before them.
 */
export const writeAtEnd = (
  shownPane: string,
  caret: CaretRequest = "end",
  { hasWords = false }: { readonly hasWords?: boolean } = {},
): boolean => {
  const state = outlineStore.getState()
  const pane = paneToWriteIn(state, shownPane)
  const shown = resolvePane(state, pane)
  if (!shown) return false
  const { objectId, tree, scope } = shown
  const isWritable =
    state.editing?.pane === pane || (hasWords && missingMarks.getState().ids.has(objectId))
  if (!isWritable && isFirstTextLoading(objectId)) return false
  const last = lastEmptyTailBlock(tree, scope)
  if (last) setEditing({ id: last, caret, pane })
  else dispatchAndFocus({ type: "appendBlock" }, null, pane)
  return true
}

/** The place for the caret once the pane shows the note: in a certain line, or in whichever is there. */
export type Destination =
  | EditingState
  | {
      readonly pane: string
      /**
       * "empty" is for a new note, whose template may have lines with text. "typed" is the end of the text,
       * where a new line is only made for the first letter, so that reading changes nothing.
       */
      readonly line: "first" | "empty" | "end" | "typed"
      readonly caret?: CaretRequest
    }

const freeLineInSight = ({ objectId, tree, scope }: ResolvedPane): string | null => {
  // An empty line that stands in for a loading text would lead the caret into the first line of that text.
  if (isFirstTextLoading(objectId)) return null
  const line = lastEmptyTailBlock(tree, scope)
  return line && document.querySelector(attributeSelector("blockId", line)) && line
}

/** Whether the page still has to zoom into the block that its address names, or out of the one before. */
export const isZoomComing = ({ pane, scope }: ResolvedPane): boolean =>
  pane === "main" && zoomIdOfPath(getRouter().state.location.pathname) !== scope

/** Puts the caret into its line if that is there. False if the text has none. */
export const enterText = (to: Destination, shown: ResolvedPane, hasWords: boolean): boolean => {
  if ("id" in to) {
    // The line can still appear.
    if (shown.tree.blocks.has(to.id)) setEditing(to)
    return true
  }
  const { pane, line, caret = "end" } = to
  if (line === "end" || (line === "typed" && hasWords)) {
    writeAtEnd(pane, line === "end" ? caret : "end", { hasWords })
    return true
  }
  const { tree, scope } = shown
  const first = line === "typed" ? null : firstLineOf(tree, scope)
  const isTaken = line === "empty" && first && !isContentEmpty(tree.blocks.get(first)!.content)
  const empty = isTaken ? firstEmptyBlock(tree) : null
  if (empty && !isPlainEmpty(tree.blocks.get(empty)!)) {
    writeAtEnd(pane, "end", { hasWords })
    return true
  }
  const id = empty ?? first ?? freeLineInSight(shown)
  if (id) setEditing({ id, caret, pane })
  return Boolean(id) || line === "typed"
}
