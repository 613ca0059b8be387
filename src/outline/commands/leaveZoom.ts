import { flushSync } from "react-dom"
import { zoomPane } from "#core/navigation/routes/router.ts"
import { treeKey } from "#model/blocks/block.ts"
import { nearestVisibleAncestor, treeHasContent } from "#model/blocks/treeReading.ts"
import { currentHand } from "#model/store/hand.ts"
import { captureCaret, type Restored } from "#model/store/outlineHooks.ts"
import {
  basePaneKey,
  type CaretSnapshot,
  findBlock,
  type PaneState,
  partOfBlock,
  partPaneKey,
  resolvePane,
} from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setPane, setSelection } from "#model/store/outlineStore.ts"
import { drawRow } from "../pane/drawnRows.ts"
import { isSelectionInSight, scrollToRow } from "../selection/rowElements.ts"
import { markPartStarted, openPartDrawer } from "../state/partDrawers.ts"

let stopWaiting = (): void => {}

/** The block, or what stands for it: the folded one that hides it, or the one zoomed into. */
const blockInSight = (pane: string, id: string): string => {
  const place = resolvePane(outlineStore.getState(), pane)
  if (!place || id === place.scope) return id
  return nearestVisibleAncestor(place.tree, id, place.scope) ?? place.scope ?? id
}

const showRow = (pane: string, id: string): void => {
  flushSync(() => drawRow(pane, id))
  scrollToRow(pane, id)
}

/** A selection of many rows may end far from those in sight: then the page stays where it is. */
const showReselectedSoon = (pane: string, head: string): void =>
  void requestAnimationFrame(() => {
    if (!isSelectionInSight(pane)) showRow(pane, head)
  })

const showCaret = (pane: string, { editing, selection }: CaretSnapshot): void => {
  const head = blockInSight(pane, selection ? selection.head : editing.id)
  // Its row is drawn while it is zoomed into, but may be far down in what is shown now.
  drawRow(pane, head)
  if (selection) setSelection({ anchor: blockInSight(pane, selection.anchor), head }, pane)
  else setEditing(head === editing.id ? { ...editing, pane } : { pane, id: head, caret: "end" })
  // After the pane has gone back to where it was scrolled.
  requestAnimationFrame(() => showRow(pane, head))
}

/** Zooms, with the caret at the given place afterwards: the next keys are text. */
const zoomWithCaret = (pane: string, blockId: string | null, caret: CaretSnapshot): void => {
  // A block of a part is zoomed into in the pane around the part.
  const zoomed = blockId ? basePaneKey(pane) : pane
  const { panes, trees } = outlineStore.getState()
  const objectId = panes.get(pane)?.objectId
  const caretId = caret.selection?.head ?? caret.editing?.id
  const part = (!blockId && objectId && partOfBlock(trees, objectId, caretId)) || "notes"
  // In the whole note a part stands in its drawer.
  const written = blockId ? zoomed : partPaneKey(basePaneKey(pane), part)
  if (objectId && part !== "notes") {
    // Without content it would show no outline.
    if (!treeHasContent(trees.get(treeKey(objectId, part)))) {
      markPartStarted(basePaneKey(pane), objectId, part)
    }
    openPartDrawer(basePaneKey(pane), objectId, part)
  }
  stopWaiting()
  // The address changes first, and the pane gives up its caret when it follows.
  stopWaiting = outlineStore.subscribe(() => {
    const { panes: now } = outlineStore.getState()
    const shown = now.get(zoomed)
    const isThere = (shown?.scope ?? null) === blockId && now.has(written)
    if (shown?.objectId === objectId && !isThere) return
    stopWaiting()
    if (shown?.objectId === objectId) showCaret(written, caret)
  })
  zoomPane(pane, blockId)
}

/** Whoever zooms while writing on that side goes on writing, and a selection stays. */
export const zoomWhileWriting = (pane: string, blockId: string | null): void => {
  const state = outlineStore.getState()
  const caret = captureCaret(state) ?? currentHand().popups.at(-1)?.caret
  const from = (caret?.editing ?? caret?.selection)?.pane ?? ""
  const isBeside = basePaneKey(from) === basePaneKey(pane)
  const isNew = state.panes.get(pane)?.scope !== blockId
  if (caret && isBeside && isNew) zoomWithCaret(pane, blockId, caret)
  else zoomPane(pane, blockId)
}

/** Shows the whole note again, with the caret where it would have been out of sight. */
export const leaveZoomForCaret = (pane: string, caret: CaretSnapshot): void =>
  zoomWithCaret(pane, null, caret)

/** For a pane whose zoomed block is gone: whoever writes below it goes on writing. */
export const showAroundCaret = (pane: string, shown: PaneState): void => {
  const caret = captureCaret(outlineStore.getState())?.editing
  setPane(pane, shown)
  const { editing, trees } = outlineStore.getState()
  if (caret?.pane === pane && !editing && findBlock(trees, caret.id)) setEditing(caret)
}

/** After an undo or redo. */
export const showRestored = (restored: Restored): void => {
  const { kind, pane } = restored
  if (kind === "part") openPartDrawer(pane, restored.objectId, restored.part)
  else if (kind === "outsideZoom") leaveZoomForCaret(pane, restored.caret)
  else showReselectedSoon(pane, restored.id)
}
