/*
 * Lets the user drag tabs within a strip or between the main side and the panel. Start records the
 * tab in tabDragStore, each move updates where it would land on the other side, and the drop reads
 * both from there. A drop first tries to move the tab across and otherwise to reorder it within
 * its own side. The order matters, since both need the dragged tab that cancel clears.
 */
import {
  type Announcements,
  DndContext,
  type DragEndEvent,
  type DragMoveEvent,
  DragOverlay,
  type DragStartEvent,
  MeasuringStrategy,
  useSensor,
  useSensors,
} from "@dnd-kit/core"
import { type ReactNode, useState } from "react"
import { createPortal } from "react-dom"
import { mainTabsStore } from "#core/navigation/mainTabs.ts"
import { panelAllowed, panelStore } from "#core/navigation/panel.ts"
import { dropIndex, moveTabInList } from "#core/navigation/tabList.ts"
import { moveMainTabToPanel, movePanelTabToMain } from "#core/navigation/tabMoves.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { TabDragFace } from "./TabFaces.tsx"
import {
  dragDataOf,
  TabDragSensor,
  type TabDragState,
  tabCollision,
  tabDragStore,
  tabIdsOfSide,
  tabsOfSide,
} from "./tabDrag.ts"

const { getState, setState } = tabDragStore

/** As long as the mark on a tab that came over from the other side. */
const landingMs = 700

/** The library speaks of draggable items; we say where a tab went. */
const silence: Announcements = {
  onDragStart: () => undefined,
  onDragOver: () => undefined,
  onDragEnd: () => undefined,
  onDragCancel: () => undefined,
}

const start = ({ active }: DragStartEvent): void => {
  // The key is noted along with the id, so that the drop can tell whether the tab still stands for
  // the same thing. If no such tab is found, nothing is recorded and the later steps have no
  // effect.
  const data = dragDataOf(active)
  const id = String(active.id)
  const key = data && tabsOfSide(data.side).find(tab => tab.id === id)?.key
  if (data?.kind !== "tab" || key === undefined) return
  setState({
    dragged: { ...data.face, id, key, side: data.side },
    into: null,
    landed: null,
  })
}

/**
 * A move event holds the press that began the drag and the distance since: pressed at 200 and
 * moved by 35 gives 235.
 */
const pointerX = ({ activatorEvent, delta }: DragMoveEvent): number =>
  (activatorEvent as globalThis.PointerEvent).clientX + delta.x

/** Where the dragged tab would land on the other side; undefined leaves it as it was. */
const landingPlace = (event: DragMoveEvent): TabDragState["into"] | undefined => {
  const { dragged } = getState()
  const { over } = event
  const target = dragDataOf(over)
  // Null means no place on the other side. Over its own side the tab has none either, as reorder
  // handles that at the drop.
  if (!dragged || !over || !target || target.side === dragged.side) return null
  // The panel takes only tabs with an object, and only while it is allowed.
  if (target.side === "panel" && (!dragged.objectId || !panelAllowed())) return null
  // The gap shown for the tab can itself come under the pointer. Keeping the place then stops the
  // gap from jumping away.
  if (target.kind === "ghost") return undefined
  const ids = tabIdsOfSide(target.side)
  // Over a zone or the free part of a strip there is no tab to compare with, so dropIndex gets
  // null for both the tab and its rectangle.
  const overTab = target.kind === "tab" ? String(over.id) : null
  return {
    side: target.side,
    index: dropIndex(ids, overTab, pointerX(event), overTab ? over.rect : null),
    via: target.kind === "zone" ? "zone" : "strip",
  }
}

const follow = (event: DragMoveEvent): void => {
  const into = landingPlace(event)
  const before = getState().into
  if (into === undefined) return
  // The place is a new object on each move, so its fields are compared, and the store changes only
  // when the place does.
  const isSame =
    into?.side === before?.side && into?.index === before?.index && into?.via === before?.via
  if (!isSame) setState({ into })
}

/** The tab may have gone, or its strip moved on to another place, while it was being dragged. */
const isStillThere = ({ id, key, side }: NonNullable<TabDragState["dragged"]>): boolean =>
  tabsOfSide(side).some(tab => tab.id === id && tab.key === key)

/**
 * Answers whether it has taken the drop. If not, the caller goes on to reorder and cancel.
 */
const moveAcross = (): boolean => {
  const { dragged, into } = getState()
  if (!dragged || !into || into.side === dragged.side || !isStillThere(dragged)) return false
  const move = into.side === "panel" ? moveMainTabToPanel : movePanelTabToMain
  void move(dragged.id, into.index)
  const { objectId } = dragged
  const landed = objectId ? { side: into.side, objectId } : null
  // The drag state is cleared one frame after the move is requested, in the same step that sets
  // the landing mark.
  requestAnimationFrame(() => {
    setState({ dragged: null, into: null, landed })
    setTimeout(() => {
      // Compares the object itself, so an old timer cannot remove the mark of a later move.
      if (getState().landed === landed) setState({ landed: null })
    }, landingMs)
  })
  return true
}

/** Answers the place that the tab now has, counted from one. */
const reorder = ({ over }: DragEndEvent): number | null => {
  const { dragged } = getState()
  const target = dragDataOf(over)
  // Only a drop on another tab of the same side changes the order.
  if (!dragged || !over || target?.kind !== "tab" || target.side !== dragged.side) return null
  if (over.id === dragged.id || !isStillThere(dragged)) return null
  // Dropped on the third tab, the index is 2 and the answer 3.
  const index = tabIdsOfSide(dragged.side).indexOf(String(over.id))
  if (index < 0) return null
  if (dragged.side === "main") {
    mainTabsStore.setState(state => moveTabInList(state, dragged.id, index))
  } else panelStore.setState(state => moveTabInList(state, dragged.id, index))
  return index + 1
}

const cancel = (): void => setState({ dragged: null, into: null })

export const TabDragContext = ({ children }: { readonly children: ReactNode }) => {
  // The pointer must move 6 pixels before a drag begins, so a slight slip stays a press.
  const sensors = useSensors(useSensor(TabDragSensor, { activationConstraint: { distance: 6 } }))
  const dragged = useStateStore(tabDragStore, state => state.dragged)
  const [said, setSaid] = useState("")
  const end = (event: DragEndEvent) => {
    if (moveAcross()) return
    const position = reorder(event)
    if (position !== null) setSaid(translate("workspaceTabs.moved", { position }))
    cancel()
  }
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={tabCollision}
      measuring={{ droppable: { strategy: MeasuringStrategy.Always } }}
      autoScroll={{ threshold: { x: 0.15, y: 0 } }}
      accessibility={{
        announcements: silence,
        screenReaderInstructions: { draggable: "" },
      }}
      onDragStart={start}
      onDragMove={follow}
      onDragOver={follow}
      onDragEnd={end}
      onDragCancel={cancel}
    >
      {children}
      <p aria-live="polite" className="sr-only">
        {said}
      </p>
      {createPortal(
        <DragOverlay dropAnimation={null} zIndex={70}>
          {dragged && <TabDragFace {...dragged} />}
        </DragOverlay>,
        document.body,
      )}
    </DndContext>
  )
}
