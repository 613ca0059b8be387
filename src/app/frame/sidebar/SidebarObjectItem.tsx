/*
 * Draws one note as a sidebar link with its icon and the last part of its title. The row takes
 * only an id and reads the object from the store, so it follows changes by itself. A press can
 * start a drag if the parent passes a handler, and a plain click closes the sidebar sheet while
 * the link does the navigation.
 */
import type { MouseEvent, PointerEvent } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { isLive } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { splitTitleParent } from "#model/titles/titlePaths.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isDragClick } from "#shared/lib/pointerDrag.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { sidebarRowClass } from "./SidebarRow.tsx"
import { closeSidebarSheet } from "./sidebarState.ts"

interface SidebarObjectItemProps {
  readonly objectId: string
  readonly active: boolean
  /**
   * Its presence makes the row draggable: it sets `data-drag-id` for finding the row and switches
   * off the browser's own dragging of links.
   */
  readonly onGrab?: (press: PointerEvent) => void
  /** Where a dragged item would land. */
  readonly marker?: "before" | "after" | null
}

export const SidebarObjectItem = ({ objectId, active, onGrab, marker }: SidebarObjectItemProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  // An id can outlast its object, so a missing or deleted one gives no row instead of an error.
  if (!object || !isLive(object)) return null
  const open = (event: MouseEvent) => {
    // The click that ends a drag must not follow the link or close the sheet.
    if (isDragClick(event)) event.preventDefault()
    else closeSidebarSheet()
  }
  return (
    <ObjectLink
      objectId={objectId}
      title={object.title}
      aria-current={active ? "page" : undefined}
      data-drag-id={onGrab && objectId}
      draggable={onGrab ? false : undefined}
      onPointerDown={onGrab}
      onClick={open}
      className={sidebarRowClass}
    >
      <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
      <span className="truncate">{splitTitleParent(object.title).leaf}</span>
      {marker && (
        <span
          className={classNames(
            "absolute inset-x-2 h-0.5 rounded-full bg-indicator",
            marker === "before" ? "-top-[1.5px]" : "-bottom-[1.5px]",
          )}
        />
      )}
    </ObjectLink>
  )
}
