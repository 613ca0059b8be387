/** Moves the selection in the tree by keys, and folds its nodes. */
import type { TreeForm } from "#core/navigation/notes/viewPreferences.ts"
import { type Folded, type ShownTree, type TreeNode, treeNodes } from "./noteTree.ts"

export interface TreeStep {
  readonly selected: string
  readonly folded: Folded
}

interface TreeRow {
  readonly node: TreeNode
  readonly depth: number
}

const visibleTreeRows = (node: TreeNode, folded: Folded, depth = 0): TreeRow[] => [
  { node, depth },
  ...(folded.has(node.id)
    ? []
    : node.children.flatMap(child => visibleTreeRows(child, folded, depth + 1))),
]

/** The nodes from the root to the given one. Empty if the tree doesn't contain it. */
export const treePathTo = (node: TreeNode, id: string): TreeNode[] => {
  if (node.id === id) return [node]
  for (const child of node.children) {
    const path = treePathTo(child, id)
    if (path.length) return [node, ...path]
  }
  return []
}

const isClosed = (node: TreeNode, folded: Folded): boolean =>
  node.children.length > 0 && folded.has(node.id)

/**
 * The selected node, or its nearest parent that still exists and is visible. `path`
 * holds the ids that led to it.
 */
export const resolveTreeSelection = (
  { root, folded }: ShownTree,
  path: readonly string[],
): string => {
  const remaining = path.toReversed().find(id => treePathTo(root, id).length > 0)
  if (remaining === undefined) return root.id
  return treePathTo(root, remaining).find(node => isClosed(node, folded))?.id ?? remaining
}

type Step = (shown: ShownTree, selected: string) => TreeStep

const onNode =
  (
    step: (node: TreeNode, shown: ShownTree, path: readonly TreeNode[]) => Partial<TreeStep>,
  ): Step =>
  (shown, selected) => {
    const path = treePathTo(shown.root, selected)
    const node = path.at(-1) ?? shown.root
    return { selected: node.id, folded: shown.folded, ...step(node, shown, path) }
  }

const toggled = (folded: Folded, ids: readonly string[], fold: boolean): Folded => {
  const next = new Set(folded)
  for (const id of ids) {
    if (fold) next.add(id)
    else next.delete(id)
  }
  return next
}

/** Moves the selection. In a mind map, up and down lead to the next node at the same depth. */
export const moveTreeSelection = (
  shown: ShownTree,
  selected: string,
  direction: 1 | -1,
  form: TreeForm,
): TreeStep => {
  const { root, folded } = shown
  const rows = visibleTreeRows(root, folded)
  const current = rows.find(({ node }) => node.id === selected)
  if (!current) {
    const path = treePathTo(root, selected).map(({ id }) => id)
    return { selected: resolveTreeSelection(shown, path), folded }
  }
  const line = form === "mindmap" ? rows.filter(({ depth }) => depth === current.depth) : rows
  return { selected: (line[line.indexOf(current) + direction] ?? current).node.id, folded }
}

export const stepTreeIn = onNode((node, { folded }) =>
  isClosed(node, folded)
    ? { folded: toggled(folded, [node.id], false) }
    : { selected: (node.children[0] ?? node).id },
)

export const stepTreeOut = onNode((node, { root, folded }, path) => {
  if (node === root) return {}
  if (node.children.length && !folded.has(node.id)) {
    return { folded: toggled(folded, [node.id], true) }
  }
  return { selected: path.at(-2)!.id }
})

export const toggleTreeNode = onNode((node, { folded }) =>
  node.children.length ? { folded: toggled(folded, [node.id], !folded.has(node.id)) } : {},
)

export const toggleTreeBranchFold = onNode((node, { folded }) => {
  const ids = treeNodes(node).flatMap(({ id, children }) => (children.length ? id : []))
  return { folded: toggled(folded, ids, !ids.some(id => folded.has(id))) }
})

/** Moves through the whole tree in reading order, and unfolds nodes on the way. */
export const stepTreePage = (shown: ShownTree, selected: string, direction: 1 | -1): TreeStep => {
  const node = treePathTo(shown.root, selected).at(-1) ?? shown.root
  if (direction > 0 && isClosed(node, shown.folded)) {
    return {
      selected: node.children[0]!.id,
      folded: toggled(shown.folded, [node.id], false),
    }
  }
  return moveTreeSelection(shown, node.id, direction, "outline")
}

export const treeEdgeNode = ({ root, folded }: ShownTree, edge: "first" | "last"): string =>
  edge === "first" ? root.id : visibleTreeRows(root, folded).at(-1)!.node.id
