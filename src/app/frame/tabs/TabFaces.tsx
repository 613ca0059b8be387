/*
 * Draws what stands in for a tab during a drag: the copy at the pointer and the gap in the strip
 * it may enter. The copy takes its look from the face passed to it, while the gap reads the
 * dragged tab from the drag store.
 */
import { Pin } from "lucide-react"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { type TabFace, tabDragStore } from "./tabDragState.ts"

/**
 * The pin carries meaning here, so it is exposed to screen readers as a labelled image.
 */
export const PinMark = () => (
  <Pin
    role="img"
    aria-hidden={false}
    aria-label={translate("workspaceTabs.pinned")}
    className="size-3 text-tab-pin"
  />
)

/** The copy of a dragged tab that follows the pointer. */
export const TabDragFace = ({ face }: { readonly face: TabFace }) => {
  // A compact face leaves out the pin along with the title.
  const { title, icon, pinned, compact } = face
  return (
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
}

/** The gap in a strip that a tab from the other side would fill. */
export const TabDropGhost = () => {
  // The gap has one of two fixed widths and doesn't measure the dragged tab. With nothing dragged
  // this is undefined, which gives the wide one.
  const isCompact = useStateStore(tabDragStore, ({ dragged }) => dragged?.compact)
  return (
    <div
      aria-hidden
      data-tab-ghost=""
      className={classNames(
        "h-7.5 flex-none rounded-md bg-indicator/12 inset-ring inset-ring-indicator/45",
        isCompact ? "w-9" : "w-28",
      )}
    />
  )
}
