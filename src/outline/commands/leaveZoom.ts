import { zoomPane } from "#core/navigation/router.ts"
import { basePaneKey, type CaretSnapshot } from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"

let stopWaiting = (): void => {}

/** Zooms, with the caret at the given place afterwards: the next keys are text. */
export const zoomWithCaret = (
  pane: string,
  blockId: string | null,
  { editing, selection }: CaretSnapshot,
): void => {
  // A block of a part is zoomed into in the pane around the part.
  const zoomed = blockId ? basePaneKey(pane) : pane
  const objectId = outlineStore.getState().panes.get(pane)?.objectId
  stopWaiting()
  // The address changes first, and the pane gives up its caret when it follows.
  stopWaiting = outlineStore.subscribe(() => {
    const shown = outlineStore.getState().panes.get(zoomed)
    if (shown?.objectId === objectId && (shown?.scope ?? null) !== blockId) return
    stopWaiting()
    if (shown?.objectId !== objectId) return
    if (editing) setEditing({ ...editing, pane: zoomed })
    else setSelection(selection, zoomed)
  })
  zoomPane(pane, blockId)
}

/** Shows the whole note again, with the caret where it would have been out of sight. */
export const leaveZoomForCaret = (pane: string, caret: CaretSnapshot): void =>
  zoomWithCaret(pane, null, caret)
