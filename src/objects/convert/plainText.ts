/** What a line says without its links, for a title. */

import { dataStore } from "#data/store/dataStore.ts"
import { blockFromRow } from "#exchange/rowMappers.ts"
import type { InlineContent, InlineNode } from "#model/content/inlineContent.ts"
import { findBlock } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/** References may lead in a circle, or very far. */
const deepest = 8

const referencedContent = async (blockId: string): Promise<InlineContent> => {
  const loaded = findBlock(outlineStore.getState().trees, blockId)
  // The loaded block comes first, since it can hold edits that aren't stored yet. A block found
  // nowhere counts as empty.
  if (loaded) return loaded.block.content
  const { rows } = await dataStore.getBlocks({ ids: [blockId] })
  return rows[0] ? blockFromRow(rows[0]).content : []
}

export const contentToPlainText = async (
  content: InlineContent,
  seen: ReadonlySet<string> = new Set(),
): Promise<string> => {
  const textOf = async (node: InlineNode): Promise<string> => {
    if (node.type === "text") return node.text
    if (node.type === "hardBreak") return "\n"
    if (node.type === "wikiLink") {
      const { id, label } = node.attrs
      return label || outlineStore.getState().objects.get(id)?.title || ""
    }
    if (node.type !== "blockRef") return ""
    const { id } = node.attrs
    // `seen` has no ids at the top and one more at each level, so a chain is followed for nine
    // references, and the tenth gives "".
    if (seen.has(id) || seen.size > deepest) return ""
    // Each branch gets its own set, so a block referenced twice side by side appears twice; only a
    // circle is cut.
    return contentToPlainText(await referencedContent(id), new Set([...seen, id]))
  }
  return (await Promise.all(content.map(textOf))).join("")
}
