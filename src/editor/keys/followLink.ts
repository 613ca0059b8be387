/*
 * Follows the link at the caret as a plain click on it would, with Shift held when `right` is set.
 */
import type { EditorState } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { followLinkTarget, plainClick } from "#core/navigation/links/textLinks.ts"
import { linkTargetAt } from "#exchange/markdown/linkRuns.ts"
import { contentBetween, textEnd } from "../surface/editorText.ts"

export const followLinkAtCaret = (view: EditorView, state: EditorState, right: boolean): void => {
  const content = contentBetween(state, 1, textEnd(state.doc))
  // The content starts at document position 1, so position 1 is offset 0.
  const target = linkTargetAt(content, state.selection.from - 1)
  void followLinkTarget(target, view.dom, { ...plainClick, shiftKey: right })
}
