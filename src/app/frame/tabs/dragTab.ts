/** Dragging a tab within its strip, or over to the other side of the window. */
import type { PointerEvent as ReactPointerEvent } from "react"
import type { Side } from "#core/navigation/tabs/focusSide.ts"
import { mainTabsStore } from "#core/navigation/tabs/mainTabs.ts"
import { panelAllowed, panelStore } from "#core/navigation/tabs/panel.ts"
import { moveTabInList, type TabRecord } from "#core/navigation/tabs/tabList.ts"
import { moveMainTabToPanel, movePanelTabToMain } from "#core/navigation/tabs/tabMoves.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  type DraggedTab,
  dragPlaceStore,
  noShifts,
  type TabDragState,
  tabDragStore,
} from "./tabDragState.ts"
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

const dragDistance = 6
/** As long as the mark on a tab that came over. */
const landingMs = 700
/** The click that ends a drag comes with the release of the button. */
const clicksIgnoredMs = 20

const { getState, setState } = tabDragStore

let endedAt = Number.NEGATIVE_INFINITY

export const isDragClick = ({ timeStamp }: { readonly timeStamp: number }): boolean =>
  timeStamp - endedAt < clicksIgnoredMs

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

/** For a press on a tab. A finger scrolls the strip instead. */
export const startTabDrag = (event: ReactPointerEvent, tab: Omit<DraggedTab, "key">): void => {
  const { clientX, clientY, pointerId, currentTarget } = event
  if (event.button !== 0 || !event.isPrimary || event.pointerType === "touch") return
  const key = tabsOfSide(tab.side).find(({ id }) => id === tab.id)?.key
  if (key === undefined) return
  const grip = clientX - currentTarget.getBoundingClientRect().left
  let drag: Drag | null = null
  let last: Point = { x: clientX, y: clientY }
  let frame = 0

  const begin = (): Drag => {
    const dragged = { ...tab, key }
    setState({ ...nothing, dragged, landed: null, said: "" })
    return {
      tab: dragged,
      grip,
      slots: { main: measureSlots("main"), panel: measureSlots("panel") },
    }
  }
  const scroll = () => {
    scrollStripAt("main", last)
    scrollStripAt("panel", last)
    frame = requestAnimationFrame(scroll)
  }
  const listening = new AbortController()
  const end = () => {
    listening.abort()
    cancelAnimationFrame(frame)
  }
  const cancel = () => {
    end()
    if (drag) setState(nothing)
  }
  const onPointer = (type: string, run: (point: Point, time: number) => void) =>
    window.addEventListener(
      type,
      other => {
        const { pointerId: id, clientX: x, clientY: y } = other as PointerEvent
        if (id === pointerId) run({ x, y }, other.timeStamp)
      },
      { capture: true, signal: listening.signal },
    )
  onPointer("pointermove", point => {
    last = point
    if (!drag) {
      if (Math.hypot(point.x - clientX, point.y - clientY) < dragDistance) return
      drag = begin()
      scroll()
    }
    follow(drag, point)
  })
  onPointer("pointerup", (point, time) => {
    end()
    if (!drag) return
    endedAt = time
    drop(drag, point)
  })
  onPointer("pointercancel", cancel)
  window.addEventListener("blur", cancel, { signal: listening.signal })
  window.addEventListener(
    "keydown",
    pressed => {
      if (!drag || pressed.key !== "Escape") return
      pressed.preventDefault()
      pressed.stopImmediatePropagation()
      cancel()
    },
    { capture: true, signal: listening.signal },
  )
}
