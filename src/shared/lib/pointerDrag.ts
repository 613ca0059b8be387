/**
 * The one way to drag, for edges that are pulled as for tabs, rows and blocks that are carried away: a
 * press is followed until it is let go, wherever that is.
 */
import { isComposingKey } from "./keyLayers.ts"

/**
 * From React or from the browser. A `mousedown` is followed by the events of the mouse; a finger makes
 * them only when it taps.
 */
export interface Press
  extends Pick<MouseEvent, "type" | "button" | "clientX" | "clientY" | "preventDefault"> {
  readonly currentTarget: EventTarget | null
  readonly pointerId?: number
  readonly pointerType?: string
}

interface PointerDrag {
  /**
   * What can be clicked, too, is dragged only from so many pixels on. Then a finger scrolls instead of
   * dragging it, and Escape breaks the drag off.
   */
  readonly distance?: number
  readonly begin?: () => void
  /** How far the pointer has come since the press. */
  readonly move: (event: PointerEvent, dx: number, dy: number) => void
  /** Null when the drag was broken off. */
  readonly end?: (release: PointerEvent | null) => void
  /** It was let go before it became a drag. */
  readonly click?: () => void
}

/** The browser reports the click that ends a drag with the release of the button. */
const clicksIgnoredMs = 20

let endedAt = Number.NEGATIVE_INFINITY

/** The click only ended a drag, so that it does nothing. */
export const isDragClick = ({ timeStamp }: { readonly timeStamp: number }): boolean =>
  timeStamp - endedAt < clicksIgnoredMs

/** Answers how to break it off. */
export const startPointerDrag = (
  press: Press,
  { distance = 0, begin, move, end, click }: PointerDrag,
): (() => void) => {
  const { type, clientX, clientY, currentTarget: pressed, pointerId } = press
  const listening = new AbortController()
  let phase: "pressed" | "dragged" | "left" = "pressed"

  const start = () => {
    phase = "dragged"
    // Else the pages that are shown in a page would take the pointer.
    if (pointerId !== undefined) (pressed as Element).setPointerCapture(pointerId)
    begin?.()
  }
  /** The button is still down, and its click comes when it is let go. */
  const leave = () => {
    const wasDragged = phase === "dragged"
    phase = "left"
    if (wasDragged) end?.(null)
  }
  const stop = () => {
    listening.abort()
    leave()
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
    // The button was released where the page couldn't see it.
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
  window.addEventListener("blur", leave, { signal })
  window.addEventListener(
    "keydown",
    event => {
      if (!distance || phase !== "dragged" || event.key !== "Escape" || isComposingKey(event))
        return
      event.preventDefault()
      event.stopImmediatePropagation()
      leave()
    },
    { capture: true, signal },
  )
  return stop
}
