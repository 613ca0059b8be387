import { createPortal } from "react-dom"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { TabDragFace } from "./TabFaces.tsx"
import { dragPlaceStore, type TabFace, tabDragStore } from "./tabDragState.ts"

const FloatingTab = ({ face }: { readonly face: TabFace }) => {
  const { x, y } = useStateStore(dragPlaceStore, place => place)
  return createPortal(
    <div
      className="pointer-events-none fixed top-0 left-0 z-70"
      style={{ transform: `translate(${x}px, ${y}px)` }}
    >
      <TabDragFace face={face} />
    </div>,
    document.body,
  )
}

/** The tab that is being dragged, above everything else, and what screen readers hear of it. */
export const TabDragLayer = () => {
  const dragged = useStateStore(tabDragStore, state => state.dragged)
  const said = useStateStore(tabDragStore, state => state.said)
  return (
    <>
      {dragged && <FloatingTab face={dragged} />}
      <p aria-live="polite" className="sr-only">
        {said}
      </p>
    </>
  )
}
