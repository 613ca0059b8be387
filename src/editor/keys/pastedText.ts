/** Changes the text for a paste. */
import { Fragment, type Mark } from "prosemirror-model"
import { type EditorState, TextSelection, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import { normalizeLineEnds } from "#exchange/markdown/textScanners.ts"
import type { Block } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { linesToContent, textToContent } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { findBlock } from "#model/store/outlineState.ts"
import { dispatchAndFocus, historyGroup, outlineStore } from "#model/store/outlineStore.ts"
import { pastedMeta } from "../menus/triggers.ts"
import { readDomSelection } from "../surface/caret.ts"
import {
  contentBetween,
  contentFragment,
  holdsCode,
  marksAtCaret,
  textEnd,
  textStart,
} from "../surface/editorText.ts"
import { isInCode } from "../surface/markCommands.ts"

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

/** In these, pasted lines stay together. */
export const joiningKinds: readonly Block["kind"][] = ["quote", "callout"]

/** Replaces the selection by plain text, without reading markup. */
export const replaceByText = (state: EditorState, text: string): Transaction => {
  if (holdsCode(state)) return state.tr.insertText(text)
  return replaceSelected(state, pastedFragment(state, linesToContent(text)))
}

/** Pastes a text as it is. Its lines become lines of the note, where they can. False if there is no text. */
export const pastePlain = (
  id: string,
  view: EditorView,
  clipboard: DataTransfer | null,
): boolean => {
  const text = plainTextOf(clipboard).replace(/\n$/, "")
  const state = readDomSelection(view)
  const { editing, trees } = outlineStore.getState()
  const kind = findBlock(trees, id)?.block.kind
  const isLine = kindHolds(kind, "text") && !joiningKinds.includes(kind) && !editing?.cell
  if (!isLine || isInCode(state) || !text.includes("\n")) {
    if (text) dispatchPaste(view, replaceByText(state, text))
    return text !== ""
  }
  const { from, to } = state.selection
  const op = {
    type: "paste",
    id,
    before: contentBetween(state, textStart, from),
    after: contentBetween(state, to, textEnd(state.doc)),
    blocks: text.split("\n").flatMap(line => (line.trim() ? { content: textToContent(line) } : [])),
  } as const
  flushSync(() => dispatchAndFocus(op))
  return true
}
