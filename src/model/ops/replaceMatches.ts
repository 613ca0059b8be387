/*
 * Replaces found text in an outline, either one given match or all matches of a query. Both
 * handlers go through `replaceInBlock`, which writes all matches of a block in one change. A
 * single match brings positions from an earlier search, so these are checked against the present
 * text, while replacing all searches the draft right before it edits. Both report whether anything
 * changed.
 */
import { groupBy } from "#shared/lib/groupBy.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import type { Block } from "../blocks/block.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import { isInScope } from "../blocks/treeReading.ts"
import { contentPlainText } from "../content/contentText.ts"
import { type FindMatch, findInOutline, isSearchable, type TextSpan } from "../find/findMatches.ts"
import { replaceSpans } from "../find/replaceContent.ts"
import { tableCellsOf } from "../kinds/table.ts"
import { setTableCells, withCell } from "./tableEdits.ts"
import type { OpHandlers } from "./treeOp.ts"

const spanOf = ({ from, to }: FindMatch): TextSpan => [from, to]

/** Replaces spans of a text block, or of cells of a table, in one change of the block. */
const replaceInBlock = (
  tree: TreeDraft,
  block: Block,
  matches: readonly FindMatch[],
  replacement: string,
  now: number,
): boolean => {
  const cells = tableCellsOf(block)
  if (!cells) {
    const isCode = block.kind === "code"
    // All spans refer to the old text and must go in together. In "a a", replacing the first "a"
    // by "bb" alone would move the second from 2 to 3.
    const content = replaceSpans(block.content, matches.map(spanOf), replacement, isCode)
    return tree.edit(block.id, { content }, now)
  }
  let changed = cells
  // Arrays are compared by identity as map keys, so the position is turned into a string: two
  // matches in cell [1, 2] meet under "1,2".
  for (const found of groupBy(matches, ({ cell }) => String(cell)).values()) {
    const [row, column] = found[0]!.cell!
    const cell = cells[row]![column]!
    const content = replaceSpans(cell, found.map(spanOf), replacement, false)
    if (!sameValue(content, cell)) changed = withCell(changed, row, column, content)
  }
  // `changed` is still the very same array if no cell got new content, and then the block is left
  // alone.
  return changed !== cells && setTableCells(tree, block, changed, now)
}

export const replaceOps: OpHandlers<"replaceMatch" | "replaceAllMatches"> = {
  replaceMatch: (tree, { id, cell, from, to, expected, replacement }, { now, scope }) => {
    const block = tree.blocks.get(id)
    if (!block || !isInScope(tree, scope, id) || !isSearchable(block.kind)) return false
    const cells = tableCellsOf(block)
    // A match in a table must name its cell, and a match elsewhere must not. A position outside
    // the table finds no content below and is refused too.
    if (Boolean(cell) !== (block.kind === "table")) return false
    const content = cell ? cells?.[cell[0]]?.[cell[1]] : block.content
    // The text may have changed since it was searched.
    if (!content || contentPlainText(content).slice(from, to) !== expected) return false
    const match: FindMatch = { part: "notes", blockId: id, ...(cell && { cell }), from, to }
    return replaceInBlock(tree, block, [match], replacement, now)
  },

  replaceAllMatches: (tree, { query, replacement, matchCase }, { now, scope }) => {
    const matches = findInOutline(tree, "notes", query, matchCase, scope)
    let changed = false
    for (const [id, found] of groupBy(matches, ({ blockId }) => blockId)) {
      // Grouping by block keeps positions valid, since editing one block doesn't shift the text of
      // another.
      if (replaceInBlock(tree, tree.blocks.get(id)!, found, replacement, now)) changed = true
    }
    return changed
  },
}
