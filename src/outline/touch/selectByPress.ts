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

/** The systems take a press for a long one after 400 ms or more, and select the word that is there then. */
const restMs = 330
/** A finger that moves farther is scrolling. */
const tolerance = 10

const ownPresses = `a, button, [contenteditable], ${attributeSelector("blockRef")}`

/**
 * In a browser on a phone, a long press on a text selects a word. The editor comes just before, so that
 * the toolbar knows of the selection. Apple's phones select nothing where one can write. Answers the
 * function that stops that.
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
