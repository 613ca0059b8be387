/** How a row draws an outline of its own, as tabs and embedded notes do: that has rows again. */
import type { FunctionComponent } from "react"
import type { ObjectPart } from "#model/blocks/block.ts"

export interface OutlinePaneProps {
  readonly pane: string
  readonly objectId: string
  /** The block that it is zoomed into. */
  readonly scope?: string | null
  readonly part?: ObjectPart
  /** It stands inside another page: in a drawer, a preview or a row. */
  readonly nested?: boolean
}

export let NestedPane: FunctionComponent<OutlinePaneProps> = () => null

/** Called by the pane itself, without which there are no rows. */
export const setNestedPane = (pane: typeof NestedPane): void => {
  NestedPane = pane
}
