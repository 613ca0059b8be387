import { useDroppable } from "@dnd-kit/core"
import { Pin } from "lucide-react"
import type { Side } from "#core/navigation/focusSide.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { type TabDragData, type TabFace, tabDragStore } from "./tabDrag.ts"

export const PinMark = () => (
  <Pin
    role="img"
    aria-hidden={false}
    aria-label={translate("workspaceTabs.pinned")}
    className="size-3 text-tab-pin"
  />
)

/** The copy of a dragged tab that follows the pointer. */
export const TabDragFace = ({ title, icon, pinned, compact }: TabFace) => (
  <div
    className={classNames(
      "floating flex h-7.5 items-center gap-[7px] rounded-md px-2.5",
      compact ? "w-9 justify-center" : "w-fit max-w-50 min-w-24",
    )}
  >
    {icon}
    {!compact && (
      <>
        {pinned && <PinMark />}
        <span className="truncate">{title}</span>
      </>
    )}
  </div>
)

/** The gap in a strip that a tab from the other side would fill. */
export const TabDropGhost = ({ side }: { readonly side: Side }) => {
  const data: TabDragData = { kind: "ghost", side }
  const { setNodeRef } = useDroppable({ id: `ghost:${side}`, data })
  const isCompact = useStateStore(tabDragStore, ({ dragged }) => dragged?.compact)
  return (
    <div
      ref={setNodeRef}
      aria-hidden
      data-tab-ghost=""
      className={classNames(
        "h-7.5 flex-none rounded-md bg-indicator/12 inset-ring inset-ring-indicator/45",
        isCompact ? "w-9" : "w-28",
      )}
    />
  )
}
