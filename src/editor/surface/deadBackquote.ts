/**
 * On many keyboards the backquote waits for a letter to combine with, and only comes after a blank. By
 * then it has replaced the selected text that it was meant to turn into code.
 */
import { Plugin, TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { breakHistoryGroup, holdHistoryGroup } from "#model/store/outlineStore.ts"
import { readDomSelection } from "./caret.ts"
import { afterComposition } from "./composition.ts"
import { contentBetween, contentFragment, holdsCode } from "./editorText.ts"
import { inlineCodeOf, showInlineCodeHint, toggleInlineCode } from "./markCommands.ts"
import { flushPendingInput } from "./viewInternals.ts"

/** The text that a composition has replaced. */
let replaced: { readonly from: number; readonly content: InlineContent } | null = null

const rememberSelected = (view: EditorView): void => {
  const state = readDomSelection(view)
  const { from, to, empty } = state.selection
  replaced = empty || holdsCode(state) ? null : { from, content: contentBetween(state, from, to) }
  if (replaced) breakHistoryGroup()
}

/** Restores the text as code, in the same step of undo. */
const bringBack = afterComposition(view => {
  flushPendingInput(view)
  const { state } = view
  const from = replaced?.from ?? 0
  if (!replaced || state.doc.textBetween(from, from + 1) !== "`") return
  const code = inlineCodeOf(replaced.content)
  const text = contentFragment(state, code ?? replaced.content)
  const change = state.tr.replaceWith(from, from + 1, text)
  change.setSelection(TextSelection.create(change.doc, from, from + text.size))
  holdHistoryGroup()
  view.dispatch(change)
  breakHistoryGroup()
  if (!code) showInlineCodeHint()
})

export const deadBackquote = new Plugin({
  props: {
    handleDOMEvents: {
      compositionstart: view => {
        rememberSelected(view)
        return false
      },
      compositionend: (view, { data }) => {
        if (replaced && data === "`") bringBack.start(view)
        return false
      },
      keydown: view => {
        bringBack.settle(view)
        return false
      },
    },
    // On Windows the backquote comes without a composition.
    handleTextInput: (view, from, to, text) => {
      const isForCode = text === "`" && from < to && !view.composing && !holdsCode(view.state)
      if (isForCode) toggleInlineCode(view, view.state)
      return isForCode
    },
  },
})
