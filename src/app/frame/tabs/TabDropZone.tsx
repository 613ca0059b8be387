/*
 * Shows where a tab dragged from the other side would land when it is held outside the strip. The
 * outer element stays mounted and lets the pointer through, so its box can be measured without
 * blocking the page below. Only the message inside depends on the shared drag state.
 */
import type { Side } from "#core/navigation/tabs/focusSide.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { tabDragStore } from "./tabDragState.ts"

/** The whole side takes tabs from the other one, and says so while one is held over it. */
export const TabDropZone = ({ side }: { readonly side: Side }) => {
  // Undefined means no message. While the tab is held over the strip itself, `via` is "strip" and
  // this stays undefined. The check below is against undefined, so an empty title would still show
  // the frame.
  const title = useStateStore(tabDragStore, ({ into, dragged }) =>
    into?.side === side && into.via === "zone" ? dragged?.title : undefined,
  )
  return (
    <div
      data-tab-drop-zone={side}
      className="pointer-events-none absolute inset-0 z-20 rounded-[inherit]"
    >
      {title !== undefined && (
        <div className="fade-in absolute inset-1.5 grid place-items-center rounded-lg bg-indicator/6 inset-ring-2 inset-ring-indicator/50">
          <span className="floating max-w-72 truncate px-3.5 py-2 font-medium">
            {translate(
              side === "panel" ? "workspaceTabs.dropToPanel" : "workspaceTabs.dropToMain",
              { title },
            )}
          </span>
        </div>
      )}
    </div>
  )
}
