/** Changes the text for a paste. */
import { Fragment, type Mark } from "prosemirror-model"
import { type EditorState, TextSelection, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { normalizeLineEnds } from "#exchange/markdown/textScanners.ts"
import { linesToContent } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { historyGroup } from "#model/store/outlineStore.ts"
import { pastedMeta } from "../menus/triggers.ts"
import { contentFragment, holdsCode, marksAtCaret } from "../surface/editorText.ts"

export const plainTextOf = (clipboard: DataTransfer | null): string =>
  normalizeLineEnds(clipboard?.getData("text/plain") ?? "")

/** Applies a paste. Pasted signs must not open menus. */
export const dispatchPaste = (view: EditorView, change: Transaction): void =>
  historyGroup(() => view.dispatch(change.setMeta(pastedMeta, true).scrollIntoView()))

/** Replaces the selection and puts the caret behind the pasted text. */
export const replaceSelected = ({ selection, tr }: EditorState, pasted: Fragment): Transaction => {
  const { from, to } = selection
  tr.replaceWith(from, to, pasted)
  return tr.setSelection(TextSelection.create(tr.doc, from + pasted.size))
}

/** The marks for pasted text: those of the text around it, except for a link. */
export const surroundingMarks = (state: EditorState): readonly Mark[] =>
  marksAtCaret(state).filter(mark => mark.type.name !== "link")

export const pastedFragment = (state: EditorState, content: InlineContent): Fragment => {
  const marks = surroundingMarks(state)
  return Fragment.from(
    contentFragment(state, content).content.map(node =>
      node.isText && !node.marks.length ? node.mark(marks) : node,
    ),
  )
}

/** Replaces the selection by plain text, without reading markup. */
export const replaceByText = (state: EditorState, text: string): Transaction => {
  if (holdsCode(state)) return state.tr.insertText(text)
  return replaceSelected(state, pastedFragment(state, linesToContent(text)))
}
