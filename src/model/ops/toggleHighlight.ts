/*
 * Toggles the highlight of whole blocks whose kind allows it. The chosen blocks are judged
 * together: if all their text and links are highlighted, the highlight is removed, otherwise the
 * gaps are filled. Nodes are copied, and the marks of other types stay.
 */
import { kindCaps } from "../blocks/blockKinds.ts"
import { joinContent } from "../content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "../content/inlineContent.ts"
import type { OpHandlers } from "./treeOp.ts"

/**
 * A line break can't take a highlight, so it must not count when a block is tested for being full.
 */
const isHighlightable = (node: InlineNode): boolean =>
  node.type === "wikiLink" || (node.type === "text" && node.text !== "")

const isHighlight = ({ type }: InlineMark): boolean => type === "highlight"

const isHighlighted = (node: InlineNode): boolean => node.marks?.some(isHighlight) ?? false

const withoutHighlight = (node: InlineNode): InlineNode => {
  if (!isHighlighted(node)) return node
  const { marks, ...bare } = node
  const others = marks!.filter(mark => !isHighlight(mark))
  // With no marks left, the property itself is dropped.
  return others.length ? { ...bare, marks: others } : bare
}

/** What is highlighted already keeps its colour. */
const withHighlight = (node: InlineNode, color: string | undefined): InlineNode => {
  if (!isHighlightable(node) || isHighlighted(node)) return node
  const mark: InlineMark = { type: "highlight", ...(color && { attrs: { color } }) }
  return { ...node, marks: [...(node.marks ?? []), mark] }
}

export const highlightOps: OpHandlers<"toggleHighlight"> = {
  toggleHighlight: (tree, { ids, color }, { now }) => {
    const blocks = [...new Set(ids)]
      .map(id => tree.blocks.get(id))
      .filter(block => block !== undefined)
      .filter(({ kind, content }) => kindCaps(kind).highlight && content.some(isHighlightable))
    if (!blocks.length) return false
    const isFull = ({ content }: { content: InlineContent }) =>
      content.filter(isHighlightable).every(isHighlighted)
    // With one full block and one half full, this is false, and only the missing highlights are
    // added.
    const remove = blocks.every(isFull)
    for (const block of blocks) {
      const content = joinContent(
        block.content.map(node => (remove ? withoutHighlight(node) : withHighlight(node, color))),
      )
      tree.edit(block.id, { content }, now)
    }
    return true
  },
}
