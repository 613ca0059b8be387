/** The keys in the edited block. The first rule that applies gets the key, even if its edit is refused. */
import type { EditorState } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { handledShortcutId } from "#core/navigation/keys/shortcutKeys.ts"
import { followLinkTarget, plainClick } from "#core/navigation/links/textLinks.ts"
import { linkTargetAt } from "#exchange/markdown/linkRuns.ts"
import { type BlockKind, kindHolds } from "#model/blocks/blockKinds.ts"
import {
  hasChildren,
  isInScope,
  nextVisibleBlock,
  previousVisibleBlock,
} from "#model/blocks/treeReading.ts"
import { subtreeSelection } from "#model/blocks/treeSelection.ts"
import { type CellPlace, tableCellsOf } from "#model/kinds/table.ts"
import { holdsCaret, isPlainEmpty, isUnit } from "#model/ops/blockContent.ts"
import type { CaretRequest, EditingState } from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  historyGroup,
  outlineStore,
  setEditing,
  setSelection,
  setUndoCaret,
} from "#model/store/outlineStore.ts"
import { runOutlineCommand } from "#outline/state/outlineCommandsPort.ts"
import { isMacPlatform } from "#shared/lib/platform.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { columnOf, isCaretOnEdgeLine } from "../surface/caret.ts"
import { contentBetween, textEnd } from "../surface/editorText.ts"
import { breakLine, dispatchConversion, linkAddressAtCaret } from "../surface/inputRules.ts"
import { isInCode, showInlineCodeHint, toggleInlineCode } from "../surface/markCommands.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { codeKeyRules } from "./codeKeys.ts"
import {
  doNothing,
  headingShortcutKind,
  isOutline,
  type KeyPress,
  type KeyRule,
  keyPlugin,
  readKeyPress,
  runKeyRules,
  selectBlock,
} from "./keyPress.ts"
import { beginLineBeyond, edgeLine, lineBeside } from "./neighbourLines.ts"
import { turnPage } from "./turnPage.ts"
import { applyPrefix, endSign, makeCode, makeDivider } from "./typedSigns.ts"
import { undoRedo } from "./undoRedoKey.ts"

// Conditions

const goesUp = ({ key }: KeyPress): boolean => key === "ArrowUp" || key === "ArrowLeft"

/** Whether an arrow leads on by words, with Ctrl or on a Mac with Alt, or by letters. */
const leadsOn = ({ mod, alt, shift }: KeyPress): boolean =>
  !shift && (isMacPlatform() ? !mod : !alt)

/** Whether the browser's selection reaches beyond the block. */
const selectsOutside = ({ view }: KeyPress): boolean => {
  const selection = view.dom.ownerDocument.getSelection()
  if (!selection || selection.isCollapsed) return false
  return !view.dom.contains(selection.anchorNode) || !view.dom.contains(selection.focusNode)
}

/**
 * Backspace in an empty line below a picture, table or task: the place for the caret once the line is
 * deleted. Null in other lines, and if no text is near: the picture itself would be selected, and one key
 * more would delete it.
 */
const caretBesideEmptyLine = (press: KeyPress): EditingState | null => {
  const { id, pane } = press
  const { tree, scope } = pane
  const blockAt = (found: string | null) =>
    found && isInScope(tree, scope, found) ? tree.blocks.get(found)! : null
  const above = id === scope ? null : blockAt(previousVisibleBlock(tree, id))
  const isEmptyLine = isPlainEmpty(tree.blocks.get(id)!) && !hasChildren(tree, id)
  if (!above || !isUnit(above) || !isEmptyLine) return null
  const place = { pane: pane.pane, id: above.id, caret: "end" as const }
  const cells = tableCellsOf(above)
  if (cells) return { ...place, cell: [cells.length - 1, cells.at(-1)!.length - 1] }
  if (holdsCaret(above)) return place
  const below = blockAt(nextVisibleBlock(tree, id, scope))
  return below && holdsCaret(below) ? { ...place, id: below.id, caret: "start" } : null
}

const isOnEdgeLine = (press: KeyPress): boolean =>
  isCaretOnEdgeLine(press.view, press.state, goesUp(press))

// Other blocks

/** Moves the caret to the next block. False if there is none. */
const enterNeighbour = (press: KeyPress, caret: CaretRequest): boolean => {
  const line = lineBeside(press.pane, press.id, goesUp(press))
  if (line) setEditing({ ...line, caret })
  return line !== null
}

// Effects

/** The present place of the caret, for edits that don't move it. */
const caretOf = ({ id, state, cell }: KeyPress) => ({
  id,
  caret: state.selection.from - 1,
  ...(cell && { cell }),
})

/** Runs the outline's command for the key. */
const runCommand = (press: KeyPress): boolean => {
  const command = press.mod || press.alt ? handledShortcutId(press.event) : null
  if (command) runOutlineCommand(command, press.pane.pane, caretOf(press))
  return command !== null
}

/** The first press selects the text, and the second one the blocks. */
const selectAll = ({ id, pane, state, cell }: KeyPress): boolean => {
  const { from, to } = state.selection
  if (cell || from > 1 || to < textEnd(state.doc)) return false
  setSelection({ ...subtreeSelection(pane.tree, id, pane.scope), word: "inPlace" })
  return true
}

/** Shows the title, too, if the line stands on the first screen of the page. */
const showPageTop = (view: EditorView): void => {
  const page = scrollParentOf(view.dom)
  if (!page) return
  const { bottom } = view.coordsAtPos(view.state.selection.head)
  const fromTop = bottom - page.getBoundingClientRect().top + page.scrollTop
  if (fromTop < 0.9 * page.clientHeight) page.scrollTo({ top: 0 })
}

const enterEdgeLine = (press: KeyPress): boolean => {
  if (!press.mod || press.alt || press.shift) return false
  const isEnd = press.key === "End"
  const line = edgeLine(press.pane, isEnd)
  if (line) setEditing({ ...line, caret: isEnd ? "end" : "start" })
  // The line is drawn by then, and the page not yet.
  if (!isEnd) requestAnimationFrame(() => showPageTop(press.view))
  return true
}

const markAsCode = (press: KeyPress): boolean => {
  const { view, state, event } = press
  if (press.mod || kindHolds(press.kind, "code")) return false
  if (selectsOutside(press)) showInlineCodeHint()
  else if (press.isCaret) return false
  else if (!event.repeat) toggleInlineCode(view, state)
  return true
}

const setKind = (id: string, kind: BlockKind | null): void => {
  dispatch({ type: "setKind", ids: [id], kind })
}

const setHeading = ({ id, event }: KeyPress): boolean => {
  const kind = headingShortcutKind(event)
  if (kind !== undefined) setKind(id, kind)
  return kind !== undefined
}

/** Adds a line below a picture or a table, and puts the caret there. */
const leaveMedia = ({ id }: KeyPress) => dispatchAndFocus({ type: "leaveMedia", id })

const splitBlock = (press: KeyPress): void => {
  const { id, state } = press
  const { from, to } = state.selection
  dispatchAndFocus({
    type: "split",
    id,
    before: contentBetween(state, 1, from),
    after: contentBetween(state, to, textEnd(state.doc)),
    bulletAsPlain: isOutline(press),
  })
  const { tr } = state
  if (!linkAddressAtCaret(tr)) return
  const content = contentBetween(state.apply(tr), 1, from)
  historyGroup(() => {
    dispatch({ type: "setContent", id, content })
    setUndoCaret(0, outlineStore.getState().editing?.id)
  })
}

/** Whether Backspace deletes, also with Alt. On computers other than Macs, Alt and Backspace undo. */
const isDeletion = ({ alt }: KeyPress): boolean => !alt || isMacPlatform()

const deleteBeforeLine = (press: KeyPress): boolean => {
  const { id, kind } = press
  if (!isDeletion(press)) return false
  // If the key is held down to empty the line, it must not delete the line above.
  const editing = press.event.repeat ? null : caretBesideEmptyLine(press)
  if (kind && !(kind === "bullet" && isOutline(press))) setKind(id, null)
  else if (editing) dispatch({ type: "delete", ids: [id] }, () => ({ editing }))
  else dispatchAndFocus({ type: "mergeIntoPrevious", id })
  return true
}

const deleteBehindLine = (press: KeyPress): boolean => {
  const { tree, scope } = press.pane
  if (!isDeletion(press)) return false
  const next = nextVisibleBlock(tree, press.id, scope)
  if (next && isInScope(tree, scope, next))
    dispatchAndFocus({ type: "mergeIntoPrevious", id: next })
  return true
}

/** The caret in the next line, at the same distance from the left. */
const caretInLine = (press: KeyPress): CaretRequest => ({
  x: columnOf(press.view, press.state),
  line: goesUp(press) ? "last" : "first",
})

const leaveLine = (press: KeyPress): boolean => {
  if (!isOnEdgeLine(press)) return false
  if (!press.shift) return enterNeighbour(press, caretInLine(press))
  setSelection({ anchor: press.id, head: press.id, word: "inPlace" })
  return true
}

/** From the edge of the text, where the key would do nothing. A held key only leads there. */
const leaveNote = (press: KeyPress): boolean =>
  !press.event.repeat && beginLineBeyond(press.pane, goesUp(press))

/** From the edge of the text, by letters or words. */
const enterLineBeside = (press: KeyPress): boolean =>
  leadsOn(press) && enterNeighbour(press, goesUp(press) ? "end" : "start")

/** The cell above or below, or null at the edge of the table. */
const cellBeside = ({ id, pane, cell, key }: KeyPress): CellPlace | null => {
  const [row, column] = cell!
  const next = key === "ArrowUp" ? row - 1 : row + 1
  return tableCellsOf(pane.tree.blocks.get(id))?.[next] ? [next, column] : null
}

const leaveCell = (press: KeyPress): boolean => {
  if (!isOnEdgeLine(press)) return false
  const { id } = press
  const cell = cellBeside(press)
  const caret = caretInLine(press)
  if (cell) setEditing({ id, cell, caret })
  else if (!enterNeighbour(press, caret) && !goesUp(press)) leaveMedia(press)
  return true
}

/** The next or previous cell, or null beyond the table. */
const cellFrom = ({ id, pane, cell }: KeyPress, step: 1 | -1): CellPlace | null => {
  const cells = tableCellsOf(pane.tree.blocks.get(id)) ?? []
  const columns = cells[0]?.length || 1
  const [row, column] = cell!
  const index = row * columns + column + step
  if (index < 0 || index >= cells.length * columns) return null
  return [Math.floor(index / columns), index % columns]
}

/** Moves to the next or previous cell. Behind the last one, a new row is added. */
const moveToNextCell = (press: KeyPress): void => {
  const { id, pane, shift, view, state } = press
  const { tr } = state
  if (linkAddressAtCaret(tr)) dispatchConversion(view, tr)
  const next = cellFrom(press, shift ? -1 : 1)
  if (next) setEditing({ id, cell: next, caret: "start" })
  if (next || shift) return
  const index = tableCellsOf(pane.tree.blocks.get(id))?.length ?? 0
  const newRow = { type: "tableAxis", id, axis: "row", index, remove: false } as const
  // The table can refuse a row. Text for a missing cell would be lost.
  if (dispatch(newRow).changed) setEditing({ id, cell: [index, 0], caret: "start" })
}

const enterCellBeside = (press: KeyPress): boolean => {
  const up = goesUp(press)
  const cell = cellFrom(press, up ? -1 : 1)
  if (!cell || !leadsOn(press)) return enterLineBeside(press)
  setEditing({ id: press.id, cell, caret: up ? "end" : "start" })
  return true
}

const followLinkAtCaret = (view: EditorView, state: EditorState, right: boolean): void => {
  const content = contentBetween(state, 1, textEnd(state.doc))
  const target = linkTargetAt(content, state.selection.from - 1)
  void followLinkTarget(target, view.dom, { ...plainClick, shiftKey: right })
}

const leaveInlineCode = ({ view, state, kind }: KeyPress): boolean => {
  if (kindHolds(kind, "code") || !isInCode(state)) return false
  view.dispatch(state.tr.removeStoredMark(state.schema.marks.code!))
  return true
}

// The rules

/** The rules for all blocks. */
const sharedRules: readonly KeyRule[] = [
  { shortcut: "undo", do: undoRedo.undo },
  { shortcut: "redo", do: undoRedo.redo },
  { shortcut: "all", do: selectAll },
  { shortcut: "followLink", do: ({ view, state }) => followLinkAtCaret(view, state, false) },
  { shortcut: "followLinkRight", do: ({ view, state }) => followLinkAtCaret(view, state, true) },
  { do: runCommand },
  { key: ["Home", "End"], do: enterEdgeLine },
  { key: "`", do: markAsCode },
  { do: setHeading },
  // Otherwise the browser would move the caret to the end of the block.
  { key: ["PageUp", "PageDown"], held: "none", do: turnPage },
]

const captionRules: readonly KeyRule[] = [
  { key: "Backspace", at: "start", do: selectBlock },
  { key: "Enter", do: press => !press.shift && !press.alt && leaveMedia(press) },
]

/**
 * Many still hold Shift or AltGr from the sign before. With AltGr, some keyboards type a blank that doesn't
 * end a line.
 */
const blanks = [" ", "\u00a0"]

/** Not for captions, which can't become lists or lines. */
const markdownRules: readonly KeyRule[] = [
  { key: blanks, held: "shift", do: applyPrefix },
  { key: [...blanks, "Enter"], held: "shift", do: endSign },
  { key: ["-", "*"], held: "shift", at: "end", do: makeDivider },
]

/** Single letters are commands for the line then, but a word goes on at its caret. */
const selectLeftLine = (press: KeyPress): void => {
  const { id, pane } = press
  setSelection({ anchor: id, head: id, word: { pane: pane.pane, ...caretOf(press) } })
}

/** The rules for table cells. They include all keys, since rules for blocks don't apply there. */
const cellRules: readonly KeyRule[] = [
  { key: ["ArrowUp", "ArrowDown"], held: "none", do: leaveCell },
  { key: "ArrowLeft", at: "start", do: enterCellBeside },
  { key: "ArrowRight", at: "end", do: enterCellBeside },
  { key: "Escape", do: selectLeftLine },
  {
    key: "Enter",
    do: press => (press.mod ? leaveMedia(press) : breakLine(press.view, press.state.tr)),
  },
  { key: "Tab", do: moveToNextCell },
  { key: "Backspace", at: "start", do: doNothing },
  { key: "Delete", at: "end", do: doNothing },
  { do: null },
]

const outlineRules: readonly KeyRule[] = [
  { shortcut: "todo", do: ({ id }) => dispatch({ type: "toggleTodo", ids: [id] }) },
  { key: "Enter", held: "none", at: "end", do: makeCode },
  { key: "Enter", held: "none", do: splitBlock },
  { key: "Backspace", at: "start", do: deleteBeforeLine },
  { key: "Delete", at: "end", do: deleteBehindLine },
  {
    key: "Tab",
    held: "none",
    do: press => dispatchAndFocus({ type: "indent", ids: [press.id] }, caretOf(press)),
  },
  {
    key: "Tab",
    held: "shift",
    do: press => dispatchAndFocus({ type: "outdent", ids: [press.id] }, caretOf(press)),
  },
  { key: ["ArrowUp", "ArrowDown"], held: "shift", do: leaveLine },
  { key: "ArrowUp", held: "none", at: "start", do: leaveNote },
  { key: "ArrowDown", held: "none", at: "end", do: leaveNote },
  { key: "ArrowLeft", at: "start", do: enterLineBeside },
  { key: "ArrowRight", held: "none", at: "end", do: leaveInlineCode },
  { key: "ArrowRight", at: "end", do: enterLineBeside },
  { key: "Escape", do: selectLeftLine },
]

const rulesOfKind = ({ kind, cell }: KeyPress): readonly KeyRule[] => {
  if (kindHolds(kind, "cells") && cell) return cellRules
  if (kindHolds(kind, "code")) return codeKeyRules
  return kindHolds(kind, "caption") ? captionRules : markdownRules
}

/** Handles a key in a block. False if the key does nothing there. */
export const runBlockKey = (id: string, view: EditorView, event: KeyboardEvent): boolean => {
  const press = readKeyPress(id, view, event)
  if (!press) return false
  return runKeyRules([...sharedRules, ...rulesOfKind(press), ...outlineRules], press)
}

export const blockKeys = keyPlugin(
  (view, event) => activeEditor !== null && runBlockKey(activeEditor.id, view, event),
)
