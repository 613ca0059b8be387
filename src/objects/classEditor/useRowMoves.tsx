/** Reorders a list by dragging a row's grip, or by two buttons for keyboards and touch screens. */
import { ChevronDown, ChevronUp, GripVertical } from "lucide-react"
import { useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import "./classEditor.css"

/** Shows the buttons only when they are needed, and without taking space from the row. */
export const onDemandClass =
  "absolute end-0 flex bg-popover opacity-0 touch:static group-focus-within/row:opacity-100 group-hover/row:opacity-100 touch:opacity-100"

/** A dropped row takes the place of the row below the pointer. */
export const useRowMoves = (
  ids: readonly string[],
  moveTo: (id: string, index: number) => void,
) => {
  const [dragged, setDragged] = useState<string | null>(null)
  const { list, marker, start } = useDragReorder<HTMLDivElement>((id, target) =>
    moveTo(id, ids.indexOf(target)),
  )
  const isDraggedDown = ids.indexOf(marker?.id ?? "") > ids.indexOf(dragged ?? "")

  /** Attributes for the row's element. */
  const rowProps = (id: string) => ({
    "data-drag-id": id,
    "data-dragged": marker && id === dragged ? "" : undefined,
    "data-drop":
      marker?.id === id && id !== dragged ? (isDraggedDown ? "after" : "before") : undefined,
    className: "class-editor-row group/row",
  })
  const grip = (id: string) => (
    <span
      aria-hidden
      data-grip=""
      className="grid h-7 w-4 flex-none cursor-grab place-items-center text-muted-foreground opacity-50 hover:opacity-100 touch:hidden"
      onPointerDown={event => {
        setDragged(id)
        start(event, id)
      }}
    >
      <GripVertical className="size-3.5" />
    </span>
  )
  const moveButtons = (id: string, name: string) => {
    const index = ids.indexOf(id)
    return (
      <>
        <IconButton
          size="sm"
          label={translate("objectTypes.moveUp", { name })}
          disabled={index === 0}
          className="touch:w-8!"
          onClick={() => moveTo(id, index - 1)}
        >
          <ChevronUp aria-hidden className="size-3.5" />
        </IconButton>
        <IconButton
          size="sm"
          label={translate("objectTypes.moveDown", { name })}
          disabled={index === ids.length - 1}
          className="touch:w-8!"
          onClick={() => moveTo(id, index + 1)}
        >
          <ChevronDown aria-hidden className="size-3.5" />
        </IconButton>
      </>
    )
  }
  return { list, rowProps, grip, moveButtons }
}
