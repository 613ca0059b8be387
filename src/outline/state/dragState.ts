/** The blocks that are being dragged, and where they would land. */
import type { TreeOpOf } from "#model/ops/treeOp.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export type DropPlace = TreeOpOf<"moveBlocks">["place"]

export interface DropTarget {
  readonly target: { readonly id: string; readonly place: DropPlace }
  /** Drawn where the blocks would land, in pixels of the window. */
  readonly line: { readonly top: number; readonly left: number; readonly width: number }
}

interface DragState {
  readonly pane: string
  /** From top to bottom; empty while nothing is dragged. */
  readonly ids: readonly string[]
  readonly target: DropTarget["target"] | null
  readonly line: DropTarget["line"] | null
}

export const noDrag: Omit<DragState, "pane"> = { ids: [], target: null, line: null }

export const dragStore = createStateStore<DragState>({ pane: "main", ...noDrag })
