/**
 * The component for an outline inside a row, as for tabs and embedded notes. Rows can't import it,
 * since it contains rows itself.
 */
import type { FunctionComponent } from "react"
import type { ObjectPart } from "#model/blocks/block.ts"

export interface OutlinePaneProps {
  readonly pane: string
  readonly objectId: string
  /** The block that the pane is zoomed into. */
  readonly scope?: string | null
  readonly part?: ObjectPart
  /** Whether the outline is inside another page, as in a drawer, a preview or a row. */
  readonly nested?: boolean
}

export let NestedPane: FunctionComponent<OutlinePaneProps> = () => null

/** Called by the module of the component, without which no rows exist. */
export const setNestedPane = (pane: typeof NestedPane): void => {
  NestedPane = pane
}
