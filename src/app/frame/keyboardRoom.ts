import { activeEditor } from "#editor/surface/sharedEditor.ts"
import {
  coveredByKeyboard,
  inAppShell,
  isAppleMobile,
  keyboardHeight,
} from "#shared/lib/platform.ts"

/** The height of the window that the keyboard doesn't cover. */
const freeHeight = (): number => innerHeight - keyboardHeight()

/**
 * Apple's phones zoom into the page when a text of less than 16 px gets the caret. This prevents
 * that. Only they still let the user zoom by pinching then, so other phones don't get it.
 */
const keepScale = (): void => {
  const viewport = document.querySelector<HTMLMetaElement>('meta[name="viewport"]')
  if (viewport && isAppleMobile()) viewport.content += ", maximum-scale=1"
}

/**
 * Sets variables from which dialogs compute their place above the keyboard. The browser may have
 * pushed the page up for it.
 */
const placeDialogs = (): void => {
  const { style } = document.documentElement
  const places = {
    "--keyboard": keyboardHeight(),
    "--pushed": keyboardHeight() - coveredByKeyboard(),
  }
  for (const [name, place] of Object.entries(places)) {
    const value = `${place}px`
    if (style.getPropertyValue(name) !== value) style.setProperty(name, value)
  }
}

/**
 * Makes notes usable while the keyboard of a phone is open: they can be scrolled further, and the
 * line with the caret stays above the keyboard. Returns a function that ends this.
 */
export const keepRoomForKeyboard = (): (() => void) => {
  keepScale()
  let free = freeHeight()
  const makeRoom = () => {
    placeDialogs()
    if (free === freeHeight()) return
    const isLess = freeHeight() < free
    free = freeHeight()
    const view = activeEditor?.view
    // In native shells the page itself gets lower, and the keyboard covers nothing.
    if (!isLess || (!keyboardHeight() && !inAppShell())) return
    if (view?.hasFocus() && !view.composing) view.dispatch(view.state.tr.scrollIntoView())
  }
  const viewport = globalThis.visualViewport
  viewport?.addEventListener("resize", makeRoom)
  viewport?.addEventListener("scroll", placeDialogs)
  return () => {
    viewport?.removeEventListener("resize", makeRoom)
    viewport?.removeEventListener("scroll", placeDialogs)
  }
}
