/*
 * Draws what is visible of a tab drag: the copy at the pointer, the gap in a strip and the mark
 * over a side. Nothing here changes the tabs; the parts only read the drag stores and so follow
 * whatever the drag code writes there. The pin mark is also used by other lists of tabs.
 */
import { Pin } from "lucide-react"
import { createPortal } from "react-dom"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { dragPlaceStore, type TabFace, tabDragStore } from "./dragTab.ts"

/**
 * Named for screen readers, unlike the decorative icons, because it tells something that the title
 * does not.
 */
export const PinMark = () => (
  <Pin
    role="img"
    aria-hidden={false}
    aria-label={translate("workspaceTabs.pinned")}
    className="size-3 text-tab-pin"
  />
)

/** A copy of the dragged tab that follows the pointer. */
const TabDragFace = ({ face }: { readonly face: TabFace }) => {
  // A compact tab shows its icon alone, without title or pin mark.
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

/** The gap for a tab that is dragged here from the other side. */
export const TabDropGhost = () => {
  // The gap takes the narrow width for a compact tab and the wide one otherwise.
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

/**
 * The place has a store of its own, so a pointer move renders only this component and not the
 * layer around it. The copy lets pointer events through; otherwise it would cover the very targets
 * below it.
 */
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

/** The dragged tab, above everything else, and messages for screen readers. */
export const TabDragLayer = () => {
  const dragged = useStateStore(tabDragStore, state => state.dragged)
  // The paragraph stays mounted even when empty, since screen readers announce changes within a
  // live region that is already there.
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

/** Marks this side of the window while a tab from the other side is dragged over it. */
export const TabDropZone = ({ side }: { readonly side: Side }) => {
  // Gives a title only while the tab would land through this side's zone; over a strip it is
  // undefined and no mark appears. The check against undefined below lets even an empty title show
  // the mark.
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
