/*
 * Writes a shown tree as Markdown, with the root as title and the visible nodes below it as a list
 * indented two spaces per level.
 */
import { wikiLinkMarkup } from "#model/content/contentText.ts"
import type { TreeNode } from "./noteTree.ts"
import type { ShownTree } from "./treeLevels.ts"

interface Lookups {
  readonly titleOf: (id: string) => string | undefined
  readonly isTag: (id: string) => boolean
}

const singleLine = (text: string): string => text.replace(/\s*[\r\n]+\s*/g, " ").trim()

/** The tree as it is shown: what is folded is left out. */
export const treeToMarkdown = (
  { root, folded }: ShownTree,
  { titleOf, isTag }: Lookups,
): string => {
  const markupOf = ({ label, targetId }: TreeNode): string => {
    const text = singleLine(label)
    if (!targetId) return text
    const title = singleLine(titleOf(targetId) ?? text)
    // A hash tag can't hold a space or another label, so such links fall back to wiki markup.
    if (isTag(targetId) && title === text && !/\s/.test(title)) return `#${title}`
    return wikiLinkMarkup({ id: targetId, ...(text !== title && { label: text }) }, () => title)
  }
  // A folded node keeps its own row, since its parent writes it; only its children drop out.
  const linesOf = (node: TreeNode, depth: number): string[] =>
    folded.has(node.id)
      ? []
      : node.children.flatMap(child => [
          `${"  ".repeat(depth)}- ${markupOf(child)}`,
          ...linesOf(child, depth + 1),
        ])
  return [`# ${singleLine(root.label)}`, ...linesOf(root, 0), ""].join("\n")
}
