/*
 * Turns the selected text into inline code or back into plain text, in one undoable step. The
 * selection is read as content, rebuilt from its bare text and put back in its place; a selection
 * that can't be code changes nothing and shows a hint instead.
 */
import { type EditorState, TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { withMarks } from "#exchange/markdown/markRuns.ts"
import { joinContent } from "#model/content/contentText.ts"
import type { InlineContent, TextNode } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { historyGroup } from "#model/store/outlineStore.ts"
import { dismissToast, showToast } from "#shared/lib/toasts.ts"
import { contentBetween, contentFragment } from "../surface/editorText.ts"

const hintId = "inline-code"

export const showInlineCodeHint = (): void => {
  showToast(translate("inlineCode.selectText"), { id: hintId, duration: 5000 })
}

const isUnlinkedText = (content: InlineContent): content is readonly TextNode[] =>
  content.every(node => node.type === "text" && !node.marks?.some(({ type }) => type === "link"))

const isCode = ({ marks }: TextNode): boolean => marks?.some(({ type }) => type === "code") ?? false

/** Makes the selected text code, without any other look; or plain text when all of it is code. */
export const toggleInlineCode = (view: EditorView, state: EditorState): void => {
  const { from, to, anchor, head } = state.selection
  const content = contentBetween(state, from, to)
  // An empty selection needs its own check, since `every` is true for an empty list.
  if (!content.length || !isUnlinkedText(content)) {
    showInlineCodeHint()
    return
  }
  // With "a" as code and "b" plain, both become code; a second press finds only code and clears
  // it.
  const marks = content.every(isCode) ? [] : [{ type: "code" } as const]
  const runs = joinContent(content.map(({ text }) => withMarks({ type: "text", text }, marks)))
  dismissToast(hintId)
  const change = state.tr.replaceWith(from, to, contentFragment(state, runs))
  // The text keeps its length, so the old anchor and head still fit, also in a backward selection.
  change.setSelection(TextSelection.create(change.doc, anchor, head))
  historyGroup(() => view.dispatch(change))
}
