/** What input methods need of the text, by which Chinese, Japanese and Korean are written. */
import { Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { editorSchema } from "../content/schema.ts"
import { readDomSelection } from "./caret.ts"

/** Before the first letter of a word. */
const prepareText = (view: EditorView): void => {
  const { selection, tr } = readDomSelection(view)
  const { $from, $to, from, to } = selection
  // Beyond a single text the browser may leave some of what is selected, or lose what comes. Code is
  // parted by its colours.
  if (to - from > ($to.parent.type.spec.code ? 0 : $to.textOffset)) {
    tr.deleteSelection().ensureMarks($from.marksAcross($to) ?? [])
  }
  // Where texts of a link meet, this one would be a link of its own, which the browser leaves at the
  // next key.
  const { link } = editorSchema.marks
  const { $from: caret } = tr.selection
  const marks = tr.storedMarks ?? (caret.textOffset ? [] : caret.marks())
  if (link.isInSet(marks)) tr.setStoredMarks(link.removeFromSet(marks))
  if (tr.docChanged || tr.storedMarksSet) view.dispatch(tr)
}

/**
 * Where nothing is left of what an input method wrote behind a link to an object, Chromium puts the
 * caret into the link, which takes no text.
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
    },
  },
})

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

/** Resolves once no input method is in the middle of a word, which a move of the caret would tear apart. */
export const wordEnded = async (view: EditorView): Promise<void> => {
  while (view.composing) {
    await new Promise(resolve =>
      view.dom.addEventListener("compositionend", resolve, { once: true }),
    )
    // Its text arrives a moment later.
    await new Promise(resolve => setTimeout(resolve))
  }
}
