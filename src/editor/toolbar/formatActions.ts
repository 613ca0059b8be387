/** The actions of the toolbar for selected text. The mobile applications have buttons for them, too. */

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

/** Runs a command on the text for which the toolbar is open, as one step to undo. */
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

  /** Indents or outdents the block. The caret stays in the line or cell. */
  shiftBlock: (direction: "indent" | "outdent"): void => {
    const id = activeEditor?.id
    if (!id) return
    const { from } = formatToolbarStore.getState()
    const cell = outlineStore.getState().editing?.cell
    closeFormatToolbar()
    const caret = Math.max(0, from - 1)
    dispatchAndFocus({ type: direction, ids: [id] }, { id, caret, ...(cell && { cell }) })
  },

  /** Sets the address of the link. Returns an error if the address can't be used; nothing is changed then. */
  setLink: (text: string): MessageKey | null => {
    const { href, error } = readTypedAddress(text, formatToolbarStore.getState().active.link)
    if (error) return error
    onSelectedText(setLink(href))
    return null
  },

  /** Sets the text's colour, or removes it if the text has this colour already. */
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
    // The block gets a new row, into which the editor must move before it gets the focus.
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
