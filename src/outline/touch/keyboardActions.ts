/** The buttons of the bar that the shells for phones draw above the keyboard. */
import { TextSelection } from "prosemirror-state"
import { flushSync } from "react-dom"
import { historySteps } from "#editor/keys/undoRedoKey.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { findBlock } from "#model/store/outlineState.ts"
import { dispatch, dispatchAndFocus, outlineStore } from "#model/store/outlineStore.ts"
import { editedBlock } from "./nativeToolbar.ts"

const moveBlock = (type: "indent" | "outdent" | "moveUp" | "moveDown") => () => {
  const edited = editedBlock()
  if (!edited) return
  const { id, caret, cell } = edited
  dispatchAndFocus({ type, ids: [id] }, { id, caret, ...(cell && { cell }) })
}

const switchTodo = () => {
  const edited = editedBlock()
  if (!edited) return
  const { id } = edited
  const kind = findBlock(outlineStore.getState().trees, id)?.block.kind
  dispatch({ type: "setKind", ids: [id], kind: kind === "todo" || kind === "done" ? null : "todo" })
}

/** Opens the list that the characters stand for. Selected text stays, before them. */
const typeText = (text: string) => () => {
  const view = editedBlock()?.view
  if (!view) return
  const { doc, selection, tr } = view.state
  const caret = TextSelection.create(doc, selection.to)
  view.focus()
  view.dispatch(tr.setSelection(caret).insertText(text).scrollIntoView())
}

const step = (run: () => void) => () => {
  editedBlock()
  run()
}

const actions = new Map(
  Object.entries({
    indent: moveBlock("indent"),
    outdent: moveBlock("outdent"),
    moveUp: moveBlock("moveUp"),
    moveDown: moveBlock("moveDown"),
    todo: switchTodo,
    link: typeText("[["),
    slash: typeText("/"),
    undo: step(historySteps.undo),
    redo: step(historySteps.redo),
    hide: () => activeEditor?.view.dom.blur(),
  }),
)

/** The next key must find the editor in the block where this has put it. */
export const runKeyboardAction = (action: string): void => {
  const run = actions.get(action)
  if (run) flushSync(run)
}
