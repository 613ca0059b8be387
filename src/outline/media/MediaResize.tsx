/** Dragging a picture, a video or a drawing wider and narrower by its right edge. */
import { type PointerEvent, type RefObject, useRef, useState } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { displayWidthOf, minDisplayWidth } from "#model/links/mediaFiles.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { useOutlineContext } from "../state/outlineContext.ts"
import "./mediaFrame.css"

type ResizedKind = "image" | "video" | "diagram" | "code-diagram"

interface MediaResize {
  /** As wide as the row. */
  readonly box: RefObject<HTMLDivElement | null>
  /** What is resized, inside the box. */
  readonly frame: RefObject<HTMLDivElement | null>
  /** The width that the user has chosen. */
  readonly saved: number | undefined
  /** The width to draw: the saved one, or the one of the drag that runs. */
  readonly width: number | undefined
  /** Null while nothing is dragged. */
  readonly dragWidth: number | null
  /** Null for the natural width. */
  readonly setWidth: (width: number | null) => void
  readonly handlers: {
    readonly onPointerDown: (event: PointerEvent) => void
    readonly onPointerMove: (event: PointerEvent) => void
    readonly onPointerUp: () => void
    readonly onPointerCancel: () => void
    readonly onDoubleClick: () => void
  }
}

interface Drag {
  readonly x: number
  readonly start: number
  readonly max: number
  width: number
}

/** Without the id of a block nothing is stored. */
export const useMediaResize = (
  props: BlockProps | undefined,
  blockId: string | undefined,
): MediaResize => {
  const { pane } = useOutlineContext()
  const box = useRef<HTMLDivElement>(null)
  const frame = useRef<HTMLDivElement>(null)
  const drag = useRef<Drag | null>(null)
  const [dragWidth, setDragWidth] = useState<number | null>(null)
  const saved = displayWidthOf(props)

  const setWidth = (width: number | null) => {
    if (blockId) dispatch({ type: "setImageWidth", id: blockId, width }, undefined, pane)
  }
  const end = (): Drag | null => {
    const ended = drag.current
    drag.current = null
    setDragWidth(null)
    return ended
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
        if (event.button !== 0 || start === undefined || max === undefined) return
        event.preventDefault()
        event.stopPropagation()
        event.currentTarget.setPointerCapture(event.pointerId)
        drag.current = {
          x: event.clientX,
          start,
          max: Math.max(max, minDisplayWidth),
          width: start,
        }
        setDragWidth(start)
      },
      onPointerMove: ({ clientX }) => {
        const { current } = drag
        if (!current) return
        const wanted = Math.max(current.start + clientX - current.x, minDisplayWidth)
        current.width = Math.round(Math.min(wanted, current.max))
        setDragWidth(current.width)
      },
      onPointerUp: () => {
        const ended = end()
        if (ended && Math.round(ended.width) !== Math.round(ended.start)) setWidth(ended.width)
      },
      onPointerCancel: () => void end(),
      onDoubleClick: () => setWidth(null),
    },
  }
}

interface MediaResizeHandleProps {
  readonly kind: ResizedKind
  readonly resize: MediaResize
}

/** Stands inside the frame, over its right edge. */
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

/** How wide it is by now; shown in place of the tools during the drag. */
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
