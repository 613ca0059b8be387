import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { keyboardHeight } from "#shared/lib/screenKeyboard.ts"

/**
 * While the keyboard of a phone is open, a note can be scrolled as much farther as it covers, and the
 * line that is written comes to stand above it. Answers the function that stops watching.
 */
export const keepRoomForKeyboard = (): (() => void) => {
  let height = 0
  const makeRoom = () => {
    if (height === keyboardHeight()) return
    height = keyboardHeight()
    document.documentElement.style.setProperty("--keyboard", `${height}px`)
    const view = activeEditor?.view
    if (height && view?.hasFocus() && !view.composing) view.dispatch(view.state.tr.scrollIntoView())
  }
  const viewport = globalThis.visualViewport
  viewport?.addEventListener("resize", makeRoom)
  return () => viewport?.removeEventListener("resize", makeRoom)
}
