/**
 * Most browsers send a pinch on a trackpad as a turn of the wheel with Ctrl held, which graphs, maps
 * and pictures zoom by. Safari has events of its own for it, and would zoom the whole page.
 */
import { isAppleMobile } from "#shared/lib/platform.ts"

interface PinchEvent extends MouseEvent {
  /** Against the size at the start of the pinch. */
  readonly scale: number
}

const turnWheel = ({ target, clientX, clientY }: MouseEvent, deltaY: number): boolean => {
  const place = { clientX, clientY, bubbles: true, cancelable: true }
  return target!.dispatchEvent(new WheelEvent("wheel", { ...place, deltaY, ctrlKey: true }))
}

export const sendPinchAsWheel = (): (() => void) => {
  const listening = new AbortController()
  let scale = 1
  const send = (event: Event) => {
    // Drawings know these events themselves.
    if (event.defaultPrevented) return
    const pinch = event as PinchEvent
    if (event.type === "gesturestart") scale = 1
    // A wheel that has not turned moves nothing, and the page would have the pinch.
    const deltaY = -100 * Math.log(pinch.scale / scale) || 0.01
    scale = pinch.scale
    if (!turnWheel(pinch, deltaY)) event.preventDefault()
  }
  // With fingers on the screen pointer events tell of each.
  if (!isAppleMobile()) {
    const options = { signal: listening.signal, passive: false }
    for (const type of ["gesturestart", "gesturechange"]) addEventListener(type, send, options)
  }
  return () => listening.abort()
}
