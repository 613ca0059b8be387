/** What the single keys do to selected blocks. */
import { flushSync } from "react-dom"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
import { copyBlockReference } from "#core/navigation/links/linkSharing.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { currentHighlightColor } from "#editor/content/highlightPreference.ts"
import { historySteps } from "#editor/keys/undoRedoKey.ts"
import { styleBySingleKey } from "#editor/menus/blockStyles.ts"
import { isInScope, nextVisibleBlock, previousVisibleBlock } from "#model/blocks/treeReading.ts"
import { blockMenuStore } from "../state/blockMenuAnchor.ts"
import { toggleTaskLinks } from "../state/blockRegistries.ts"
import { runOutlineCommand } from "../state/outlineCommandsPort.ts"
import { rowElement } from "./rowElements.ts"
import { editAndFocus, editBlocks, type SelectedBlocks, selectRange } from "./selectedBlocks.ts"

/** The block above or below, if the pane shows one there. */
export const neighbourOf = (
  { pane: { tree, scope } }: SelectedBlocks,
  id: string,
  up: boolean,
): string | null => {
  const next = up ? previousVisibleBlock(tree, id) : nextVisibleBlock(tree, id)
  return isInScope(tree, scope, next) ? next : null
}

/** Selects the one block above or below the selected ones; at the end the last of them. */
export const stepSelection = (selected: SelectedBlocks, up: boolean): void => {
  const edge = selected.ids.at(up ? 0 : -1)!
  const id = neighbourOf(selected, edge, up) ?? edge
  selectRange(selected, { anchor: id, head: id })
}

export const deleteSelected = (selected: SelectedBlocks): void =>
  editAndFocus(selected, { type: "delete", ids: selected.ids })

export const toggleTodos = (selected: SelectedBlocks): void => {
  const { pane, ids } = selected
  toggleTaskLinks(
    pane.objectId,
    ids.map(id => pane.tree.blocks.get(id)!),
  )
  editBlocks(selected, { type: "toggleTodo", ids })
}

/** At the row, as a right click on its bullet would. */
const openMenu = ({ pane: { pane }, head }: SelectedBlocks): void => {
  const row = rowElement(pane, head)?.getBoundingClientRect()
  if (row) blockMenuStore.setState({ id: head, pane, x: row.left + 24, y: row.bottom })
}

type Command = (selected: SelectedBlocks) => unknown

const commands: Readonly<Partial<Record<ShortcutId, Command>>> = {
  selNext: selected => stepSelection(selected, false),
  selPrev: selected => stepSelection(selected, true),
  selTodo: toggleTodos,
  selFold: ({ pane }) => runOutlineCommand("toggleFold", pane.pane),
  foldAll: ({ pane }) => runOutlineCommand("foldAll", pane.pane),
  selOpen: ({ pane }) => runOutlineCommand("zoomIn", pane.pane),
  selOpenPanel: ({ pane, head }) => openInPanel(pane.objectId, head),
  selDelete: deleteSelected,
  selUndo: () => flushSync(historySteps.undo),
  selHighlight: selected =>
    editBlocks(selected, {
      type: "toggleHighlight",
      ids: selected.ids,
      color: currentHighlightColor(),
    }),
  selCopy: () => document.execCommand("copy"),
  selRef: ({ head }) => copyBlockReference(head),
  selMenu: openMenu,
}

/** Steps go on while the key is held; everything else is done once. */
const repeated: readonly ShortcutId[] = ["selNext", "selPrev"]

/** False for a command that isn't one on blocks. */
export const runSelectionCommand = (
  id: ShortcutId,
  selected: SelectedBlocks,
  isRepeat = false,
): boolean => {
  const style = styleBySingleKey(id)
  const run: Command | undefined = style
    ? () => editBlocks(selected, { type: "setKind", ids: selected.ids, kind: style.kind })
    : commands[id]
  if (run && (!isRepeat || repeated.includes(id))) run(selected)
  return run !== undefined
}
