import type { EditorView } from "prosemirror-view"

interface AfterComposition {
  readonly start: (view: EditorView) => void
  /** Does it now if it still waits. */
  readonly settle: (view: EditorView) => void
  readonly cancel: () => void
}

/**
 * Once an input method has ended, its text arrives a moment later. The next key may come sooner than
 * that moment, and must find done what the text asks for: call `settle` before each.
 */
export const afterComposition = (run: (view: EditorView) => void): AfterComposition => {
  let timer: ReturnType<typeof setTimeout> | undefined
  const cancel = () => {
    clearTimeout(timer)
    timer = undefined
  }
  const settle = (view: EditorView) => {
    if (timer === undefined) return
    cancel()
    run(view)
  }
  const start = (view: EditorView) => {
    cancel()
    timer = setTimeout(() => settle(view), 0)
  }
  return { start, settle, cancel }
}
