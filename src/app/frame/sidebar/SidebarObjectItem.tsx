import type { MouseEvent, PointerEvent } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { isLive } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { splitTitleParent } from "#model/titles/titlePaths.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { sidebarRowClass } from "./SidebarRow.tsx"
import { closeSidebarSheet } from "./sidebarState.ts"

interface SidebarObjectItemProps {
  readonly objectId: string
  readonly active: boolean
  readonly drag?: {
    readonly onPointerDown: (event: PointerEvent) => void
    /** The click that ends a drag is none. */
    readonly isDragEnd: () => boolean
  }
  /** Where a dragged item would land. */
  readonly marker?: "before" | "after" | null
}

export const SidebarObjectItem = ({ objectId, active, drag, marker }: SidebarObjectItemProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  if (!object || !isLive(object)) return null
  const open = (event: MouseEvent) => {
    if (drag?.isDragEnd()) event.preventDefault()
    else closeSidebarSheet()
  }
  return (
    <ObjectLink
      objectId={objectId}
      title={object.title}
      aria-current={active ? "page" : undefined}
      data-drag-id={drag && objectId}
      draggable={drag ? false : undefined}
      onPointerDown={drag?.onPointerDown}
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
