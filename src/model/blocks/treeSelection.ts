import type { BlockRange, TreeView } from "./block.ts"
import {
  ancestorsOf,
  comesBefore,
  indexInParent,
  isAncestor,
  isCollapsed,
  isInScope,
  isVisible,
  lastVisibleDescendant,
  siblingsOf,
  topLevelBlocks,
  visibleBlockIds,
  walkBlocks,
} from "./treeReading.ts"

/** The visible blocks between both ends, from top to bottom; none when an end isn't visible. */
export const selectionRange = (
  tree: TreeView,
  { anchor, head }: BlockRange,
  scope: string | null,
): string[] => {
  if (!isVisible(tree, scope, anchor) || !isVisible(tree, scope, head)) return []
  const [first, last] = comesBefore(tree, head, anchor) ? [head, anchor] : [anchor, head]
  const range: string[] = []
  const collect = (start: readonly string[]) =>
    walkBlocks(tree, start, id => {
      range.push(id)
      if (id === last) return "end"
      return id !== scope && isCollapsed(tree.blocks.get(id)!) ? "past" : "into"
    })
  collect([first])
  // After the first block come the siblings below it, then those below its parent, and so on.
  for (const id of [first, ...ancestorsOf(tree, first)]) {
    if (range.at(-1) === last) break
    collect(siblingsOf(tree, id).slice(indexInParent(tree, id) + 1))
  }
  return range
}

/** The selection from its anchor, or from the block with the caret, to the given block. */
export const extendSelection = (
  state: {
    readonly selection: (BlockRange & { readonly pane: string }) | null
    readonly editing: { readonly pane: string; readonly id: string } | null
  },
  pane: string,
  id: string,
): BlockRange | null => {
  const { selection, editing } = state
  if (selection?.pane === pane) return { anchor: selection.anchor, head: id }
  return editing?.pane === pane && editing.id !== id ? { anchor: editing.id, head: id } : null
}

export const subtreeSelection = (tree: TreeView, id: string, scope: string | null): BlockRange => ({
  anchor: id,
  head: lastVisibleDescendant(tree, id, scope),
})

/** The next step of a repeated "select all"; null when everything is selected. */
export const widenSelectAll = (
  tree: TreeView,
  ids: readonly string[],
  scope: string | null,
): BlockRange | null => {
  const widens = (range: BlockRange): boolean => {
    const wider = selectionRange(tree, range, scope)
    return wider.length !== ids.length || wider.some((id, index) => id !== ids[index])
  }
  const [first, ...others] = topLevelBlocks(tree, ids)
  if (!first) return null
  const subtree = subtreeSelection(tree, first, scope)
  if (!others.length && widens(subtree)) return subtree
  const shared = ancestorsOf(tree, first).find(id =>
    others.every(other => isAncestor(tree, id, other)),
  )
  if (shared && isInScope(tree, scope, shared)) return subtreeSelection(tree, shared, scope)
  const visible = visibleBlockIds(tree, scope)
  const all = visible.length ? { anchor: visible[0]!, head: visible.at(-1)! } : null
  return all && widens(all) ? all : null
}
