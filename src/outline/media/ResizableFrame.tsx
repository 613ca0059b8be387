import { type ComponentProps, type PointerEvent, useState } from "react"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"

interface ResizableFrameProps extends Omit<ComponentProps<"iframe">, "height"> {
  readonly height: number
  readonly clamp: (height: number) => number
  /** Null for the usual height. */
  readonly onHeight: (height: number | null) => void
  readonly label: string
  /** The attribute that marks the handle. */
  readonly resizeAttribute: `data-${string}`
  readonly title: string
}

/**
 * A page in a frame, with a handle under it that makes the frame higher. Until its address is known the
 * room is kept free, so that nothing below it moves.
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
          // Else the page in it would take the pointer.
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
