/** Shows a tree down to one level of headings. */
import { countTreeNodes, type TreeNode, treeNodes } from "./noteTree.ts"

export type Folded = ReadonlySet<string>

/** What of the tree is drawn, and which of its nodes are folded. */
export interface ShownTree {
  readonly root: TreeNode
  readonly folded: Folded
}

/** 0 shows everything. */
export const foldToLevel = (root: TreeNode, level: number): ShownTree => {
  const folded = new Set<string>()
  if (level === 0) return { root, folded }
  const isKept = (node: TreeNode) => node.kind === "heading" && (node.level ?? 0) <= level
  const shorten = (node: TreeNode): TreeNode => {
    const kept = node.children.filter(isKept)
    if (kept.length) return { ...node, children: kept.map(shorten) }
    for (const below of treeNodes(node)) {
      if (below.children.length && (below === node || below.kind === "heading"))
        folded.add(below.id)
    }
    return node
  }
  return { root: shorten(root), folded }
}

/** The levels that hide anything. */
const expandableLevels = (root: TreeNode): number[] => {
  const count = countTreeNodes(root)
  const levels = new Set([1, ...treeNodes(root).flatMap(({ level }) => level ?? [])])
  return [...levels]
    .sort((a, b) => a - b)
    .filter(level => {
      const shown = foldToLevel(root, level)
      return shown.folded.size > 0 || countTreeNodes(shown.root) < count
    })
}

/** More than these are no overview. */
const readableNodes = 40

export const defaultTreeLevel = (root: TreeNode): number =>
  countTreeNodes(root) > readableNodes ? (expandableLevels(root).find(level => level > 1) ?? 0) : 0
