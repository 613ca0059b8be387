/**
 * What every key does in the block that is being edited. The first rule that matches decides and
 * takes the key, even if the outline then refuses the edit.
 */
import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { followLinkTarget, plainClick } from "#core/navigation/links/textLinks.ts"
import { paneNoteLayout } from "#data/objects/noteLayouts.ts"
import { linkTargetAt } from "#exchange/markdown/linkRuns.ts"
import { type BlockKind, hasCaption, typedKind } from "#model/blocks/blockKinds.ts"
import { resolveCodeLanguage } from "#model/blocks/codeLanguages.ts"
import {
  childrenOf,
  hasChildren,
  isInScope,
  lastVisibleDescendant,
  nextVisibleBlock,
  previousVisibleBlock,
} from "#model/blocks/treeReading.ts"
import { subtreeSelection } from "#model/blocks/treeSelection.ts"
import { type CellPlace, tableCellsOf } from "#model/kinds/table.ts"
import { holdsCaret, isPlainEmpty, isUnit } from "#model/ops/blockContent.ts"
import { crossPartNeighbour, skipDividers } from "#model/store/crossPartCaret.ts"
import {
  type CaretRequest,
  type EditingState,
  resolvePane,
  tabPaneKey,
  tabsOfPane,
} from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  outlineStore,
  setEditing,
  setSelection,
} from "#model/store/outlineStore.ts"
import { type OutlineCommand, runOutlineCommand } from "#outline/state/outlineCommandsPort.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { isMacPlatform } from "#shared/lib/platform.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { isCaretOnEdgeLine, shownCaret } from "../surface/caret.ts"
import { contentBetween, textBefore, textEnd } from "../surface/editorText.ts"
import { breakLine, linkAddressAtCaret } from "../surface/inputRules.ts"
import { isInCode, showInlineCodeHint, toggleInlineCode } from "../surface/markCommands.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { codeKeyRules } from "./codeKeys.ts"
import {
  actionOfRules,
  commandOf,
  headingShortcutKind,
  isHeadingShortcut,
  type KeyAction,
  type KeyPress,
  type KeyRule,
  nothing,
  readKeyPress,
  rulesWhen,
  runKeyAction,
  selectBlock,
} from "./keyPress.ts"
import { undoRedoKey } from "./undoRedoKey.ts"

// Conditions

const isCode = ({ kind }: KeyPress): boolean => kind === "code"
const isCaptioned = ({ kind }: KeyPress): boolean => hasCaption(kind)
const isOutline = ({ pane }: KeyPress): boolean => paneNoteLayout(pane.pane) === "outline"
const isOutlineBullet = (press: KeyPress): boolean => press.kind === "bullet" && isOutline(press)

const goesUp = ({ key }: KeyPress): boolean => key === "ArrowUp" || key === "ArrowLeft"

const isTextSelected = ({ state }: KeyPress): boolean =>
  state.selection.from <= 1 && state.selection.to >= textEnd(state.doc)

/** The page's selection reaches beyond the block. */
const selectsOutside = ({ view }: KeyPress): boolean => {
  const selection = view.dom.ownerDocument.getSelection()
  if (!selection || selection.isCollapsed) return false
  return !view.dom.contains(selection.anchorNode) || !view.dom.contains(selection.focusNode)
}

/**
 * No text joins a picture, a table or a task, but an empty line below one has nothing to join. Null where
 * no text is beside it: what would be selected in place of the caret, one key more would delete.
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

const deleteEmptyLine = (press: KeyPress): void => {
  const editing = caretBesideEmptyLine(press)
  dispatch({ type: "delete", ids: [press.id] }, () => ({ editing }))
}

const isOnEdgeLine = (press: KeyPress): boolean =>
  isCaretOnEdgeLine(press.view, press.state, goesUp(press))

// Markdown at the start of a block

const prefixKind = ({ state }: KeyPress): BlockKind | null => typedKind(textBefore(state))

/** The name behind a code fence, which may be empty; null for sentences, as "···and then". */
const fencedLanguage = ({ state }: KeyPress): string | null =>
  /^(?:```|···)\s*([^`\s\P{ASCII}]*)\s*$/u.exec(textBefore(state))?.[1] ?? null

// Other blocks

interface Line {
  readonly id: string
  readonly pane: string
}

/** Of tabs the line of the open one that comes next. */
const lineInside = ({ id, pane }: Line, up: boolean): Line => {
  const tab = resolvePane(outlineStore.getState(), tabPaneKey(pane, id))
  const first = tab?.scope && childrenOf(tab.tree, tab.scope)[0]
  if (!first) return { id, pane }
  const line = up ? lastVisibleDescendant(tab.tree, tab.scope!) : first
  return lineInside({ id: line, pane: tab.pane }, up)
}

/** The next line, else the one beside the tabs that this one is in, else that of the next part. */
const lineBeside = (
  { tree, scope, pane }: KeyPress["pane"],
  from: string,
  up: boolean,
): Line | null => {
  const next = up ? previousVisibleBlock(tree, from) : nextVisibleBlock(tree, from, scope)
  const id = skipDividers(tree, next, up)
  const tabs = tabsOfPane(pane)
  // Of a tab itself only the name shows, above its lines.
  if (id && isInScope(tree, scope, id) && !(tabs && id === scope))
    return lineInside({ id, pane }, up)
  const state = outlineStore.getState()
  const around = tabs && resolvePane(state, tabs.pane)
  return around ? lineBeside(around, tabs.tabsId, up) : crossPartNeighbour(state, pane, up)
}

/** The first or last line of a part. What its tabs hold counts as well. */
const edgeLine = ({ tree, scope, pane }: KeyPress["pane"], isEnd: boolean): Line | null => {
  const tabs = tabsOfPane(pane)
  const around = tabs && resolvePane(outlineStore.getState(), tabs.pane)
  if (around) return edgeLine(around, isEnd)
  const edge = scope ?? childrenOf(tree, null).at(isEnd ? -1 : 0)
  if (!edge) return null
  const id = skipDividers(tree, isEnd ? lastVisibleDescendant(tree, edge, scope) : edge, isEnd)
  return id && isInScope(tree, scope, id) ? lineInside({ id, pane }, isEnd) : null
}

const enterEdgeLine = (press: KeyPress): void => {
  const isEnd = press.key === "End"
  const line = edgeLine(press.pane, isEnd)
  if (line) setEditing({ ...line, caret: isEnd ? "end" : "start" })
}

/** Where the caret goes when it leaves the block. */
const neighbour = (press: KeyPress) => lineBeside(press.pane, press.id, goesUp(press))

const hasNeighbour = (press: KeyPress): boolean => neighbour(press) !== null

const enterNeighbour = (press: KeyPress, caret: CaretRequest): void =>
  setEditing({ ...neighbour(press)!, caret })

// Effects

/** The caret as it is, for edits that name no other place for it. */
const caretOf = ({ id, state, cell }: KeyPress) => ({
  id,
  caret: state.selection.from - 1,
  ...(cell && { cell }),
})

const runCommand = (press: KeyPress): void => {
  runOutlineCommand(commandOf(press) as OutlineCommand, press.pane.pane, caretOf(press))
}

const setKind = (id: string, kind: BlockKind | null): void => {
  dispatch({ type: "setKind", ids: [id], kind })
}

const applyPrefix = (press: KeyPress): void => {
  const { id, state } = press
  const content = contentBetween(state, state.selection.from, textEnd(state.doc))
  dispatchAndFocus({ type: "applyMarkdownKind", id, kind: prefixKind(press)!, content })
}

const makeCode = (press: KeyPress): void => {
  const props = { lang: resolveCodeLanguage(fencedLanguage(press)) }
  dispatchAndFocus({ type: "applyMarkdownKind", id: press.id, kind: "code", content: [], props })
}

const splitBlock = (press: KeyPress): void => {
  const { id } = press
  const state = press.state.apply(linkAddressAtCaret(press.state.tr))
  const { from, to } = state.selection
  dispatchAndFocus({
    type: "split",
    id,
    before: contentBetween(state, 1, from),
    after: contentBetween(state, to, textEnd(state.doc)),
    bulletAsPlain: isOutline(press),
  })
}

const mergeNext = ({ id, pane: { tree, scope } }: KeyPress): void => {
  const next = nextVisibleBlock(tree, id, scope)
  if (!next || !isInScope(tree, scope, next)) return
  dispatchAndFocus({ type: "mergeIntoPrevious", id: next })
}

const enterNeighbourLine = (press: KeyPress): void => {
  const x = shownCaret(press.view, press.state.selection).left
  enterNeighbour(press, { x, line: goesUp(press) ? "last" : "first" })
}

/** Leaves the caret where it is, and some lines in sight. */
const turnPage = ({ view, key }: KeyPress): void => {
  const page = scrollParentOf(view.dom)
  page?.scrollBy(0, (key === "PageUp" ? -0.875 : 0.875) * page.clientHeight)
}

/** The cell above or below, while there is one. */
const cellBeside = ({ id, pane, cell, key }: KeyPress): CellPlace | null => {
  const [row, column] = cell!
  const next = key === "ArrowUp" ? row - 1 : row + 1
  return tableCellsOf(pane.tree.blocks.get(id))?.[next] ? [next, column] : null
}

const leaveCell = (press: KeyPress): void => {
  const { id, view, state } = press
  const cell = cellBeside(press)
  if (cell) {
    const x = shownCaret(view, state.selection).left
    setEditing({ id, cell, caret: { x, line: goesUp(press) ? "last" : "first" } })
  } else if (hasNeighbour(press)) enterNeighbourLine(press)
  else if (!goesUp(press)) dispatchAndFocus({ type: "leaveMedia", id })
}

/** To the next or previous cell; past the last one the table gets another row. */
const moveToNextCell = ({ id, pane, cell, shift, view, state }: KeyPress): void => {
  const linked = linkAddressAtCaret(state.tr)
  if (linked.docChanged) view.dispatch(linked)
  const cells = tableCellsOf(pane.tree.blocks.get(id)) ?? []
  const columns = cells[0]?.length || 1
  const [row, column] = cell!
  const index = row * columns + column + (shift ? -1 : 1)
  if (index < 0) return
  if (index >= cells.length * columns) {
    const newRow = {
      type: "tableAxis",
      id,
      axis: "row",
      index: cells.length,
      remove: false,
    } as const
    // What is typed into a cell that doesn't exist would be lost.
    if (!dispatch(newRow).changed) return
  }
  setEditing({ id, cell: [Math.floor(index / columns), index % columns], caret: "start" })
}

const followLinkAtCaret = (view: EditorView, state: EditorState, right: boolean): void => {
  const content = contentBetween(state, 1, textEnd(state.doc))
  const target = linkTargetAt(content, state.selection.from - 1)
  void followLinkTarget(target, view.dom, { ...plainClick, shiftKey: right })
}

const leaveInlineCode = ({ view, state }: KeyPress): void =>
  view.dispatch(state.tr.removeStoredMark(state.schema.marks.code!))

// The rules

/** Wherever the caret is. */
const sharedRules: readonly KeyRule[] = [
  {
    when: ({ event }) => undoRedoKey(event) !== null,
    do: ({ event }) => undoRedoKey(event)!(),
  },
  {
    // The first press selects the text, the second one the blocks.
    shortcut: "all",
    when: press => !press.cell && isTextSelected(press),
    do: ({ id, pane }) => setSelection(subtreeSelection(pane.tree, id, pane.scope)),
  },
  { shortcut: "followLink", do: ({ view, state }) => followLinkAtCaret(view, state, false) },
  { shortcut: "followLinkRight", do: ({ view, state }) => followLinkAtCaret(view, state, true) },
  { when: press => commandOf(press) !== null, do: runCommand },
  {
    key: ["Home", "End"],
    when: ({ mod, alt, shift }) => mod && !alt && !shift,
    do: enterEdgeLine,
  },
  {
    key: "`",
    when: press => !press.mod && !isCode(press) && selectsOutside(press),
    do: showInlineCodeHint,
  },
  {
    key: "`",
    when: press => !press.mod && !isCode(press) && !press.isCaret,
    do: ({ view, state, event }) => {
      if (!event.repeat) toggleInlineCode(view, state)
    },
  },
]

const captionRules: readonly KeyRule[] = [
  { key: "Backspace", when: ({ atStart }) => atStart, do: selectBlock },
  {
    key: "Enter",
    when: ({ shift, alt }) => !shift && !alt,
    do: ({ id }) => dispatchAndFocus({ type: "leaveMedia", id }),
  },
]

const shortcutRules: readonly KeyRule[] = [
  {
    when: isHeadingShortcut,
    do: ({ id, event }) => setKind(id, headingShortcutKind(event) ?? null),
  },
  {
    shortcut: "todo",
    when: isCode,
    do: ({ id }) => dispatchAndFocus({ type: "exitCode", id }),
  },
  { shortcut: "todo", do: ({ id }) => dispatch({ type: "toggleTodo", ids: [id] }) },
]

const markdownRules: readonly KeyRule[] = [
  {
    key: " ",
    held: "none",
    when: press => press.isCaret && prefixKind(press) !== null,
    do: applyPrefix,
  },
  {
    key: "-",
    held: "none",
    when: ({ atEnd, state }) => atEnd && textBefore(state) === "--",
    do: ({ id }) => dispatchAndFocus({ type: "makeDivider", id }),
  },
]

/** Those that delete whole words, too. On other computers Alt and Backspace undo. */
const isDeletion = ({ alt }: KeyPress): boolean => !alt || isMacPlatform()

const joinRules: readonly KeyRule[] = [
  {
    key: "Backspace",
    when: press => press.atStart && Boolean(press.kind) && !isOutlineBullet(press),
    do: ({ id }) => setKind(id, null),
  },
  {
    key: "Backspace",
    // Who holds the key down to empty the line doesn't mean what is above it.
    when: press => press.atStart && !press.event.repeat && caretBesideEmptyLine(press) !== null,
    do: deleteEmptyLine,
  },
  {
    key: "Backspace",
    when: ({ atStart }) => atStart,
    do: ({ id }) => dispatchAndFocus({ type: "mergeIntoPrevious", id }),
  },
  { key: "Delete", when: ({ atEnd }) => atEnd, do: mergeNext },
]

const outlineRules: readonly KeyRule[] = [
  {
    key: "Enter",
    held: "none",
    when: press => press.atEnd && fencedLanguage(press) !== null,
    do: makeCode,
  },
  { key: "Enter", held: "none", do: splitBlock },
  // With a modifier it breaks the line within the block, which is the editor's own matter.
  { key: "Enter", do: null },
  ...rulesWhen(isDeletion, joinRules),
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
]

const caretRules: readonly KeyRule[] = [
  {
    key: ["ArrowUp", "ArrowDown"],
    held: "none",
    when: press => isOnEdgeLine(press) && hasNeighbour(press),
    do: enterNeighbourLine,
  },
  {
    key: ["ArrowUp", "ArrowDown"],
    held: "shift",
    when: press => press.shift && isOnEdgeLine(press),
    do: selectBlock,
  },
  {
    key: "ArrowLeft",
    held: "none",
    when: press => press.atStart && hasNeighbour(press),
    do: press => enterNeighbour(press, "end"),
  },
  {
    key: "ArrowRight",
    held: "none",
    when: press => press.atEnd && !isCode(press) && isInCode(press.state),
    do: leaveInlineCode,
  },
  {
    key: "ArrowRight",
    held: "none",
    when: press => press.atEnd && hasNeighbour(press),
    do: press => enterNeighbour(press, "start"),
  },
  // The browser would take the block for the whole text, and the caret to an end of it.
  { key: ["PageUp", "PageDown"], held: "none", do: turnPage },
  { key: "Escape", do: selectBlock },
]

/** Everything that a key can do while the caret is in a table: cells have no blocks. */
const cellRules: readonly KeyRule[] = [
  { key: ["ArrowUp", "ArrowDown"], held: "none", when: isOnEdgeLine, do: leaveCell },
  { key: "Escape", do: selectBlock },
  {
    key: "Enter",
    when: ({ mod }) => mod,
    do: ({ id }) => dispatchAndFocus({ type: "leaveMedia", id }),
  },
  { key: "Enter", do: ({ view, state }) => view.dispatch(breakLine(state.tr)) },
  { key: "Tab", do: moveToNextCell },
  { key: "Backspace", when: ({ atStart }) => atStart, do: nothing },
  { key: "Delete", when: ({ atEnd }) => atEnd, do: nothing },
  { when: isHeadingShortcut, do: nothing },
  { do: null },
]

const blockRules: readonly KeyRule[] = [
  ...sharedRules,
  ...rulesWhen(press => press.kind === "table" && press.cell !== undefined, cellRules),
  ...rulesWhen(isCaptioned, captionRules),
  ...shortcutRules,
  ...rulesWhen(isCode, codeKeyRules),
  // The outline refuses to turn a caption into a list or a line: there these are characters.
  ...rulesWhen(press => !isCode(press) && !isCaptioned(press), markdownRules),
  ...outlineRules,
  ...caretRules,
]

export const blockKeyAction = (id: string, view: EditorView, event: KeyboardEvent): KeyAction => {
  if (isComposingKey(event) || view.composing) return null
  const press = readKeyPress(id, view, event)
  return press && actionOfRules(blockRules, press)
}

/** True when the key is done with. */
export const handleEditorKeyDown = (id: string, view: EditorView, event: KeyboardEvent): boolean =>
  runKeyAction(blockKeyAction(id, view, event), event)

export const blockKeys = new Plugin({
  props: {
    handleKeyDown: (view, event) =>
      activeEditor !== null && handleEditorKeyDown(activeEditor.id, view, event),
  },
})
