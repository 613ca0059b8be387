/**
 * A press or a letter that deletes blocks shows a message that offers to undo it: phones have no key for undo, and
 * the letter may have been meant as text. Later edits stay: if there are any, the blocks are inserted again instead.
 */

import { maySetCaret } from "#data/prefs/editorPrefs.ts"
import { offerUndo } from "#data/undo/undoToasts.ts"
import { undoRedo } from "#editor/keys/undoRedoKey.ts"
import { wordPace } from "#editor/nextWord/letters.ts"
import { type BlockTree, treeKey } from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { documentOrder, saysSomething, siblingsOf } from "#model/blocks/treeReading.ts"
import { isContentEmpty } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import type { TreeOpOf } from "#model/ops/treeOp.ts"
import { editingState, type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import { type AfterEdit, dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { deleteSelected, type SelectedBlocks } from "../selection/selectedBlocks.ts"

const offerBack = (message: string, bringBack: () => void, delay = 0): void => {
  const newest = () => outlineStore.getState().undoStack.at(-1)
  const step = newest()
  const run = () => (newest() === step ? undoRedo.undo() : bringBack())
  const offer = () => {
    if (step && outlineStore.getState().undoStack.includes(step)) offerUndo(message, step, { run })
  }
  if (delay) setTimeout(offer, delay)
  else offer()
}

/** The deleted blocks, without those that were under another deleted one. */
const goneBranches = (before: BlockTree, after: BlockTree): string[] =>
  documentOrder(before).filter(id => {
    const { parentId } = before.blocks.get(id)!
    return !after.blocks.has(id) && (parentId === null || after.blocks.has(parentId))
  })

/** Inserts the block again beside its former neighbours, as far as these still exist. */
const insertAgain = ({ objectId, part, tree: before }: ResolvedPane, id: string): void => {
  const outline = { objectId, part }
  const now = outlineStore.getState().trees.get(treeKey(objectId, part))
  if (!now || now.blocks.has(id)) return
  const blocks = specsFromTree(before, [id], true)
  const siblings = siblingsOf(before, id)
  const at = siblings.indexOf(id)
  const isThere = (other: string) => now.blocks.has(other)
  const previous = siblings.slice(0, at).findLast(isThere)
  const next = siblings.slice(at).find(isThere)
  const neighbour = previous ?? next
  if (neighbour === undefined) {
    const { parentId } = before.blocks.get(id)!
    const place = parentId && isThere(parentId) ? { parentId } : {}
    dispatch({ type: "importBlocks", blocks, ...place }, undefined, outline)
    return
  }
  dispatch({ type: "insertAfter", afterId: neighbour, blocks }, undefined, outline)
  if (previous !== undefined) return
  const move = { type: "moveBlocks", ids: [id], targetId: neighbour, place: "before" } as const
  dispatch(move, undefined, outline)
}

/**
 * Where the caret goes when a press has deleted blocks. It stays where it is if its line still
 * exists, and otherwise goes beside the deleted ones, as after a key that deletes them.
 */
export const caretAfterDeletion: AfterEdit = ({ focus }, pane, next) => {
  const { editing, selection } = outlineStore.getState()
  const place = editing ?? (selection && { pane: selection.pane, id: selection.head })
  if (place && resolvePane(next, place.pane)?.tree.blocks.has(place.id)) return null
  if (!focus || (!editing && !maySetCaret())) return editingState(null)
  return editingState({ pane, id: focus.id, caret: focus.at })
}

/** Offers back what the edit deletes, after the delay in milliseconds. Shows no message if that was empty. */
const offerDeleted = (pane: string, edit: () => void, delay?: number): void => {
  const before = resolvePane(outlineStore.getState(), pane)
  edit()
  const after = resolvePane(outlineStore.getState(), pane)
  if (!before || !after) return
  const gone = [...before.tree.blocks.values()].filter(({ id }) => !after.tree.blocks.has(id))
  if (!gone.some(saysSomething)) return
  const branches = goneBranches(before.tree, after.tree)
  const bringBack = () => {
    for (const id of branches) insertAgain(before, id)
  }
  offerBack(translate("blockMenu.deleted", { count: gone.length }), bringBack, delay)
}

/** Runs an edit that deletes blocks by a press. */
export const deleteWithNotice = (
  op: TreeOpOf<"delete"> | TreeOpOf<"removeTab">,
  pane: string,
): void => offerDeleted(pane, () => dispatch(op, caretAfterDeletion, pane))

/** Deletes the selected lines by a letter. The message comes once no word has followed, which would take their place. */
export const deleteByLetter = (selected: SelectedBlocks): void =>
  offerDeleted(selected.pane.pane, () => deleteSelected(selected), wordPace)

/** Deletes a row or column of a table, whose tools are pressed too. */
export const deleteTableAxis = (op: TreeOpOf<"tableAxis">, pane: string): void => {
  const before = resolvePane(outlineStore.getState(), pane)
  const cells = tableCellsOf(before?.tree.blocks.get(op.id))
  const { changed } = dispatch({ ...op, remove: true }, undefined, pane)
  if (!before || !cells || !changed) return
  const { axis, index, id } = op
  const gone = axis === "row" ? [cells[index]!] : cells.map(row => [row[index]!])
  if (gone.flat().every(isContentEmpty)) return
  const message = axis === "row" ? "tableBlock.rowDeleted" : "tableBlock.columnDeleted"
  offerBack(translate(message), () => {
    const { objectId, part } = before
    const now = outlineStore.getState().trees.get(treeKey(objectId, part))?.blocks.get(id)
    const [rows, columns] = [tableCellsOf(now)?.length ?? 0, tableCellsOf(now)?.[0]?.length ?? 0]
    const at = Math.min(index, axis === "row" ? rows : columns)
    const place = axis === "row" ? { row: at, column: 0 } : { row: 0, column: at }
    // Rows or columns of the other direction may have been deleted since.
    const fit = axis === "row" ? gone.map(row => row.slice(0, columns)) : gone.slice(0, rows)
    const outline = { objectId, part }
    dispatch({ ...op, index: at, remove: false }, undefined, outline)
    dispatch({ type: "fillTableCells", id, ...place, cells: fit }, undefined, outline)
  })
}
