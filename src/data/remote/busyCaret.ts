/**
 * Whether changes from elsewhere may show in the line with the caret. They may not while the user
 * is perhaps writing there.
 */
import { isComposing } from "#model/store/outlineHooks.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/**
 * After this time without typing the line is free. If the user goes on writing on another device,
 * this device shows the new text when they return, instead of overwriting it.
 */
const restMs = 60_000

/**
 * A user who has paused for this long may have written on another device meanwhile. It must not be
 * shorter, as composing a word on a phone takes almost as long.
 */
const pauseMs = 6000

/**
 * When the user last typed or moved the caret. Infinity, which counts as just now, until that is
 * watched.
 */
let touchedAt = Number.POSITIVE_INFINITY
let isTyping = false
let restTimer: ReturnType<typeof setTimeout> | undefined
let pauseTimer: ReturnType<typeof setTimeout> | undefined

/** Whether the user is in another tab or application, perhaps writing in the same line there. */
const isUserElsewhere = () => typeof document !== "undefined" && !document.hasFocus()

/**
 * Whether a change from elsewhere may show in the line with the caret. If it adds to the text there
 * (`isContinuation`), a short pause in typing is enough, so that the user writes on behind it.
 * Otherwise the line must be free.
 */
export const mayCaretLineChange = (isContinuation: boolean): boolean => {
  const { editing } = outlineStore.getState()
  if (!editing || isUserElsewhere() || Date.now() - touchedAt >= restMs) return true
  return isContinuation && !isTyping && !isComposing() && !editing.cell
}

const lastStepAt = (steps: OutlineState["undoStack"]): number => steps.at(-1)?.time ?? 0

/**
 * Calls `tell` when `mayCaretLineChange` may allow more than before: the caret has left its block, or the
 * user has stopped typing or left the page.
 */
export const onCaretFree = (tell: () => void): void => {
  const rest = () => {
    // Set explicitly, since a timer may run a little ahead of the clock.
    touchedAt = Number.NEGATIVE_INFINITY
    tell()
  }
  const pause = () => {
    isTyping = false
    tell()
  }
  // A user who returns sees what was written in the line elsewhere, and writes on behind it.
  globalThis.addEventListener?.("blur", rest)
  outlineStore.subscribe(({ editing, undoStack }, previous) => {
    // Only typing adds steps of undo; changes from elsewhere only drop some.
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
