/** Dragging tabs within their strip and from one side of the window to the other. */
import {
  type Active,
  type CollisionDetection,
  closestCenter,
  type DroppableContainer,
  type Over,
  PointerSensor,
  pointerWithin,
  useDroppable,
} from "@dnd-kit/core"
import type { PointerEvent, ReactNode } from "react"
import type { Side } from "#core/navigation/focusSide.ts"
import { mainTabsStore } from "#core/navigation/mainTabs.ts"
import { panelStore } from "#core/navigation/panel.ts"
import type { TabRecord } from "#core/navigation/tabList.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

/** How a tab looks, for the copy that follows the pointer. */
export interface TabFace {
  readonly title: string
  readonly icon: ReactNode
  readonly pinned: boolean
  /** Only its icon is shown. */
  readonly compact: boolean
  readonly active: boolean
  readonly objectId?: string | undefined
}

export type TabDragData =
  | { readonly kind: "tab"; readonly side: Side; readonly face: TabFace }
  /** A strip, the gap that a tab from the other side would fill, and a whole side of the window. */
  | { readonly kind: "strip" | "ghost" | "zone"; readonly side: Side }

export interface TabDragState {
  readonly dragged:
    | (TabFace & { readonly id: string; readonly key: string; readonly side: Side })
    | null
  /** Where on the other side the tab would land. */
  readonly into: {
    readonly side: Side
    readonly index: number
    readonly via: "strip" | "zone"
  } | null
  /** The tab that has just come over. */
  readonly landed: { readonly side: Side; readonly objectId: string } | null
}

export const tabDragStore = createStateStore<TabDragState>({
  dragged: null,
  into: null,
  landed: null,
})

const tabStoreOfSide = { main: mainTabsStore, panel: panelStore } as const

export const tabsOfSide = (side: Side): readonly TabRecord[] => tabStoreOfSide[side].getState().tabs

export const tabIdsOfSide = (side: Side): string[] => tabsOfSide(side).map(({ id }) => id)

export const dragDataOf = (
  element: Active | Over | DroppableContainer | null | undefined,
): TabDragData | undefined => element?.data.current as TabDragData | undefined

/** The strip of a side as a place to drop, and the index of the gap in it, if there is one. */
export const useStripDrop = (side: Side) => {
  const data: TabDragData = { kind: "strip", side }
  const { setNodeRef } = useDroppable({ id: `strip:${side}`, data })
  const ghostIndex = useStateStore(tabDragStore, ({ into, dragged }) =>
    into?.side === side && dragged?.side !== side ? into.index : null,
  )
  return { setNodeRef, ghostIndex }
}

/** A finger on a tab scrolls the strip. */
export class TabDragSensor extends PointerSensor {
  static override activators = [
    {
      eventName: "onPointerDown" as const,
      handler: ({ nativeEvent }: PointerEvent) =>
        nativeEvent.isPrimary && nativeEvent.button === 0 && nativeEvent.pointerType !== "touch",
    },
  ]
}

/**
 * What lies under the pointer decides the side; the strip of that side then offers its nearest tab,
 * so that the pointer needn't stay inside the narrow strip.
 */
export const tabCollision: CollisionDetection = args => {
  const dataOf = new Map(args.droppableContainers.map(entry => [entry.id, dragDataOf(entry)]))
  const under = pointerWithin(args)
  const hit = under.find(({ id }) => dataOf.get(id)?.kind !== "zone") ?? under[0]
  const target = hit && dataOf.get(hit.id)
  if (!target) return []
  const isOwnSide = target.side === dragDataOf(args.active)?.side
  if (!isOwnSide && target.kind === "zone") return [hit]
  const isTab = (entry: DroppableContainer) => {
    const data = dragDataOf(entry)
    return data?.side === target.side && (data.kind === "tab" || data.kind === "ghost")
  }
  const near = closestCenter({
    ...args,
    droppableContainers: args.droppableContainers.filter(isTab),
  })
  return near.length ? near : [hit]
}
