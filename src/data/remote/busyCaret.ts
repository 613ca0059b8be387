import type { EditingState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/**
 * A caret that was left standing for so long is in nobody's way. Who goes on on another device finds
 * the same line up to date here, and doesn't write over it.
 */
const restMs = 60_000

/** Counts as just now until somebody watches. */
let touchedAt = Number.POSITIVE_INFINITY
let restTimer: ReturnType<typeof setTimeout> | undefined

/** The user is in another tab or application, perhaps at the same line there. */
const isPageLeft = () => typeof document !== "undefined" && !document.hasFocus()

/** The caret while the user is writing at it. */
export const busyCaret = (): EditingState | null =>
  Date.now() - touchedAt < restMs && !isPageLeft() ? outlineStore.getState().editing : null

/** Tells when the caret has left a block, and when it or the page has been left. */
export const onCaretFree = (tell: () => void): void => {
  globalThis.addEventListener?.("blur", tell)
  outlineStore.subscribe(({ editing, undoStack }, previous) => {
    if (editing === previous.editing && undoStack === previous.undoStack) return
    touchedAt = Date.now()
    clearTimeout(restTimer)
    if (editing) restTimer = setTimeout(tell, restMs)
    if (editing?.id !== previous.editing?.id) tell()
  })
}
