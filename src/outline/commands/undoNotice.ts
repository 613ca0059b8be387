/**
 * What a press deletes can be brought back by a press: a phone has no key that undoes. As long as the
 * step is the newest one it is undone; later edits stay, and the blocks come back between them.
 */
import { historySteps } from "#editor/keys/undoRedoKey.ts"
import { type BlockTree, treeKey } from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { documentOrder, hasBodyContent, siblingsOf } from "#model/blocks/treeReading.ts"
import { isContentEmpty } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import type { TreeOpOf } from "#model/ops/treeOp.ts"
import { type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import { type AfterEdit, dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { dismissToast, showToast } from "#shared/lib/toasts.ts"

const shownFor = 8000

const offerUndo = (message: string, bringBack: () => void): void => {
  const step = outlineStore.getState().undoStack.at(-1)
  if (!step) return
  const isNewest = () => outlineStore.getState().undoStack.at(-1) === step
  const toast = showToast(message, {
    duration: shownFor,
    action: {
      label: translate("registry.undo"),
      run: () => (isNewest() ? historySteps.undo() : bringBack()),
    },
  })
  // By the keyboard it may be undone as well, and then the notice says no longer that it was done.
  const stop = outlineStore.subscribe(({ undoStack }) => {
    if (!undoStack.includes(step)) dismissToast(toast)
  })
  setTimeout(stop, shownFor)
}

/** The blocks that went, without those that lay under them. */
const goneBranches = (before: BlockTree, after: BlockTree): string[] =>
  documentOrder(before).filter(id => {
    const { parentId } = before.blocks.get(id)!
    return !after.blocks.has(id) && (parentId === null || after.blocks.has(parentId))
  })

type Place = Pick<TreeOpOf<"moveBlocks">, "targetId" | "place">

/** Where the block was, by what is still there of its surroundings. */
const oldPlace = (before: BlockTree, now: BlockTree, id: string): Place | null => {
  const siblings = siblingsOf(before, id)
  const at = siblings.indexOf(id)
  const isThere = (other: string) => now.blocks.has(other)
  const previous = siblings.slice(0, at).findLast(isThere)
  if (previous) return { targetId: previous, place: "after" }
  const next = siblings.slice(at).find(isThere)
  if (next) return { targetId: next, place: "before" }
  const { parentId } = before.blocks.get(id)!
  return parentId && isThere(parentId) ? { targetId: parentId, place: "child" } : null
}

const insertAgain = ({ objectId, part, tree: before }: ResolvedPane, id: string): void => {
  const outline = { objectId, part }
  const now = outlineStore.getState().trees.get(treeKey(objectId, part))
  if (!now || now.blocks.has(id)) return
  const blocks = specsFromTree(before, [id], true)
  const place = oldPlace(before, now, id)
  if (!place) dispatch({ type: "importBlocks", blocks }, undefined, outline)
  else {
    dispatch({ type: "insertAfter", afterId: place.targetId, blocks }, undefined, outline)
    if (place.place === "after") return
    dispatch({ type: "moveBlocks", ids: [id], ...place }, undefined, outline)
  }
}

/** For edits by a press that delete blocks. Nobody misses empty ones. */
export const deleteWithNotice = (
  op: TreeOpOf<"delete"> | TreeOpOf<"removeTab">,
  pane: string,
  after?: AfterEdit,
): void => {
  const before = resolvePane(outlineStore.getState(), pane)
  const result = dispatch(op, after, pane)
  if (!before || !result.changed) return
  const gone = [...before.tree.blocks.values()].filter(({ id }) => !result.tree.blocks.has(id))
  if (!gone.some(hasBodyContent)) return
  const branches = goneBranches(before.tree, result.tree)
  offerUndo(translate("blockMenu.deleted", { count: gone.length }), () => {
    for (const id of branches) insertAgain(before, id)
  })
}

/** For a row or a column of a table, whose tools are pressed, too. */
export const deleteTableAxis = (op: TreeOpOf<"tableAxis">, pane: string): void => {
  const before = resolvePane(outlineStore.getState(), pane)
  const cells = tableCellsOf(before?.tree.blocks.get(op.id))
  const { changed } = dispatch({ ...op, remove: true }, undefined, pane)
  if (!before || !cells || !changed) return
  const { axis, index, id } = op
  const gone = axis === "row" ? [cells[index]!] : cells.map(row => [row[index]!])
  if (gone.flat().every(isContentEmpty)) return
  const message = axis === "row" ? "tableBlock.rowDeleted" : "tableBlock.columnDeleted"
  offerUndo(translate(message), () => {
    const { objectId, part } = before
    const now = outlineStore.getState().trees.get(treeKey(objectId, part))?.blocks.get(id)
    const [rows, columns] = [tableCellsOf(now)?.length ?? 0, tableCellsOf(now)?.[0]?.length ?? 0]
    const at = Math.min(index, axis === "row" ? rows : columns)
    const place = axis === "row" ? { row: at, column: 0 } : { row: 0, column: at }
    // The table may have lost some of the other axis since.
    const fit = axis === "row" ? gone.map(row => row.slice(0, columns)) : gone.slice(0, rows)
    const outline = { objectId, part }
    dispatch({ ...op, index: at, remove: false }, undefined, outline)
    dispatch({ type: "fillTableCells", id, ...place, cells: fit }, undefined, outline)
  })
}
