import { TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { historyGroup } from "#model/store/outlineStore.ts"

/** Puts the emoji in the place of the text between the positions, and the caret behind it. */
export const insertEmoji = (view: EditorView, from: number, to: number, emoji: string): void => {
  const change = view.state.tr.insertText(emoji, from, to)
  change.setSelection(TextSelection.create(change.doc, from + emoji.length))
  historyGroup(() => view.dispatch(change))
  view.focus()
}
