import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { setEditing } from "#model/store/outlineStore.ts"
import {
  attributeSelector,
  blockIdOf,
  elementOf,
  paneOfElement,
} from "#shared/lib/domAttributes.ts"
import { inAppShell, isAppleMobile } from "#shared/lib/platform.ts"

/** The systems need at least 400 ms for a long press, and then select the word under the finger. */
const restMs = 330
/** If the finger moves farther than this, it scrolls. */
const tolerance = 10

const ownPresses = `a, button, [contenteditable], ${attributeSelector("blockRef")}`

/**
 * On phones a long press selects a word. This opens the editor just before that, so that the
 * toolbar learns of the selection. Not on Apple's phones, which select nothing in an editor in this
 * way. Returns a function that ends it.
 */
export const selectInEditor = (): (() => void) => {
  const stopper = new AbortController()
  const options = { signal: stopper.signal, passive: true }
  let timer: ReturnType<typeof setTimeout> | undefined
  let start = { x: 0, y: 0 }
  const cancel = () => clearTimeout(timer)
  const begin = ({ touches, target }: TouchEvent) => {
    cancel()
    const [finger] = touches
    const text = elementOf(target)?.closest(
      `${attributeSelector("outline")} ${attributeSelector("blockText")}`,
    )
    const id = blockIdOf(text)
    const pane = paneOfElement(text)
    if (!finger || touches.length > 1 || !id || !pane || inAppShell() || isAppleMobile()) return
    if (elementOf(target)!.closest(ownPresses) || currentPref(readingModePref)) return
    start = { x: finger.clientX, y: finger.clientY }
    timer = setTimeout(() => setEditing({ id, pane, caret: start }), restMs)
  }
  const move = ({ touches: [finger] }: TouchEvent) => {
    const { x, y } = start
    if (finger && Math.hypot(finger.clientX - x, finger.clientY - y) > tolerance) cancel()
  }
  document.addEventListener("touchstart", begin, options)
  document.addEventListener("touchmove", move, options)
  for (const end of ["touchend", "touchcancel"] as const) {
    document.addEventListener(end, cancel, options)
  }
  return () => {
    cancel()
    stopper.abort()
  }
}
