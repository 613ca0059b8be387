/** Keys while blocks are selected. */
import { flushSync } from "react-dom"
import type { CommandId, SelectionCommandId } from "#core/navigation/keys/commandTable.ts"
import {
  handledShortcutId,
  matchesShortcut,
  sequencePending,
  singleKeyShortcutId,
} from "#core/navigation/keys/shortcutKeys.ts"
import { copyBlockReference } from "#core/navigation/links/linkSharing.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { currentHighlightColor } from "#editor/content/colors.ts"
import { headingShortcutKind } from "#editor/keys/keyPress.ts"
import { undoRedo } from "#editor/keys/undoRedoKey.ts"
import { styleBySingleKey } from "#editor/menus/blockStyles.ts"
import { showInlineCodeHint } from "#editor/surface/markCommands.ts"
import { isUnitKind, kindHolds } from "#model/blocks/blockKinds.ts"
import {
  isInScope,
  isVisible,
  nextVisibleBlock,
  previousVisibleBlock,
} from "#model/blocks/treeReading.ts"
import { widenSelectAll } from "#model/blocks/treeSelection.ts"
import { holdsCaret, lineToWriteIn } from "#model/ops/blockContent.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { deleteByLetter } from "../commands/undoNotice.ts"
import { blockMenuStore } from "../menu/menuContext.ts"
import { enterHandlerFor, toggleTaskLinks } from "../state/blockRegistries.ts"
import { runOutlineCommand } from "../state/outlineCommandsPort.ts"
import { firstBlockInSight, rowElement } from "./rowElements.ts"
import {
  deleteSelected,
  editAndFocus,
  editBlocks,
  type SelectedBlocks,
  selectedBlocks,
  selectRange,
} from "./selectedBlocks.ts"
import { canBeTakenBack, runUnlessWord } from "./wordOrCommand.ts"

// Effects of single keys on selected blocks

/** The block above or below; null if the pane shows none there. */
const neighbourOf = (
  { pane: { tree, scope } }: SelectedBlocks,
  id: string,
  up: boolean,
): string | null => {
  const next = up ? previousVisibleBlock(tree, id) : nextVisibleBlock(tree, id, scope)
  return isInScope(tree, scope, next) ? next : null
}

/**
 * Selects only the next block above or below the selection. At the end of the note it selects the
 * last one.
 */
const stepSelection = (selected: SelectedBlocks, up: boolean): void => {
  const edge = selected.ids.at(up ? 0 : -1)!
  const id = neighbourOf(selected, edge, up) ?? edge
  selectRange(selected, { anchor: id, head: id })
}

/**
 * An arrow key leads from a text onto a block without one, which is then selected. The next arrow key goes on
 * in the text behind it, and selects nothing.
 */
const passBy = (selected: SelectedBlocks, up: boolean): boolean => {
  const { pane, head } = selected
  const isPassing =
    !outlineStore.getState().selection?.word && !holdsCaret(pane.tree.blocks.get(head)!)
  const next = isPassing && neighbourOf(selected, head, up)
  if (!next) return false
  flushSync(() => setEditing({ id: next, pane: pane.pane, caret: up ? "end" : "start" }))
  return true
}

const stepOn = (selected: SelectedBlocks, up: boolean): void => {
  if (!passBy(selected, up)) stepSelection(selected, up)
}

const toggleTodos = (selected: SelectedBlocks): void => {
  const { pane, ids } = selected
  toggleTaskLinks(
    pane.objectId,
    ids.map(id => pane.tree.blocks.get(id)!),
  )
  editBlocks(selected, { type: "toggleTodo", ids })
}

/** Opens the block menu at the row. */
const openMenu = ({ pane: { pane }, head }: SelectedBlocks): void => {
  const row = rowElement(pane, head)?.getBoundingClientRect()
  if (row) blockMenuStore.setState({ id: head, pane, x: row.left + 24, y: row.bottom })
}

type Command = (selected: SelectedBlocks) => unknown

const commands: Readonly<Partial<Record<CommandId, Command>>> = {
  selNext: selected => stepSelection(selected, false),
  selPrev: selected => stepSelection(selected, true),
  selTodo: toggleTodos,
  selFold: ({ pane }) => runOutlineCommand("toggleFold", pane.pane),
  foldAll: ({ pane }) => runOutlineCommand("foldAll", pane.pane),
  selOpen: ({ pane }) => runOutlineCommand("zoomIn", pane.pane),
  selOpenPanel: ({ pane, head }) => openInPanel(pane.objectId, head),
  selDelete: deleteByLetter,
  selUndo: () => flushSync(undoRedo.undo),
  selHighlight: selected =>
    editBlocks(selected, {
      type: "toggleHighlight",
      ids: selected.ids,
      color: currentHighlightColor(),
    }),
  selCopy: () => document.execCommand("copy"),
  selRef: ({ head }) => copyBlockReference(head),
  selMenu: openMenu,
  // The commands for styles are in the table of `blockStyles.ts`.
} satisfies Record<Exclude<SelectionCommandId, `style${string}`> | "foldAll", Command>

/** These repeat while the key is held; all others run once. */
const repeated: readonly CommandId[] = ["selNext", "selPrev"]

const runSelectionCommand = (id: CommandId): void => {
  const selected = selectedBlocks()
  const style = styleBySingleKey(id)
  if (!selected) return
  if (style) editBlocks(selected, { type: "setKind", ids: selected.ids, kind: style.kind })
  else commands[id]?.(selected)
}

/** Runs the command of a letter that an input method is composing, if it can be taken back when a word follows. */
export const runComposedLetter = (letter: string): boolean => {
  const id = singleKeyShortcutId(new KeyboardEvent("keydown", { key: letter }), "selection")
  if (!id || !canBeTakenBack(id)) return false
  runSelectionCommand(id)
  return true
}

/** Puts the caret into the block. For a block without a text, it goes into a line below. */
const enterBlock = (selected: SelectedBlocks): void => {
  const { pane, head } = selected
  const block = pane.tree.blocks.get(head)!
  if (kindHolds(block.kind, "nothing")) return
  if (isUnitKind(block.kind)) {
    editAndFocus(selected, { type: "leaveMedia", id: head })
    return
  }
  const handler = enterHandlerFor(block)
  flushSync(() => {
    if (!handler) return setEditing({ id: head, caret: "end", pane: pane.pane })
    setSelection(null)
    handler.enter(head)
  })
}

export const writeInSelected = (): void => {
  const selected = selectedBlocks()
  if (selected) enterBlock(selected)
}

const moveHead = (selected: SelectedBlocks, up: boolean): void => {
  const { anchor, head } = selected
  const next = neighbourOf(selected, head, up)
  if (next) selectRange(selected, { anchor, head: next })
}

const selectMore = (selected: SelectedBlocks): void => {
  const { tree, scope, pane } = selected.pane
  const wider = widenSelectAll(tree, selected.ids, scope)
  if (wider) flushSync(() => setSelection({ ...wider, word: "inPlace" }, pane))
}

/** The selected line that Escape let go of. Enter leads back to it. */
let escapedLine: string | null = null

const clear = ({ head }: SelectedBlocks) => {
  escapedLine = head
  flushSync(() => setSelection(null))
}

/**
 * Puts the caret back into the text: into the block that was left by Escape, or the first visible
 * one.
 */
export const enterOutline = (pane: string): boolean => {
  const resolved = resolvePane(outlineStore.getState(), pane)
  if (!resolved) return false
  const { tree, scope } = resolved
  const isHere = escapedLine !== null && isVisible(tree, scope, escapedLine)
  const first = firstBlockInSight(pane)
  const id = isHere ? escapedLine : first && lineToWriteIn(tree, first)
  if (!id) return false
  flushSync(() => setSelection({ anchor: id, head: id }, pane))
  writeInSelected()
  return true
}

type Action = (selected: SelectedBlocks) => unknown

/** Copying and cutting aren't listed, since they have events of their own. */
const keys: Readonly<Record<string, Action>> = {
  Enter: enterBlock,
  Tab: selected => editBlocks(selected, { type: "indent", ids: selected.ids }),
  "Shift+Tab": selected => editBlocks(selected, { type: "outdent", ids: selected.ids }),
  Backspace: deleteSelected,
  "Shift+Backspace": deleteSelected,
  Delete: deleteSelected,
  "Shift+Delete": deleteSelected,
  ArrowUp: selected => stepOn(selected, true),
  ArrowDown: selected => stepOn(selected, false),
  ArrowLeft: selected => passBy(selected, true),
  ArrowRight: selected => passBy(selected, false),
  "Shift+ArrowUp": selected => moveHead(selected, true),
  "Shift+ArrowDown": selected => moveHead(selected, false),
  "Mod+KeyC": () => document.execCommand("copy"),
  "Mod+KeyX": () => document.execCommand("cut"),
  "Mod+KeyA": selectMore,
}

const actionOf = (event: KeyboardEvent): Action | null => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  if (event.key === "Escape") return clear
  if (name === "`" && !ctrl && !meta) return showInlineCodeHint
  const kind = headingShortcutKind(event)
  if (kind !== undefined) {
    return selected => editBlocks(selected, { type: "setKind", ids: selected.ids, kind })
  }
  if (matchesShortcut("todo", event)) return toggleTodos
  const held = ctrl || meta ? `Mod+${name}` : name
  return !alt && Object.hasOwn(keys, held) ? keys[held]! : null
}

/** Returns whether the key was one for the selected blocks. */
export const handleSelectionKey = (event: KeyboardEvent): boolean => {
  const selected = isComposingKey(event) ? null : selectedBlocks()
  if (!selected) return false
  const command = handledShortcutId(event)
  if (command) return runOutlineCommand(command, selected.pane.pane)
  const single = sequencePending(event.timeStamp) ? null : singleKeyShortcutId(event, "selection")
  if (single) {
    if (event.repeat && !repeated.includes(single)) return true
    return runUnlessWord(single, () => runSelectionCommand(single))
  }
  const action = actionOf(event)
  action?.(selected)
  return action !== null
}
