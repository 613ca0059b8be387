import { inAppShell, isAppleMobile } from "#shared/lib/platform.ts"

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
