import { zoomPane } from "#core/navigation/router.ts"
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"

let stopWaiting = (): void => {}

/** Shows the whole note again, with the caret where it would have been out of sight. */
export const leaveZoomForCaret = (pane: string, { editing, selection }: CaretSnapshot): void => {
  const objectId = outlineStore.getState().panes.get(pane)?.objectId
  stopWaiting()
  // The address changes first, and the pane gives up its caret when it follows.
  stopWaiting = outlineStore.subscribe(() => {
    const shown = outlineStore.getState().panes.get(pane)
    if (shown?.objectId === objectId && shown?.scope) return
    stopWaiting()
    if (shown?.objectId !== objectId) return
    if (editing) setEditing({ ...editing, pane })
    else setSelection(selection, pane)
  })
  zoomPane(pane, null)
}
