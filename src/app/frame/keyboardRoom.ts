import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { inAppShell, isAppleMobile } from "#shared/lib/platform.ts"
import { keyboardHeight } from "#shared/lib/screenKeyboard.ts"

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

/**
 * While the keyboard of a phone is open, a note can be scrolled as much farther as it covers, and the
 * line that is written comes to stand above it. Answers the function that stops watching.
 */
export const keepRoomForKeyboard = (): (() => void) => {
  keepScale()
  let free = freeHeight()
  const makeRoom = () => {
    if (free === freeHeight()) return
    const isLess = freeHeight() < free
    free = freeHeight()
    const covered = keyboardHeight()
    document.documentElement.style.setProperty("--keyboard", `${covered}px`)
    const view = activeEditor?.view
    // The shells make the page lower instead of covering it.
    if (!isLess || (!covered && !inAppShell())) return
    if (view?.hasFocus() && !view.composing) view.dispatch(view.state.tr.scrollIntoView())
  }
  const viewport = globalThis.visualViewport
  viewport?.addEventListener("resize", makeRoom)
  return () => viewport?.removeEventListener("resize", makeRoom)
}
