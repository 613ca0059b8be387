/** Dragging a tab within its strip, or over to the other side of the window. */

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

/** How a tab looks, for the copy that follows the pointer. */
export interface TabFace {
  readonly title: string
  readonly icon: ReactNode
  readonly pinned: boolean
  /** Only its icon is shown. */
  readonly compact: boolean
  readonly objectId?: string | undefined
}

interface DraggedTab extends TabFace {
  readonly id: string
  /** What it showed when the drag began. */
  readonly key: string
  readonly side: Side
}

interface TabDragState {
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

const noShifts: ReadonlyMap<string, number> = new Map()

export const tabDragStore = createStateStore<TabDragState>({
  dragged: null,
  shifts: noShifts,
  into: null,
  landed: null,
  said: "",
})

/** The corner of the copy; apart from the rest, since it changes with every move. */
export const dragPlaceStore = createStateStore({ x: 0, y: 0 })

/** As long as the mark on a tab that came over. */
const landingMs = 700

const { getState, setState } = tabDragStore

const tabsOfSide = (side: Side): readonly TabRecord[] =>
  (side === "main" ? mainTabsStore : panelStore).getState().tabs

interface Drag {
  readonly tab: DraggedTab
  /** From the left edge of the tab to the pointer. */
  readonly grip: number
  readonly slots: Readonly<Record<Side, readonly TabSlot[]>>
}

/** Where the tab would land on the other side; undefined leaves that as it is. */
const landingPlace = ({ tab, slots }: Drag, point: Point): TabDragState["into"] | undefined => {
  const side = sideAt(point)
  if (!side || side === tab.side) return null
  // The panel shows notes only.
  if (side === "panel" && (!tab.objectId || !panelAllowed())) return null
  if (isOverGap(point)) return undefined
  const via = isOverStrip(side, point) ? "strip" : "zone"
  const index =
    via === "strip" ? insertedIndex(slots[side], inStrip(side, point.x)) : tabsOfSide(side).length
  return { side, index, via }
}

/** The index that the tab would get in its own strip. */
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

/** Its strip may have moved on to another place while the tab was being dragged, or lost it. */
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

/** For a press on a tab. */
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
