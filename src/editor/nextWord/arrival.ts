/** Where a coming caret goes once its pane shows the note. */
import { getRouter } from "#core/navigation/routes/router.ts"
import { zoomIdOfPath } from "#core/navigation/routes/routes.ts"
import { rereadMarks } from "#data/bodies/bodyLoading.ts"
import { isUntouchedPlaceholder } from "#data/objects/seedBody.ts"
import { firstEmptyBlock, lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { isVisible } from "#model/blocks/treeReading.ts"
import { isPlainEmpty } from "#model/ops/blockContent.ts"
import {
  type CaretRequest,
  type EditingState,
  notePane,
  type OutlineState,
  paneToWriteIn,
  type ResolvedPane,
  resolvePane,
} from "#model/store/outlineState.ts"
import { dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"

/** Whether an empty line stands in for a text that still comes, and that would take the caret into its first line. */
const isTextComing = (objectId: string): boolean =>
  rereadMarks.getState().ids.has(objectId) && isUntouchedPlaceholder(objectId) !== null

/** Only whoever writes has to see the line. */
const caretFor = (isWriting: boolean): CaretRequest => (isWriting ? "end" : { unscrolled: "end" })

/**
 * Puts the caret into a new line at the end of the text. Returns false while the text is still to come. Whoever
 * writes doesn't wait for it: the text comes before the words.
 */
export const writeAtEnd = (shownPane: string, isWriting = false): boolean => {
  const state = outlineStore.getState()
  const pane = paneToWriteIn(state, shownPane)
  const shown = resolvePane(state, pane)
  if (!shown || (!isWriting && isTextComing(shown.objectId))) return false
  const last = lastEmptyTailBlock(shown.tree, shown.scope)
  if (last) setEditing({ id: last, caret: caretFor(isWriting), pane })
  else dispatchAndFocus({ type: "appendBlock" }, null, pane)
  return true
}

/** The place for the caret once the pane shows the note. */
export type Destination =
  | EditingState
  | {
      readonly pane: string
      /**
       * "empty" is the first empty line of a new note, which can have a template. "end" is the end of the
       * text, where a new line is only made for the first letter, so that reading changes nothing.
       */
      readonly line: "empty" | "end"
    }

/** Whether the page still has to zoom into the block that its address names, or out of the one before. */
export const isZoomComing = ({ pane, scope }: ResolvedPane): boolean =>
  pane === "main" && zoomIdOfPath(getRouter().state.location.pathname) !== scope

/** Blocks in tabs show in panes of their own, which exist only once the tab is drawn. */
const isInTab = (pane: ResolvedPane, id: string): boolean => {
  const { tree, scope } = pane
  const parentId = tree.blocks.get(id)?.parentId
  if (!parentId || id === scope || parentId === scope) return false
  return tree.blocks.get(parentId)?.kind === "tab" || isInTab(pane, parentId)
}

/** The pane that shows the line. The parts of a note and open tabs have panes of their own. */
export const paneWithLine = (state: OutlineState, outer: string, id: string): string | undefined =>
  [...state.panes.keys()].find(pane => {
    const shown = notePane(pane) === outer ? resolvePane(state, pane) : null
    if (!shown?.tree.blocks.has(id) || isInTab(shown, id)) return false
    return isVisible(shown.tree, shown.scope, id)
  })

/** Puts the caret into its line if that is there, or into a new one at the end. */
export const enterText = (to: Destination, shown: ResolvedPane, isWriting: boolean): void => {
  const { pane, tree, scope } = shown
  if ("id" in to) {
    const paneOfLine = paneWithLine(outlineStore.getState(), pane, to.id)
    // The line can still appear.
    if (paneOfLine) setEditing({ ...to, pane: paneOfLine })
    return
  }
  const { line } = to
  const empty = line === "empty" && tree.blocks.get(firstEmptyBlock(tree) ?? "")
  if (empty && isPlainEmpty(empty)) setEditing({ id: empty.id, caret: caretFor(isWriting), pane })
  else if (line === "empty" || isWriting || lastEmptyTailBlock(tree, scope) !== null) {
    writeAtEnd(pane, isWriting)
  }
}
