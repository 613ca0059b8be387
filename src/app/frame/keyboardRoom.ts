import { activeEditor } from "#editor/surface/sharedEditor.ts"
import {
  coveredByKeyboard,
  inAppShell,
  isAppleMobile,
  keyboardHeight,
} from "#shared/lib/platform.ts"

/** What is left of the window. */
const freeHeight = (): number => innerHeight - keyboardHeight()

/**
 * Apple's phones enlarge the page as soon as the caret stands in a text of less than 16 px. They let
 * everybody go on pinching it all the same, which other phones wouldn't.
 */
const keepScale = (): void => {
  const viewport = document.querySelector<HTMLMetaElement>('meta[name="viewport"]')
  if (viewport && isAppleMobile()) viewport.content += ", maximum-scale=1"
}

/** Dialogs stand in what is left of the window, which the browser may have pushed down the page. */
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
 * While the keyboard of a phone is open, a note can be scrolled as much farther as it covers, and the
 * line that is written comes to stand above it. Answers the function that stops watching.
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
    // The shells make the page lower instead of covering it.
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
