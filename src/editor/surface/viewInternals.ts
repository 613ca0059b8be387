/** The only file that reaches into the view of the editor framework, whose version is pinned for it. */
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
  }
  focused: boolean
}

const internalsOf = (view: EditorView): Internals => view as unknown as Internals

/** Takes in what was typed but not yet reported by the browser. */
export const flushPendingInput = (view: EditorView): void => {
  const { domObserver } = internalsOf(view)
  domObserver.forceFlush()
  domObserver.flush()
}

/** Spares the view its own answer to a focus, which moves the selection a moment later. */
export const markFocused = (view: EditorView): void => {
  const internals = internalsOf(view)
  if (internals.focused) return
  internals.domObserver.stopped(() => view.dom.classList.add("ProseMirror-focused"))
  internals.focused = true
}

/** Right after a focus the view takes a caret at the start for a mistake of the browser's. */
export const forgetFocusTime = (view: EditorView): void => {
  internalsOf(view).input.lastFocus = 0
}

/** Keeps the view from doing once more, for a phone, what the last key has done. */
export const forgetKey = (view: EditorView): void => {
  internalsOf(view).input.lastKeyDispatched = true
}

/** Of the last key one knows only that it was pressed. */
export const wasKeyUnnamed = (view: EditorView): boolean =>
  internalsOf(view).input.lastKeyCode === 229

/**
 * Before the view learns of a key, it has to know what was done before. On Android it puts that off, and
 * then takes a caret that has just moved for this key's doing, or leaves the key out.
 *
 * In Safari it leaves out each Enter within 200 ms after an input method has ended, lest it be the one
 * that ended it. That one has the code 229; any other is meant, however fast one types.
 */
export const takeFastKeys = (view: EditorView): void =>
  view.dom.addEventListener(
    "keydown",
    ({ key, keyCode }) => {
      if (keyCode === 229) return
      if (!view.composing) flushPendingInput(view)
      if (key === "Enter") internalsOf(view).input.compositionEndedAt = 0
    },
    { capture: true },
  )
