import type { MouseEvent } from "react"
import { createStateStore } from "#model/store/stateStore.ts"
import { paneOfElement } from "#shared/lib/domAttributes.ts"

/** Where the menu of a block is open. */
interface BlockMenuAnchor {
  /** Null while the menu is closed. */
  readonly id: string | null
  readonly pane: string
  /** The place of the pointer in the window. */
  readonly x: number
  readonly y: number
}

export const blockMenuStore = createStateStore<BlockMenuAnchor>({
  id: null,
  pane: "main",
  x: 0,
  y: 0,
})

export const openBlockMenu = (event: MouseEvent, id: string): void => {
  event.preventDefault()
  const { clientX: x, clientY: y } = event
  blockMenuStore.setState({ id, pane: paneOfElement(event.currentTarget) ?? "main", x, y })
}
