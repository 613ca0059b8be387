/*
 * Decides whether blocks hold anything written, and builds a short preview from the same test. The
 * kind of a block settles the matter first, and its content is looked at only for kinds that hold
 * text. Both the yes-or-no checks and the preview walk the tree from given ids and stop at the
 * first hit.
 */
import { collapseSpace } from "../content/contentText.ts"
import type { Block, TreeView } from "./block.ts"
import { kindCaps } from "./blockKinds.ts"
import { childrenOf, walkBlocks } from "./treeReading.ts"

/** Whether the block counts as written content. */
export const hasBodyContent = (block: Pick<Block, "kind" | "content">): boolean => {
  const { bodyContent } = kindCaps(block.kind)
  if (bodyContent !== "text") return bodyContent === "always"
  // Any node other than text counts, even in an otherwise blank line; text needs one character
  // that isn't whitespace.
  return block.content.some(node => node.type !== "text" || /\S/.test(node.text))
}

const someHasContent = (tree: TreeView, start: readonly string[]): boolean => {
  let found = false
  walkBlocks(tree, start, id => {
    found = hasBodyContent(tree.blocks.get(id)!)
    return found ? "end" : "into"
  })
  return found
}

/** Whether anything is written under the block. */
export const subtreeHasContent = (tree: TreeView, id: string): boolean =>
  someHasContent(tree, childrenOf(tree, id))

export const treeHasContent = (tree: TreeView | undefined): boolean =>
  tree !== undefined && someHasContent(tree, childrenOf(tree, null))

interface OutlineSummaryEntry {
  /** The heading that the text stands under, or empty. */
  readonly label: string
  readonly text: string
}

/** The short preview of a note: the first text of each of its first top-level blocks. */
export const summarizeOutline = (
  tree: TreeView | undefined,
  textOf: (block: Block) => string,
  max = 3,
): OutlineSummaryEntry[] => {
  const firstText = (start: readonly string[]): string => {
    let text = ""
    walkBlocks(tree!, start, id => {
      const block = tree!.blocks.get(id)!
      // A picture without a caption counts as content but may give no text, so the walk goes on
      // until some text is found.
      if (hasBodyContent(block)) text = collapseSpace(textOf(block))
      return text ? "end" : "into"
    })
    return text
  }
  const entries: OutlineSummaryEntry[] = []
  for (const id of tree ? childrenOf(tree, null) : []) {
    if (entries.length >= max) break
    const block = tree!.blocks.get(id)!
    const isHeading = kindCaps(block.kind).sectionHeading
    const text = firstText(isHeading ? childrenOf(tree!, id) : [id])
    // A heading "Plan: May" gives the label "Plan". With no text under it, it makes no entry and
    // uses up none of `max`.
    const label = isHeading ? textOf(block).split(/[:：]/)[0]!.trim() : ""
    if (text) entries.push({ label, text })
  }
  return entries
}
