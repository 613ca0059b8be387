/** Changing the width of a picture, video or drawing by dragging its right edge. */
import { type PointerEvent, type RefObject, useRef, useState } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { displayWidthOf, minDisplayWidth } from "#model/links/mediaFiles.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"
import { useOutlineContext } from "../state/outlineContext.ts"
import "./mediaFrame.css"

type ResizedKind = "image" | "video" | "diagram" | "code-diagram"

interface MediaResize {
  /** An element as wide as the row. */
  readonly box: RefObject<HTMLDivElement | null>
  /** The resized element inside the box. */
  readonly frame: RefObject<HTMLDivElement | null>
  /** The width that the user has chosen before. */
  readonly saved: number | undefined
  /** The width to draw: that of the running drag, else the saved one. */
  readonly width: number | undefined
  /** The width of the running drag, else null. */
  readonly dragWidth: number | null
  /** Null restores the natural width. */
  readonly setWidth: (width: number | null) => void
  readonly handlers: {
    readonly onPointerDown: (event: PointerEvent) => void
    readonly onDoubleClick: () => void
  }
}

/** Without `blockId` the width isn't saved. */
export const useMediaResize = (
  props: BlockProps | undefined,
  blockId: string | undefined,
): MediaResize => {
  const { pane } = useOutlineContext()
  const box = useRef<HTMLDivElement>(null)
  const frame = useRef<HTMLDivElement>(null)
  const [dragWidth, setDragWidth] = useState<number | null>(null)
  const saved = displayWidthOf(props)

  const setWidth = (width: number | null) => {
    if (blockId) dispatch({ type: "setImageWidth", id: blockId, width }, undefined, pane)
  }
  return {
    box,
    frame,
    saved,
    width: dragWidth ?? saved,
    dragWidth,
    setWidth,
    handlers: {
      onPointerDown: event => {
        const start = frame.current?.getBoundingClientRect().width
        const max = box.current?.getBoundingClientRect().width
        if (start === undefined || max === undefined) return
        event.stopPropagation()
        let width = start
        startPointerDrag(event, {
          begin: () => setDragWidth(start),
          move: (_, dx) => {
            width = Math.round(clamp(start + dx, minDisplayWidth, Math.max(max, minDisplayWidth)))
            setDragWidth(width)
          },
          end: release => {
            setDragWidth(null)
            if (release && Math.round(width) !== Math.round(start)) setWidth(width)
          },
        })
      },
      onDoubleClick: () => setWidth(null),
    },
  }
}

interface MediaResizeHandleProps {
  readonly kind: ResizedKind
  readonly resize: MediaResize
}

/** The handle over the right edge of the frame, in which it must stand. */
export const MediaResizeHandle = ({ kind, resize }: MediaResizeHandleProps) => {
  const label = translate("mediaBlock.resizeHandle")
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={label}
      title={kind === "video" ? undefined : label}
      className="media-resize"
      data-dragged={resize.dragWidth === null ? undefined : ""}
      {...{ [`data-${kind}-resize`]: "" }}
      {...resize.handlers}
    />
  )
}

/** Shows the present width in place of the tools during a drag. */
export const ResizeWidthBadge = ({
  kind,
  width,
}: {
  readonly kind: ResizedKind
  readonly width: number
}) => (
  <span className="media-width" {...{ [`data-${kind}-size`]: "" }}>
    {Math.round(width)} px
  </span>
)
