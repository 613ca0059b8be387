/*
 * Turns plain mentions in the text of blocks into links to a target, at most one for each item
 * asked for. Both operations go through the same step for one block, which searches either the
 * block's content or, for a table, its cells. A null from the content search means that nothing
 * was found, which lets the table search go on to the next cell.
 */
import type { TreeDraft } from "../blocks/treeDraft.ts"
import type { InlineContent, InlineNode } from "../content/inlineContent.ts"
import { findInText } from "../find/findMatches.ts"
import { tableCellsOf } from "../kinds/table.ts"
import { setTableCells, withCell } from "./tableEdits.ts"
import type { OpHandlers } from "./treeOp.ts"

/** The content with the first plain mention turned into a link that reads as it was written. */
const linkInContent = (
  content: InlineContent,
  text: string,
  targetId: string,
): InlineContent | null => {
  for (const [index, node] of content.entries()) {
    if (node.type !== "text") continue
    // Text that is already a link or marked as code is passed over, and the search goes on in the
    // next node.
    if (node.marks?.some(({ type }) => type === "link" || type === "code")) continue
    const [mention] = findInText(node.text, text, false)
    if (!mention) continue
    const [from, to] = mention
    const link: InlineNode = {
      type: "wikiLink",
      attrs: { id: targetId, label: node.text.slice(from, to) },
      ...(node.marks?.length && { marks: node.marks }),
    }
    // "see Foo now" with a mention from 4 to 7 becomes "see ", the link and " now". Both text
    // pieces keep the node's marks. A side left empty is filtered out below, so a node that is all
    // mention becomes just the link.
    const pieces: InlineNode[] = [
      { ...node, text: node.text.slice(0, from) },
      link,
      { ...node, text: node.text.slice(to) },
    ]
    return content.toSpliced(index, 1, ...pieces.filter(piece => piece === link || hasText(piece)))
  }
  return null
}

const hasText = (node: InlineNode): boolean => node.type === "text" && node.text !== ""

const linkInBlock = (
  tree: TreeDraft,
  id: string,
  text: string,
  targetId: string,
  now: number,
): boolean => {
  const block = tree.blocks.get(id)
  // Code is plain text; a link in it would neither show nor stay.
  if (!block || !text || block.kind === "code") return false
  if (block.kind !== "table") {
    const content = linkInContent(block.content, text, targetId)
    return content !== null && tree.edit(id, { content }, now)
  }
  const cells = tableCellsOf(block) ?? []
  // Cells are searched row by row, and the first one with a mention ends the search.
  for (const [row, contents] of cells.entries()) {
    for (const [column, cell] of contents.entries()) {
      const content = linkInContent(cell, text, targetId)
      if (!content) continue
      return setTableCells(tree, block, withCell(cells, row, column, content), now)
    }
  }
  return false
}

export const mentionOps: OpHandlers<"linkMention" | "linkMentions"> = {
  linkMention: (tree, { id, text, targetId }, { now }) =>
    linkInBlock(tree, id, text, targetId, now),

  linkMentions: (tree, { items, targetId }, { now }) => {
    let changed = false
    // Each item sees the links made by those before it, so a block listed twice can get its second
    // mention linked.
    for (const { id, text } of items) {
      if (linkInBlock(tree, id, text, targetId, now)) changed = true
    }
    return changed
  },
}
