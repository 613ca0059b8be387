import type { ReactNode } from "react"
import type { Side } from "#core/navigation/tabs/focusSide.ts"
import { createStateStore } from "#model/store/stateStore.ts"

/** How a tab looks, for the copy that follows the pointer. */
export interface TabFace {
  readonly title: string
  readonly icon: ReactNode
  readonly pinned: boolean
  /** Only its icon is shown. */
  readonly compact: boolean
  readonly objectId?: string | undefined
}

export interface DraggedTab extends TabFace {
  readonly id: string
  /** What it showed when the drag began. */
  readonly key: string
  readonly side: Side
}

export interface TabDragState {
  readonly dragged: DraggedTab | null
  /** How far the tabs of its own strip make room for it, by their ids. */
  readonly shifts: ReadonlyMap<string, number>
  /** Where on the other side it would land; by way of the zone when it isn't held over the strip. */
  readonly into: {
    readonly side: Side
    readonly index: number
    readonly via: "strip" | "zone"
  } | null
  /** The tab that has just come over. */
  readonly landed: { readonly side: Side; readonly objectId: string | undefined } | null
  /** Read out to screen readers. */
  readonly said: string
}

export const noShifts: ReadonlyMap<string, number> = new Map()

export const tabDragStore = createStateStore<TabDragState>({
  dragged: null,
  shifts: noShifts,
  into: null,
  landed: null,
  said: "",
})

/** The corner of the copy; apart from the rest, since it changes with every move. */
export const dragPlaceStore = createStateStore({ x: 0, y: 0 })
