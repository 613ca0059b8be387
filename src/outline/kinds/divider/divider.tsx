/*
 * Draws a horizontal line as a row without text, so pressing it selects the row where other rows
 * would start editing.
 */
import type { MouseEvent } from "react"
import { setSelection } from "#model/store/outlineStore.ts"
import { extendSelectionTo } from "../../pane/startEditing.ts"
import { leaveField } from "../../selection/rowElements.ts"
import type { RowContext, RowKind } from "../rowKind.ts"
import "./divider.css"

const Divider = ({ id, pane, openMenu }: RowContext) => {
  const select = (event: MouseEvent) => {
    event.preventDefault()
    leaveField()
    // Shift with the main button extends the selection. If that isn't possible, or another button
    // is pressed, the row alone is selected, also before its menu opens.
    const isExtended = event.shiftKey && event.button === 0 && extendSelectionTo(pane, id)
    if (!isExtended) setSelection({ anchor: id, head: id }, pane)
  }
  // biome-ignore lint/a11y/noStaticElementInteractions: The keyboard reaches it by the selection.
  return <div className="row-divider" onMouseDown={select} onContextMenu={openMenu} />
}

export const divider: RowKind = {
  marker: ({ markerClass }) => <span className={markerClass} />,
  body: row => <Divider {...row} />,
}
