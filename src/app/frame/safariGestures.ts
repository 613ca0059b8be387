/** Gestures that Apple's browsers keep to themselves, for the page to hear of as in all others. */
import { inAppShell, isAppleMobile } from "#shared/lib/platform.ts"

// A long press

const pressTime = 500
/** A finger that moves farther is scrolling. */
const tolerance = 10

/** The system has menus of its own for them. */
const ownMenus = "a[href], img, video, input, textarea, [contenteditable]"

/**
 * Everywhere else a long press opens the menu that a mouse opens with its right button. Apple's phones
 * and tablets tell a page nothing of it, so the page has to notice by itself. Answers the function that
 * stops that.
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
      // By then the system has selected the word under the finger, and would show a menu for it too.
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
    // It would press what lies under the menu, or choose from it.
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
  /** Against the size at the start of the pinch. */
  readonly scale: number
}

const turnWheel = ({ target, clientX, clientY }: MouseEvent, deltaY: number): boolean => {
  const place = { clientX, clientY, bubbles: true, cancelable: true }
  return target!.dispatchEvent(new WheelEvent("wheel", { ...place, deltaY, ctrlKey: true }))
}

/**
 * Most browsers send a pinch on a trackpad as a turn of the wheel with Ctrl held, which graphs, maps
 * and pictures zoom by. Safari has events of its own for it, and would zoom the whole page.
 */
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
