import { type ComponentProps, type PointerEvent, useRef, useState } from "react"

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

interface Drag {
  readonly y: number
  readonly start: number
  height: number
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
  const drag = useRef<Drag | null>(null)
  const [dragHeight, setDragHeight] = useState<number | null>(null)

  const start = (event: PointerEvent) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { y: event.clientY, start: height, height }
    setDragHeight(height)
  }
  const move = ({ clientY }: PointerEvent) => {
    const { current } = drag
    if (!current) return
    current.height = clamp(current.start + clientY - current.y)
    setDragHeight(current.height)
  }
  const end = (isStored: boolean) => {
    const ended = drag.current
    drag.current = null
    setDragHeight(null)
    if (isStored && ended && ended.height !== ended.start) onHeight(ended.height)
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
        onPointerMove={move}
        onPointerUp={() => end(true)}
        onPointerCancel={() => end(false)}
        onLostPointerCapture={() => end(false)}
        onDoubleClick={() => onHeight(null)}
      />
    </>
  )
}
