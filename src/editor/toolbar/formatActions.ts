/** What the toolbar does to the selected text. The format bars of the mobile applications do it too. */

import { type Command, TextSelection } from "prosemirror-state"
import { flushSync } from "react-dom"
import type { BlockKind } from "#model/blocks/blockKinds.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import {
  dispatch,
  dispatchAndFocus,
  historyGroup,
  outlineStore,
} from "#model/store/outlineStore.ts"
import { rememberHighlightColor } from "../content/colors.ts"
import { editorSchema } from "../content/schema.ts"
import { readTypedAddress } from "../links/editLinks.ts"
import { readDomSelection } from "../surface/caret.ts"
import { textEnd } from "../surface/editorText.ts"
import { setLink, setTextColor, toggleMark } from "../surface/markCommands.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import {
  closeFormatToolbar,
  formatToolbarStore,
  setToolbarMode,
  showFormatToolbar,
} from "./formatToolbarStore.ts"
import { openSuperLink } from "./superLink.ts"

export type ToggledMark = "bold" | "italic" | "strike" | "underline" | "code"

/** Runs the command on the text that the toolbar stands at, as one step to undo. */
const onSelectedText = (command: Command): void => {
  if (!activeEditor) return
  const { view, id } = activeEditor
  const { from, to } = formatToolbarStore.getState()
  view.focus()
  const { doc, tr } = view.state
  const end = textEnd(doc)
  const selected = TextSelection.create(doc, Math.min(from, end), Math.min(to, end))
  view.dispatch(tr.setSelection(selected))
  historyGroup(() => command(view.state, view.dispatch, view))
  showFormatToolbar(view, id)
}

const removeMarks =
  (...names: readonly ("highlight" | "textColor")[]): Command =>
  ({ selection: { from, to }, tr }, dispatch) => {
    for (const name of names) tr.removeMark(from, to, editorSchema.marks[name])
    dispatch?.(tr)
    return true
  }

export const formatActions = {
  toggleMark: (name: ToggledMark): void => onSelectedText(toggleMark(name)),

  /** The caret stays in the line, and in the cell of a table. */
  shiftBlock: (direction: "indent" | "outdent"): void => {
    const id = activeEditor?.id
    if (!id) return
    const { from } = formatToolbarStore.getState()
    const cell = outlineStore.getState().editing?.cell
    closeFormatToolbar()
    const caret = Math.max(0, from - 1)
    dispatchAndFocus({ type: direction, ids: [id] }, { id, caret, ...(cell && { cell }) })
  },

  /** Answers what is wrong with the address; then nothing has changed. */
  setLink: (text: string): MessageKey | null => {
    const { href, error } = readTypedAddress(text, formatToolbarStore.getState().active.link)
    if (error) return error
    onSelectedText(setLink(href))
    return null
  },

  /** The colour that the text has already is taken away. */
  setTextColor: (color: string): void => {
    const isActive = formatToolbarStore.getState().active.textColor === color
    onSelectedText(isActive ? removeMarks("textColor") : setTextColor(color))
  },

  setHighlight: (color: string): void => {
    onSelectedText(({ selection: { from, to }, tr }, dispatchChange) => {
      dispatchChange?.(tr.addMark(from, to, editorSchema.marks.highlight.create({ color })))
      return true
    })
    rememberHighlightColor(color)
  },

  clearColors: (): void => onSelectedText(removeMarks("highlight", "textColor")),

  setKind: (kind: BlockKind | null): void => {
    if (!activeEditor) return
    const { id, view } = activeEditor
    // The row of another kind is another one, into which the editor moves.
    flushSync(() => dispatch({ type: "setKind", ids: [id], kind }))
    view.focus()
    setToolbarMode("main")
    showFormatToolbar(view, id)
  },

  openSuperLink: (): void => {
    const { blockId } = formatToolbarStore.getState()
    if (!activeEditor || !blockId) return
    const { view } = activeEditor
    openSuperLink(view, readDomSelection(view), blockId, false)
  },
}
