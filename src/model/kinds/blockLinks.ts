/*
 * Swaps the links to one object inside a single block, in its inline content or, for a table, in
 * its cells. Blocks beneath it are not visited.
 */
import type { Block } from "../blocks/block.ts"
import { kindHolds } from "../blocks/blockKinds.ts"
import { joinContent } from "../content/contentText.ts"
import type { InlineContent, InlineNode, WikiLinkNode } from "../content/inlineContent.ts"
import { tableCellsOf, tableText } from "./table.ts"

/** Replaces the block's links to one object. A block without such links comes back unchanged. */
export const replaceLinks = (
  block: Block,
  objectId: string,
  replace: (link: WikiLinkNode) => InlineNode,
): Block => {
  if (kindHolds(block.kind, "code")) return block
  const isLink = (node: InlineNode): node is WikiLinkNode =>
    node.type === "wikiLink" && node.attrs.id === objectId
  // Hands back the very same array when there is no link; the checks for an unchanged block below
  // compare by identity and rely on this.
  const replaced = (content: InlineContent): InlineContent =>
    content.some(isLink)
      ? joinContent(content.map(node => (isLink(node) ? replace(node) : node)))
      : content
  const cells = tableCellsOf(block)
  if (!cells) {
    const content = replaced(block.content)
    return content === block.content ? block : { ...block, content }
  }
  const linked = cells.map(row => row.map(replaced))
  // `map` builds new rows even when nothing changed, so the cells are compared one by one.
  const isSame = linked.every((row, y) => row.every((cell, x) => cell === cells[y]![x]))
  if (isSame) return block
  // A table's `content` is the text of its cells, so it is derived anew to keep the two in step.
  return { ...block, props: { ...block.props, cells: linked }, content: tableText(linked) }
}
