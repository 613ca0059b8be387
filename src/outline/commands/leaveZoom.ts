import { flushSync } from "react-dom"
import { zoomPane } from "#core/navigation/routes/router.ts"
import { paneWithLine } from "#editor/nextWord/arrival.ts"
import { expectCaret, expectLine, isCaretComing } from "#editor/nextWord/comingCaret.ts"
import { waitForWords } from "#editor/nextWord/nextWord.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { treeKey } from "#model/blocks/block.ts"
import { isInScope, nearestVisibleAncestor, treeHasContent } from "#model/blocks/treeReading.ts"
import type { Restored } from "#model/store/outlineHooks.ts"
import {
  type CaretSnapshot,
  notePane,
  partOfBlock,
  resolvePane,
} from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { drawRow } from "../pane/drawnRows.ts"
import {
  isPaneDrawn,
  isSelectionInSight,
  rowElement,
  scrollToRow,
} from "../selection/rowElements.ts"
import { markPartStarted, openPartDrawer } from "../state/partDrawers.ts"

/**
 * The block itself if it is visible, else the folded block that hides it, or the one that the pane
 * is zoomed into.
 */
const blockInSight = (pane: string, id: string): string => {
  const place = resolvePane(outlineStore.getState(), pane)
  if (!place || id === place.scope) return id
  return nearestVisibleAncestor(place.tree, id, place.scope) ?? place.scope ?? id
}

/** Scrolls to a row. It may be far from the visible ones, and is then not drawn yet. */
export const showRow = (pane: string, id: string): void => {
  flushSync(() => drawRow(pane, id))
  scrollToRow(pane, id)
}

/** Scrolls to the head of a restored selection, unless some selected rows are visible already. */
const showReselectedSoon = (pane: string, head: string): void =>
  void requestAnimationFrame(() => {
    if (!isSelectionInSight(pane)) showRow(pane, head)
  })

const showCaret = (pane: string, { editing, selection }: CaretSnapshot): void => {
  const head = blockInSight(pane, selection ? selection.head : editing.id)
  // The row may be far from the visible ones now, and is then not drawn yet.
  drawRow(pane, head)
  if (selection) setSelection({ anchor: blockInSight(pane, selection.anchor), head }, pane)
  else setEditing(head === editing.id ? { ...editing, pane } : { pane, id: head, caret: "end" })
  // In the next frame, since the pane first restores its old scroll position.
  requestAnimationFrame(() => showRow(pane, head))
}

/** Zooms, and puts the caret at the given place, so that the next keys are text. */
const zoomWithCaret = (pane: string, blockId: string | null, caret: CaretSnapshot): void => {
  const outer = notePane(pane)
  const { panes, trees } = outlineStore.getState()
  const { objectId } = panes.get(pane) ?? {}
  if (!objectId) return
  const { id } = caret.editing ?? { id: caret.selection.head }
  const part = partOfBlock(trees, objectId, id) ?? "notes"
  if (part !== "notes") {
    // An empty part shows no outline unless writing in it was begun.
    if (!treeHasContent(trees.get(treeKey(objectId, part)))) markPartStarted(outer, objectId, part)
    openPartDrawer(outer, objectId, part)
  }
  flushSync(() => zoomPane(pane, blockId))
  const isZoomed = (outlineStore.getState().panes.get(outer)?.scope ?? null) === blockId
  const written = isZoomed && paneWithLine(outlineStore.getState(), outer, id)
  const isShown = written && isPaneDrawn(written)
  if (isShown) flushSync(() => drawRow(written, blockInSight(written, id)))
  if (isShown && rowElement(written, blockInSight(written, id))) showCaret(written, caret)
  // The address waits while all notes are being read, and a tab draws its lines a moment later.
  else if (caret.editing)
    expectLine(existingNote(objectId, part), { ...caret.editing, pane: outer })
}

/** Zooms into a block without the line in which the user is writing. The next words go below its text. */
const zoomAwayFromLine = (pane: string, blockId: string): void => {
  const { panes, trees } = outlineStore.getState()
  const { objectId } = panes.get(pane) ?? {}
  // The line still has the caret, so that this comes back with the way back.
  flushSync(() => zoomPane(pane, blockId))
  if (!objectId || isCaretComing()) return
  const note = existingNote(objectId, partOfBlock(trees, objectId, blockId) ?? "notes")
  const to = { pane: notePane(pane), line: "end" } as const
  expectCaret(note, { to, page: objectId })
  waitForWords()
}

/** Zooms. If the user is writing in the same note, the caret or selection stays. */
export const zoomWhileWriting = (pane: string, blockId: string | null): void => {
  const state = outlineStore.getState()
  const caret = keepCaret()
  const isBeside = notePane((caret?.editing ?? caret?.selection)?.pane ?? "") === notePane(pane)
  const isNew = state.panes.get(notePane(pane))?.scope !== blockId
  const text = caret?.editing && resolvePane(state, caret.editing.pane)?.tree
  const isOutside = blockId !== null && text && !isInScope(text, blockId, caret.editing.id)
  if (!caret || !isBeside || !isNew) zoomPane(pane, blockId)
  else if (isOutside) zoomAwayFromLine(pane, blockId)
  else zoomWithCaret(pane, blockId, caret)
}

/** Shows the whole note again, when the caret would be outside of the zoomed block. */
export const leaveZoomForCaret = (pane: string, caret: CaretSnapshot): void =>
  zoomWithCaret(pane, null, caret)

/** Shows the place that an undo or redo has changed. */
export const showRestored = (restored: Restored): void => {
  const { kind, pane } = restored
  if (kind === "part") openPartDrawer(pane, restored.objectId, restored.part)
  else if (kind === "outsideZoom") leaveZoomForCaret(pane, restored.caret)
  else showReselectedSoon(pane, restored.id)
}
