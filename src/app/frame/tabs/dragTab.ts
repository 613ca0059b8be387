/** Dragging a tab within its strip or to the other side of the window. */

import type { ReactNode } from "react"
import { mainTabsStore } from "#core/navigation/tabs/mainTabs.ts"
import { panelAllowed, panelStore } from "#core/navigation/tabs/panel.ts"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { moveTabInList, type TabRecord } from "#core/navigation/tabs/tabList.ts"
import { moveMainTabToPanel, movePanelTabToMain } from "#core/navigation/tabs/tabMoves.ts"
import { translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { type Press, startPointerDrag } from "#shared/lib/pointerDrag.ts"
import {
  inStrip,
  insertedIndex,
  isOverGap,
  isOverStrip,
  measureSlots,
  type Point,
  scrollStripAt,
  shiftsFor,
  sideAt,
  sortedIndex,
  type TabSlot,
} from "./tabGeometry.ts"

/** The look of a tab, for the copy that follows the pointer. */
export interface TabFace {
  readonly title: string
  readonly icon: ReactNode
  readonly pinned: boolean
  /** Whether the tab only shows its icon. */
  readonly compact: boolean
  readonly objectId?: string | undefined
}

interface DraggedTab extends TabFace {
  readonly id: string
  /** Names what the tab showed when the drag began. */
  readonly key: string
  readonly side: Side
}

interface TabDragState {
  readonly dragged: DraggedTab | null
  /** The distances by which the other tabs of the strip move to make space, by their ids. */
  readonly shifts: ReadonlyMap<string, number>
  /**
   * The place on the other side where the tab would land. `zone`: the pointer isn't over that
   * side's strip, and the tab goes to its end.
   */
  readonly into: {
    readonly side: Side
    readonly index: number
    readonly via: "strip" | "zone"
  } | null
  /** The tab that has just moved to another side. */
  readonly landed: { readonly side: Side; readonly objectId: string | undefined } | null
  /** Announced to screen readers. */
  readonly said: string
}

const noShifts: ReadonlyMap<string, number> = new Map()

export const tabDragStore = createStateStore<TabDragState>({
  dragged: null,
  shifts: noShifts,
  into: null,
  landed: null,
  said: "",
})

/** The position of the copy. In a store of its own, since it changes with every movement. */
export const dragPlaceStore = createStateStore({ x: 0, y: 0 })

/** As long as the animation of a tab that has just moved to this side. */
const landingMs = 700

const { getState, setState } = tabDragStore

const tabsOfSide = (side: Side): readonly TabRecord[] =>
  (side === "main" ? mainTabsStore : panelStore).getState().tabs

interface Drag {
  readonly tab: DraggedTab
  /** The distance from the left edge of the tab to the pointer. */
  readonly grip: number
  readonly slots: Readonly<Record<Side, readonly TabSlot[]>>
}

/**
 * The place on the other side; null if the tab can't land there, and undefined if the last answer
 * still holds.
 */
const landingPlace = ({ tab, slots }: Drag, point: Point): TabDragState["into"] | undefined => {
  const side = sideAt(point)
  if (!side || side === tab.side) return null
  // The panel can only show notes.
  if (side === "panel" && (!tab.objectId || !panelAllowed())) return null
  if (isOverGap(point)) return undefined
  const via = isOverStrip(side, point) ? "strip" : "zone"
  const index =
    via === "strip" ? insertedIndex(slots[side], inStrip(side, point.x)) : tabsOfSide(side).length
  return { side, index, via }
}

/** The present and the new index of the tab in its own strip. */
const ownIndex = ({ tab, slots, grip }: Drag, point: Point): { from: number; to: number } => {
  const own = slots[tab.side]
  const from = own.findIndex(({ id }) => id === tab.id)
  const middle = inStrip(tab.side, point.x) - grip + (own[from]?.width ?? 0) / 2
  return { from, to: sideAt(point) === tab.side ? sortedIndex(own, middle) : from }
}

const follow = (drag: Drag, point: Point): void => {
  const place = landingPlace(drag, point)
  const before = getState().into
  const into = place === undefined ? before : place
  const { from, to } = ownIndex(drag, point)
  const shifts = into || from === to ? noShifts : shiftsFor(drag.slots[drag.tab.side], from, to)
  const isSameInto =
    into?.side === before?.side && into?.index === before?.index && into?.via === before?.via
  setState({ shifts, ...(!isSameInto && { into }) })
  dragPlaceStore.setState({ x: point.x - drag.grip, y: point.y - 15 })
}

const nothing = { dragged: null, shifts: noShifts, into: null } as const

/** During the drag the tab may have been closed, or may show another page. */
const isStillThere = ({ id, key, side }: DraggedTab): boolean =>
  tabsOfSide(side).some(tab => tab.id === id && tab.key === key)

const drop = (drag: Drag, point: Point): void => {
  const { tab } = drag
  const { into } = getState()
  setState(nothing)
  if (!isStillThere(tab)) return
  if (into) {
    const move = into.side === "panel" ? moveMainTabToPanel : movePanelTabToMain
    void move(tab.id, into.index)
    const landed = { side: into.side, objectId: tab.objectId }
    setState({ landed })
    setTimeout(
      () => setState(state => (state.landed === landed ? { landed: null } : {})),
      landingMs,
    )
    return
  }
  const { from, to } = ownIndex(drag, point)
  if (from === to) return
  if (tab.side === "main") mainTabsStore.setState(state => moveTabInList(state, tab.id, to))
  else panelStore.setState(state => moveTabInList(state, tab.id, to))
  setState({ said: translate("workspaceTabs.moved", { position: to + 1 }) })
}

/** Called when a tab is pressed. */
export const startTabDrag = (press: Press, tab: Omit<DraggedTab, "key">): void => {
  const key = tabsOfSide(tab.side).find(({ id }) => id === tab.id)?.key
  if (key === undefined) return
  const dragged = { ...tab, key }
  const grip = press.clientX - (press.currentTarget as Element).getBoundingClientRect().left
  let drag: Drag
  let last: Point
  let frame = 0
  const pointOf = ({ clientX: x, clientY: y }: Press): Point => ({ x, y })
  const scroll = () => {
    scrollStripAt("main", last)
    scrollStripAt("panel", last)
    frame = requestAnimationFrame(scroll)
  }
  startPointerDrag(press, {
    distance: 6,
    begin: () => {
      setState({ ...nothing, dragged, landed: null, said: "" })
      drag = {
        tab: dragged,
        grip,
        slots: { main: measureSlots("main"), panel: measureSlots("panel") },
      }
      frame = requestAnimationFrame(scroll)
    },
    move: event => {
      last = pointOf(event)
      follow(drag, last)
    },
    end: release => {
      cancelAnimationFrame(frame)
      if (release) drop(drag, pointOf(release))
      else setState(nothing)
    },
  })
}
