import { findPartOrder, normalizePart, type TreeView } from "../blocks/block.ts"
import { kindCaps } from "../blocks/blockKinds.ts"
import {
  childrenOf,
  lastVisibleDescendant,
  nextVisibleBlock,
  previousVisibleBlock,
} from "../blocks/treeReading.ts"
import { basePaneKey, type OutlineState, partPaneKey, resolvePane } from "./outlineState.ts"

/** The nearest block from here on that can hold a caret, which dividers cannot. */
export const skipDividers = (tree: TreeView, id: string | null, up: boolean): string | null => {
  let at = id
  while (at && kindCaps(tree.blocks.get(at)?.kind).holds === "nothing") {
    at = up ? previousVisibleBlock(tree, at) : nextVisibleBlock(tree, at)
  }
  return at
}

/** Where the caret goes when it leaves the first or last line of a part: the next part's edge. */
export const crossPartNeighbour = (
  state: Pick<OutlineState, "panes" | "trees">,
  paneKey: string,
  up: boolean,
): { readonly pane: string; readonly id: string } | null => {
  const from = resolvePane(state, paneKey)
  const base = basePaneKey(paneKey)
  if (!from || from.scope !== null || partPaneKey(base, from.part) !== paneKey) return null
  const at = findPartOrder.indexOf(from.part)
  const parts = up ? findPartOrder.slice(0, at).reverse() : findPartOrder.slice(at + 1)
  for (const part of parts) {
    const pane = partPaneKey(base, part)
    const shown = state.panes.get(pane)
    const isNeighbour = shown?.objectId === from.objectId && normalizePart(shown.part) === part
    const tree = isNeighbour && shown.scope === null ? resolvePane(state, pane)?.tree : null
    const edge = tree && childrenOf(tree, null).at(up ? -1 : 0)
    if (!edge) continue
    const id = skipDividers(tree, up ? lastVisibleDescendant(tree, edge) : edge, up)
    if (id) return { pane, id }
  }
  return null
}
