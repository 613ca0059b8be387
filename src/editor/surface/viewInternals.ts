/** The only file that uses internals of ProseMirror's view. Its version is pinned for that reason. */
import type { EditorView } from "prosemirror-view"

interface Internals {
  readonly domObserver: {
    readonly forceFlush: () => void
    readonly flush: () => void
    readonly stopped: (change: () => void) => void
  }
  readonly input: {
    lastFocus: number
    lastKeyDispatched: boolean
    compositionEndedAt: number
    readonly lastKeyCode: number | null
    readonly shiftKey: boolean
    readonly mouseSelecting: unknown
    readonly mouseDown: { readonly didMove: boolean } | null
  }
  focused: boolean
}

const internalsOf = (view: EditorView): Internals => view as unknown as Internals

/** Reads input that the browser hasn't reported yet. */
export const flushPendingInput = (view: EditorView): void => {
  const { domObserver } = internalsOf(view)
  domObserver.forceFlush()
  domObserver.flush()
}

/** Spares the view's own reaction to a focus, which would move the selection a moment later. */
export const markFocused = (view: EditorView): void => {
  const internals = internalsOf(view)
  if (internals.focused) return
  internals.domObserver.stopped(() => view.dom.classList.add("ProseMirror-focused"))
  internals.focused = true
}

/** Right after a focus, the view takes a caret at the start of the text for a mistake of the browser. */
export const forgetFocusTime = (view: EditorView): void => {
  internalsOf(view).input.lastFocus = 0
}

/** While the mouse selects text: whether it is dragged, or only pressed. Null while it selects nothing. */
export const isDragging = (view: EditorView): boolean | null => {
  const { mouseSelecting, mouseDown } = internalsOf(view).input
  return mouseSelecting ? Boolean(mouseDown?.didMove) : null
}

/** Keeps the view from repeating the effect of the last key, as it does for phones. */
export const forgetKey = (view: EditorView): void => {
  internalsOf(view).input.lastKeyDispatched = true
}

/** Whether the last key had no name, as on phones. */
export const wasKeyUnnamed = (view: EditorView): boolean =>
  internalsOf(view).input.lastKeyCode === 229

/** Whether a paste is to bring no formats, as with Ctrl+Shift+V. Shift and Insert are a usual paste. */
export const isPlainPaste = (view: EditorView): boolean => {
  const { shiftKey, lastKeyCode } = internalsOf(view).input
  return shiftKey && lastKeyCode !== 45
}

/**
 * Makes the view read pending input before each key. On Android it would do so later, and then ignore the
 * key or take a moved caret for its effect.
 *
 * The view also ignores an Enter in Safari within 200 ms after a composition, since this Enter could
 * have ended the composition. But such an Enter has the code 229, and the user means any other.
 */
export const readInputBeforeKeys = (view: EditorView): void =>
  view.dom.addEventListener(
    "keydown",
    ({ key, keyCode }) => {
      if (keyCode === 229) return
      if (!view.composing) flushPendingInput(view)
      if (key === "Enter") internalsOf(view).input.compositionEndedAt = 0
    },
    { capture: true },
  )
