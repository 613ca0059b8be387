import { useDroppable } from "@dnd-kit/core"
import type { Side } from "#core/navigation/focusSide.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { type TabDragData, tabDragStore } from "./tabDrag.ts"

/** The whole side takes tabs from the other one, and says so while one is held over it. */
export const TabDropZone = ({ side }: { readonly side: Side }) => {
  const data: TabDragData = { kind: "zone", side }
  const { setNodeRef } = useDroppable({ id: `zone:${side}`, data })
  const { into, dragged } = useStateStore(tabDragStore, state => state)
  const isTarget = into?.side === side && into.via === "zone"
  return (
    <div
      ref={setNodeRef}
      data-tab-drop-zone={side}
      className="pointer-events-none absolute inset-0 z-20 rounded-[inherit]"
    >
      {isTarget && dragged && (
        <div className="fade-in absolute inset-1.5 grid place-items-center rounded-lg bg-indicator/6 inset-ring-2 inset-ring-indicator/50">
          <span className="floating max-w-72 truncate px-3.5 py-2 font-medium">
            {translate(
              side === "panel" ? "workspaceTabs.dropToPanel" : "workspaceTabs.dropToMain",
              {
                title: dragged.title,
              },
            )}
          </span>
        </div>
      )}
    </div>
  )
}
