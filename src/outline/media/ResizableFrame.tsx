import { type ComponentProps, type PointerEvent, useState } from "react"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"

interface ResizableFrameProps extends Omit<ComponentProps<"iframe">, "height"> {
  readonly height: number
  readonly clamp: (height: number) => number
  /** Null restores the usual height. */
  readonly onHeight: (height: number | null) => void
  readonly label: string
  /** The attribute that marks the handle for styles and tests. */
  readonly resizeAttribute: `data-${string}`
  readonly title: string
}

/**
 * A web page in a frame, with a handle below to change its height. The space is reserved until the
 * address is known, so that nothing below moves.
 */
export const ResizableFrame = ({
  height,
  clamp,
  onHeight,
  label,
  resizeAttribute,
  title,
  ...frame
}: ResizableFrameProps) => {
  const [dragHeight, setDragHeight] = useState<number | null>(null)

  const start = (event: PointerEvent) => {
    event.stopPropagation()
    let next = height
    startPointerDrag(event, {
      begin: () => setDragHeight(height),
      move: (_, _dx, dy) => {
        next = clamp(height + dy)
        setDragHeight(next)
      },
      end: release => {
        setDragHeight(null)
        if (release && next !== height) onHeight(next)
      },
    })
  }

  const look = { className: "frame-page", style: { height: dragHeight ?? height } }

  return (
    <>
      {frame.src ? (
        <iframe
          {...frame}
          {...look}
          title={title}
          // During a drag the page in the frame must not get the pointer.
          data-dragged={dragHeight === null ? undefined : ""}
        />
      ) : (
        <div {...look} />
      )}
      <button
        type="button"
        tabIndex={-1}
        aria-label={label}
        title={label}
        className="frame-resize"
        {...{ [resizeAttribute]: "" }}
        onPointerDown={start}
        onDoubleClick={() => onHeight(null)}
      />
    </>
  )
}
