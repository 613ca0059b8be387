/*
 * Folds and unfolds blocks, gives headings the kind that fits their depth, and rebuilds parent
 * links from a flat list. The single-block toggle goes through the same code as the other folds,
 * as a list with one target. The heading changes are worked out apart from being applied, so other
 * code can read the list without touching the tree. A repair checks all its entries before the
 * first move, so a rejected one throws while the tree is still as it was.
 */
import type { TreeView } from "../blocks/block.ts"
import { type BlockKind, kindCaps, kindHolds } from "../blocks/blockKinds.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import { detachBlocks, placeBlock, spotAfter } from "../blocks/treeEditing.ts"
import {
  childrenOf,
  documentOrder,
  hasChildren,
  isCollapsed,
  isInScope,
} from "../blocks/treeReading.ts"
import { AppError } from "../errors/appError.ts"
import type { OpHandlers, TreeOpArguments } from "./treeOp.ts"

interface Foldable {
  readonly id: string
  readonly depth: number
}

/**
 * A parent whose kind holds "blocks" doesn't fold, even though it has children. The id must exist
 * in the tree.
 */
const canFold = (tree: TreeView, id: string): boolean =>
  hasChildren(tree, id) && !kindHolds(tree.blocks.get(id)!.kind, "blocks")

/** The blocks that can be folded, from the given ones down. With `all`, also those inside folded blocks. */
const foldableBlocks = (tree: TreeView, start: readonly string[], all: boolean): Foldable[] => {
  // Goes down level by level, so the result is sorted by depth. The "level" mode relies on that
  // when it takes the first or last entry.
  const found: Foldable[] = []
  let level = start
  for (let depth = 0; level.length; depth++) {
    for (const id of level) if (canFold(tree, id)) found.push({ id, depth })
    // A folded block is itself listed above, but without `all` its children are not reached.
    const open = all ? level : level.filter(id => !isCollapsed(tree.blocks.get(id)!))
    level = open.flatMap(id => childrenOf(tree, id))
  }
  return found
}

const fold = (
  tree: TreeDraft,
  { ids = [], mode, collapsed }: TreeOpArguments["fold"],
  scope: string | null,
): boolean => {
  const isFolded = (id: string) => tree.blocks.get(id)!.collapsed
  let targets: string[]
  if (mode === "targets") {
    // Duplicates go, but the order of the ids stays, because the first target decides which way a
    // toggle goes.
    targets = [...new Set(ids)].filter(
      id => id !== scope && isInScope(tree, scope, id) && canFold(tree, id),
    )
  } else {
    // The zoomed block always shows its children, so only blocks below it fold.
    let blocks = foldableBlocks(tree, childrenOf(tree, scope), mode === "all")
    if (mode === "level" && collapsed !== "toggle") {
      // Folding closes the deepest open level, and unfolding opens the highest closed one.
      blocks = blocks.filter(({ id }) => isFolded(id) !== collapsed)
      // With open blocks at depths 0, 0 and 1, folding picks depth 1. With closed ones at 0 and 1,
      // unfolding picks 0. An empty list gives no level and leaves no targets.
      const level = blocks.at(collapsed ? -1 : 0)?.depth
      blocks = blocks.filter(({ depth }) => depth === level)
    }
    targets = blocks.map(({ id }) => id)
  }
  if (!targets.length) return false
  // In "all" mode a single folded block is enough to unfold everything. Otherwise the first
  // target's state is inverted and given to all: a folded first and an open second both end up
  // open.
  const toggled = mode === "all" ? !targets.some(isFolded) : !isFolded(targets[0]!)
  const value = collapsed === "toggle" ? toggled : collapsed
  for (const id of targets) tree.update(id, { collapsed: value })
  return true
}

/**
 * The headings that tidying would change. At the top they get the second level, and
 * right below that the third.
 */
export const headingChanges = (tree: TreeView): { id: string; kind: BlockKind }[] => {
  // Returns a list of one or none, so that flatMap drops the blocks that need no change. Kinds
  // marked "ifParent" count as headings only while they have children.
  const changeOf = (id: string, wanted: BlockKind) => {
    const { kind } = tree.blocks.get(id)!
    const { normalizeHeading } = kindCaps(kind)
    const isHeading =
      normalizeHeading === "heading" || (normalizeHeading === "ifParent" && hasChildren(tree, id))
    return isHeading && kind !== wanted ? [{ id, kind: wanted }] : []
  }
  return childrenOf(tree, null).flatMap(id => [
    ...changeOf(id, "h2"),
    ...childrenOf(tree, id).flatMap(child => changeOf(child, "h3")),
  ])
}

/** Gives blocks new parents without changing the order in which the document reads. */
const repairHierarchy = (
  tree: TreeDraft,
  entries: TreeOpArguments["repairHierarchy"]["entries"],
  now: number,
): boolean => {
  // The entries must name the same blocks in the same order: for a, b, c the list a, c, b is
  // refused.
  const order = documentOrder(tree)
  const isSameOutline =
    order.length === tree.blocks.size &&
    order.length === entries.length &&
    entries.every(({ id }, index) => id === order[index])
  if (!isSameOutline) throw new AppError("errors.repairChangesContent")

  // Holds the previous entry below its chain of parents. After a and its child b, an entry with
  // parent a pops b and finds a. A parent outside this chain would change the reading order, so it
  // empties the stack and throws.
  const open: string[] = []
  for (const { id, parentId } of entries) {
    while (open.length && open.at(-1) !== parentId) open.pop()
    if (parentId !== null && !open.length) throw new AppError("errors.repairInvalidParent")
    open.push(id)
  }
  const moving = new Set<string>()
  for (const { id, parentId } of entries) {
    if (tree.blocks.get(id)!.parentId !== parentId) moving.add(id)
  }
  // All moved blocks leave their old places first, so the positions below count only blocks that
  // stay or are already placed.
  detachBlocks(tree, [...moving])
  const lastChild = new Map<string | null, string>()
  for (const { id, parentId } of entries) {
    if (moving.has(id)) {
      const before = lastChild.get(parentId)
      const index = before === undefined ? 0 : spotAfter(tree, before).index
      placeBlock(tree, now, id, parentId, index)
    }
    // Blocks that stay are noted too, since a moved sibling that follows must land behind them.
    lastChild.set(parentId, id)
  }
  return moving.size > 0
}

export const foldAndRepairOps: OpHandlers<
  "fold" | "toggleCollapse" | "normalizeHeadings" | "repairHierarchy"
> = {
  fold: (tree, op, { scope }) => fold(tree, op, scope),

  // With null as scope, the test that spares the zoomed block never applies, so that block can be
  // toggled too.
  toggleCollapse: (tree, { id }) =>
    fold(tree, { ids: [id], mode: "targets", collapsed: "toggle" }, null),

  normalizeHeadings: (tree, _op, { now }) => {
    const changes = headingChanges(tree)
    for (const { id, kind } of changes) tree.edit(id, { kind }, now)
    return changes.length > 0
  },

  repairHierarchy: (tree, { entries }, { now }) => repairHierarchy(tree, entries, now),
}
