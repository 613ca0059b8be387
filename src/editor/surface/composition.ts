/** Prepares the text for input methods, by which Chinese, Japanese and Korean are written. */
import { Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { editorSchema } from "../content/schema.ts"
import { readDomSelection } from "./caret.ts"

/** Called before the first letter of a word. */
const prepareText = (view: EditorView): void => {
  const { selection, tr } = readDomSelection(view)
  const { $from, $to, from, to } = selection
  // If more than one text is selected, browsers can leave a part of it or lose the new text. Code consists
  // of many texts because of its colours.
  if (to - from > ($to.parent.type.spec.code ? 0 : $to.textOffset)) {
    tr.deleteSelection().ensureMarks($from.marksAcross($to) ?? [])
  }
  // Between two texts of a link, the new text would become a link of its own, which the next key leaves.
  const { link } = editorSchema.marks
  const { $from: caret } = tr.selection
  const marks = tr.storedMarks ?? (caret.textOffset ? [] : caret.marks())
  if (link.isInSet(marks)) tr.setStoredMarks(link.removeFromSet(marks))
  if (tr.docChanged || tr.storedMarksSet) view.dispatch(tr)
}

/**
 * If everything that an input method wrote behind a link to a note is deleted, or a phone's keyboard
 * writes an empty text there, Chromium puts the caret into the link, where nothing can be written.
 */
const leaveLink = ({ dom }: EditorView): void => {
  const shown = dom.ownerDocument.getSelection()
  const link = shown?.anchorNode?.parentElement?.closest('[contenteditable="false"]')
  if (!shown?.isCollapsed || !link || !dom.contains(link)) return
  const behind = dom.ownerDocument.createRange()
  behind.setStartAfter(link)
  shown.collapse(behind.startContainer, behind.startOffset)
}

export const composedWords = new Plugin({
  props: {
    handleDOMEvents: {
      compositionstart: view => {
        prepareText(view)
        return false
      },
      compositionend: view => {
        leaveLink(view)
        return false
      },
      // An empty text comes without an event, so the caret is only found there by the next key.
      keydown: view => {
        leaveLink(view)
        return false
      },
    },
  },
})

interface AfterComposition {
  readonly start: (view: EditorView) => void
  /** Runs the function now if it is still waiting. */
  readonly settle: (view: EditorView) => void
  readonly cancel: () => void
}

/**
 * Delays a function after a composition, whose text arrives a moment later. The next key can be faster, so
 * `settle` must be called before each key.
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

/** Resolves once no word is being composed. Moving the caret would break it. */
export const wordEnded = async (view: EditorView): Promise<void> => {
  while (view.composing) {
    await new Promise(resolve =>
      view.dom.addEventListener("compositionend", resolve, { once: true }),
    )
    // The text of the word arrives a moment later.
    await new Promise(resolve => setTimeout(resolve))
  }
}
