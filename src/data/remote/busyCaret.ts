/** What the caret lets others change in its line, for as long as somebody may be writing there. */
import { isComposing } from "#model/store/outlineHooks.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/**
 * A caret that was left standing for so long is in nobody's way. Who goes on on another device finds
 * the same line up to date here, and doesn't write over it.
 */
const restMs = 60_000

/** Nobody writes on another device and is back within it. Phones compose a word for almost as long. */
const pauseMs = 6000

/** Counts as just now until somebody watches. */
let touchedAt = Number.POSITIVE_INFINITY
let isTyping = false
let restTimer: ReturnType<typeof setTimeout> | undefined
let pauseTimer: ReturnType<typeof setTimeout> | undefined

/** The user is in another tab or application, perhaps at the same line there. */
const isPageLeft = () => typeof document !== "undefined" && !document.hasFocus()

/**
 * Whether the line with the caret takes over what others have made of it. Whoever goes on in it on their
 * phone knows what it says, and writes on behind that when they come back: it has to be here by then.
 * Anything else stays out as long as somebody may be writing, and so does what could lead the caret into
 * another cell.
 */
export const caretLetsIn = (isContinuation: boolean): boolean => {
  const { editing } = outlineStore.getState()
  if (!editing || isPageLeft() || Date.now() - touchedAt >= restMs) return true
  return isContinuation && !isTyping && !isComposing() && !editing.cell
}

const lastStepAt = (steps: OutlineState["undoStack"]): number => steps.at(-1)?.time ?? 0

/** Tells when the caret has left a block or rests in it, and when the page has been left. */
export const onCaretFree = (tell: () => void): void => {
  const rest = () => {
    // By the clock, a timer may run a little ahead.
    touchedAt = Number.NEGATIVE_INFINITY
    tell()
  }
  const pause = () => {
    isTyping = false
    tell()
  }
  // Whoever comes back sees what was written in the line elsewhere, as in another tab, and goes on behind it.
  globalThis.addEventListener?.("blur", rest)
  outlineStore.subscribe(({ editing, undoStack }, previous) => {
    // What comes from elsewhere drops steps, and adds none.
    const isTyped = lastStepAt(undoStack) > lastStepAt(previous.undoStack)
    if (editing === previous.editing && !isTyped) return
    touchedAt = Date.now()
    clearTimeout(restTimer)
    if (editing) restTimer = setTimeout(rest, restMs)
    if (isTyped) {
      isTyping = true
      clearTimeout(pauseTimer)
      pauseTimer = setTimeout(pause, pauseMs)
    }
    if (editing?.id !== previous.editing?.id) tell()
  })
}
