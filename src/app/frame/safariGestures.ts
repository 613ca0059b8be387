/** Gestures that Apple's browsers don't report to pages as other browsers do. */
import { inAppShell, isAppleMobile } from "#shared/lib/platform.ts"

// A long press

const pressTime = 500
/** If the finger moves farther than this, it scrolls. */
const tolerance = 10

/** For these elements the system has its own menus. */
const ownMenus = "a[href], img, video, input, textarea, [contenteditable]"

/**
 * Opens the context menu by a long press. Other systems do that by themselves. Returns a function
 * that ends it.
 */
export const openMenusByLongPress = (): (() => void) => {
  const stopper = new AbortController()
  const { signal } = stopper
  let timer = 0
  let start = { clientX: 0, clientY: 0 }
  let isTaken = false
  const cancel = () => clearTimeout(timer)

  const begin = ({ touches, target }: TouchEvent) => {
    cancel()
    isTaken = false
    const [touch] = touches
    if (!touch || touches.length > 1 || !(target instanceof Element)) return
    if (target.closest(ownMenus)) return
    start = { clientX: touch.clientX, clientY: touch.clientY }
    timer = window.setTimeout(() => {
      const press = { ...start, bubbles: true, cancelable: true, button: 2 }
      isTaken = !target.dispatchEvent(new MouseEvent("contextmenu", press))
      // The system has selected the word below the finger by now, and would show a menu for it.
      const selection = document.getSelection()
      if (isTaken && !selection?.isCollapsed) selection?.removeAllRanges()
    }, pressTime)
  }
  const move = ({ touches }: TouchEvent) => {
    const [touch] = touches
    const { clientX, clientY } = start
    if (touch && Math.hypot(touch.clientX - clientX, touch.clientY - clientY) > tolerance) cancel()
  }
  const end = (event: TouchEvent) => {
    cancel()
    // Lifting the finger would otherwise press something below the menu, or choose an entry.
    if (isTaken) event.preventDefault()
  }

  if (isAppleMobile() && !inAppShell()) {
    document.addEventListener("touchstart", begin, { signal, passive: true })
    document.addEventListener("touchmove", move, { signal, passive: true })
    document.addEventListener("touchend", end, { signal, passive: false })
    document.addEventListener("touchcancel", cancel, { signal })
  }
  return () => stopper.abort()
}

// A pinch on a trackpad

interface PinchEvent extends MouseEvent {
  /** The ratio to the size at the start of the gesture. */
  readonly scale: number
}

const turnWheel = ({ target, clientX, clientY }: MouseEvent, deltaY: number): boolean => {
  const place = { clientX, clientY, bubbles: true, cancelable: true }
  return target!.dispatchEvent(new WheelEvent("wheel", { ...place, deltaY, ctrlKey: true }))
}

/**
 * Most browsers report a pinch on a trackpad as a wheel event with Ctrl, by which graphs and
 * pictures zoom. Safari has its own events, and would zoom the whole page. This converts them.
 */
export const sendPinchAsWheel = (): (() => void) => {
  const listening = new AbortController()
  let scale = 1
  const send = (event: Event) => {
    // The drawing canvas handles Safari's events itself.
    if (event.defaultPrevented) return
    const pinch = event as PinchEvent
    if (event.type === "gesturestart") scale = 1
    // An event without any movement would have no effect, and Safari would zoom the page.
    const deltaY = -100 * Math.log(pinch.scale / scale) || 0.01
    scale = pinch.scale
    if (!turnWheel(pinch, deltaY)) event.preventDefault()
  }
  // On touch screens pointer events report each finger already.
  if (!isAppleMobile()) {
    const options = { signal: listening.signal, passive: false }
    for (const type of ["gesturestart", "gesturechange"]) addEventListener(type, send, options)
  }
  return () => listening.abort()
}
