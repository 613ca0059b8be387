/**
 * The one way to drag, for edges as well as for tabs, rows and blocks. It follows a press until the
 * button or finger is lifted, wherever that happens.
 */
import { isComposingKey } from "./keyLayers.ts"

/**
 * A press from React or from the browser. After a `mousedown` only mouse events follow, which a
 * finger makes only when it taps.
 */
export interface Press
  extends Pick<MouseEvent, "type" | "button" | "clientX" | "clientY" | "preventDefault"> {
  readonly currentTarget: EventTarget | null
  readonly pointerId?: number
  readonly pointerType?: string
}

interface PointerDrag {
  /**
   * For elements that can also be clicked: the drag begins only after so many pixels. A finger then
   * scrolls instead of dragging, and Escape ends the drag.
   */
  readonly distance?: number
  readonly begin?: () => void
  /** How far the pointer has come since the press. */
  readonly move: (event: PointerEvent, dx: number, dy: number) => void
  /** `release` is null when the drag was cancelled. */
  readonly end?: (release: PointerEvent | null) => void
  /** Called instead of `end` when the press was no drag, but a click. */
  readonly click?: () => void
}

/** A click that follows a drag within this time belongs to the drag. */
const clicksIgnoredMs = 20

let endedAt = Number.NEGATIVE_INFINITY

/** Whether the click only ended a drag and should do nothing. */
export const isDragClick = ({ timeStamp }: { readonly timeStamp: number }): boolean =>
  timeStamp - endedAt < clicksIgnoredMs

/** Returns the function that cancels the drag. */
export const startPointerDrag = (
  press: Press,
  { distance = 0, begin, move, end, click }: PointerDrag,
): (() => void) => {
  const { type, clientX, clientY, currentTarget: pressed, pointerId } = press
  const listening = new AbortController()
  let phase: "pressed" | "dragged" | "cancelled" = "pressed"

  const start = () => {
    phase = "dragged"
    // Without this, embedded pages would take the pointer while it is over them.
    if (pointerId !== undefined) (pressed as Element).setPointerCapture(pointerId)
    begin?.()
  }
  /** Ends the drag while the button is still down. The click comes when the button is released. */
  const cancel = () => {
    const wasDragged = phase === "dragged"
    phase = "cancelled"
    if (wasDragged) end?.(null)
  }
  const stop = () => {
    listening.abort()
    cancel()
  }

  if (press.button !== 0 || (distance && press.pointerType === "touch")) return stop
  if (!distance) {
    press.preventDefault()
    start()
  }
  const { signal } = listening
  const follow = (what: "move" | "up" | "cancel", run: (event: PointerEvent) => void) =>
    window.addEventListener(
      type.replace("down", what),
      event => {
        const pointer = event as PointerEvent
        if (pointer.pointerId === pointerId) run(pointer)
      },
      { capture: true, signal },
    )
  follow("move", event => {
    // The button was released outside of the page.
    if (!(event.buttons & 1)) return stop()
    const [dx, dy] = [event.clientX - clientX, event.clientY - clientY]
    if (phase === "pressed" && Math.hypot(dx, dy) >= distance) start()
    if (phase === "dragged") move(event, dx, dy)
  })
  follow("up", event => {
    if (event.button !== 0) return
    listening.abort()
    if (phase === "pressed") return click?.()
    endedAt = event.timeStamp
    if (phase === "dragged") end?.(event)
  })
  follow("cancel", stop)
  window.addEventListener("blur", cancel, { signal })
  window.addEventListener(
    "keydown",
    event => {
      if (!distance || phase !== "dragged" || event.key !== "Escape" || isComposingKey(event))
        return
      event.preventDefault()
      event.stopImmediatePropagation()
      cancel()
    },
    { capture: true, signal },
  )
  return stop
}
