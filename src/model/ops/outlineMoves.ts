import { groupBy } from "#shared/lib/groupBy.ts"
import type { BlockTree, CaretFocus, TreeView } from "../blocks/block.ts"
import { kindHolds } from "../blocks/blockKinds.ts"
import { type TreeChange, TreeDraft } from "../blocks/treeDraft.ts"
import {
  addBlock,
  deleteSubtrees,
  detachBlock,
  detachBlocks,
  expand,
  moveUnder,
  placeBlock,
  placeBlocks,
  spotAfter,
} from "../blocks/treeEditing.ts"
import {
  childrenOf,
  hasChildren,
  indexInParent,
  isAncestor,
  isInScope,
  nextAfterSubtree,
  nextSibling,
  previousSibling,
  previousVisibleBlock,
  siblingsOf,
  subtreeIds,
  topLevelBlocks,
} from "../blocks/treeReading.ts"
import type { OpContext, OpHandlers } from "./treeOp.ts"

const isContainer = (tree: TreeView, id: string): boolean =>
  kindHolds(tree.blocks.get(id)?.kind, "blocks")

const isTab = (tree: TreeView, id: string): boolean => tree.blocks.get(id)?.kind === "tab"

/** Whether the block is the one that the pane is zoomed into, or holds it. */
const holdsScope = (tree: TreeView, id: string, scope: string | null): boolean =>
  scope !== null && (id === scope || isAncestor(tree, id, scope))

/** Blocks in document order, split wherever one is not the next sibling of the one before. */
const siblingRuns = (tree: TreeView, ids: readonly string[]): string[][] => {
  const runs: string[][] = []
  for (const id of ids) {
    const run = runs.at(-1)
    if (run && nextSibling(tree, run.at(-1)!) === id) run.push(id)
    else runs.push([id])
  }
  return runs
}

/** The selected blocks when they stand next to each other under one parent. */
const siblingRun = (tree: TreeView, ids: readonly string[]): string[] | null => {
  const runs = siblingRuns(tree, topLevelBlocks(tree, ids))
  return runs.length === 1 ? runs[0]! : null
}

export const isSiblingRun = (tree: TreeView, ids: readonly string[]): boolean =>
  siblingRun(tree, ids) !== null

/**
 * Moves children of one parent out, to right after it. The siblings below each of them become its
 * children, so that the outline reads on in the same order.
 */
const outdentSiblings = (tree: TreeDraft, now: number, ids: readonly string[]): void => {
  const parentId = tree.blocks.get(ids[0]!)?.parentId
  if (!parentId) return
  const leaving = new Set(ids)
  const following = new Map<string, string[]>()
  let adopter: string | null = null
  for (const id of siblingsOf(tree, ids[0]!).slice(indexInParent(tree, ids[0]!))) {
    if (!leaving.has(id)) {
      if (adopter) following.get(adopter)!.push(id)
    } else if (!isContainer(tree, id)) {
      adopter = id
      following.set(id, [])
    }
  }
  for (const [id, siblings] of following) {
    if (!siblings.length) continue
    moveUnder(tree, now, siblings, id, "end")
    expand(tree, id)
  }
  detachBlocks(tree, ids)
  const { parentId: outer, index } = spotAfter(tree, parentId)
  placeBlocks(tree, now, ids, outer, index)
}

export const outdentOne = (tree: TreeDraft, now: number, id: string): void =>
  outdentSiblings(tree, now, [id])

/**
 * Moves blocks that are already at the end of their list into the nearest sibling of
 * their parent that takes them.
 */
const moveAcrossEdge = (
  tree: TreeDraft,
  now: number,
  run: readonly string[],
  up: boolean,
  scope: string | null,
): boolean => {
  const parentId = tree.blocks.get(run[0]!)!.parentId
  if (parentId === null || parentId === scope) return false
  const uncles = siblingsOf(tree, parentId)
  const index = indexInParent(tree, parentId)
  const nearestFirst = up ? uncles.slice(0, index).reverse() : uncles.slice(index + 1)
  const host = nearestFirst.find(id => kindHolds(tree.blocks.get(id)!.kind, "text"))
  if (!host) return false
  moveUnder(tree, now, run, host, up ? "end" : "start")
  expand(tree, host)
  return true
}

const moveStep = (
  tree: TreeDraft,
  ids: readonly string[],
  up: boolean,
  { now, scope }: OpContext,
): boolean => {
  const run = siblingRun(tree, ids)
  if (!run || run.some(id => id === scope)) return false
  const neighbour = up ? previousSibling(tree, run[0]!) : nextSibling(tree, run.at(-1)!)
  if (!neighbour) return moveAcrossEdge(tree, now, run, up, scope)
  // Only the neighbour moves, so that one block gets a new order key instead of the whole run.
  detachBlock(tree, neighbour)
  const { parentId, index } = spotAfter(tree, run.at(-1)!)
  placeBlock(tree, now, neighbour, parentId, up ? index : index - run.length)
  return true
}

const deleteBlocks = (
  tree: TreeDraft,
  ids: readonly string[],
  { now, scope }: OpContext,
): CaretFocus | null => {
  const blocks = topLevelBlocks(tree, ids).filter(id => !isTab(tree, id))
  const [first, last] = [blocks[0], blocks.at(-1)]
  if (!first || !last) return null
  const previous = previousVisibleBlock(tree, first)
  const next = nextAfterSubtree(tree, last)
  const scopeDeleted = blocks.some(id => holdsScope(tree, id, scope))
  const fromStart = indexInParent(tree, first) === 0 && tree.blocks.get(first)!.parentId === scope
  deleteSubtrees(tree, blocks)

  if (scope !== null && !scopeDeleted && isTab(tree, scope)) {
    if (!hasChildren(tree, scope)) return addBlock(tree, now, { parentId: scope, index: 0 })
    if (fromStart) {
      const below = isInScope(tree, scope, next) ? next! : childrenOf(tree, scope)[0]!
      return { id: below, at: "start" }
    }
  }
  const canFocus = (id: string | null): id is string =>
    id !== null && tree.blocks.has(id) && (scopeDeleted || isInScope(tree, scope, id))
  if (canFocus(previous)) return { id: previous, at: "end" }
  if (canFocus(next)) return { id: next, at: "start" }
  if (scope !== null && tree.blocks.has(scope)) return { id: scope, at: "end" }
  // A part always keeps at least one block to write in.
  return childrenOf(tree, null).length ? null : addBlock(tree, now, { parentId: null, index: 0 })
}

/** Whether the blocks are already at the place where they were dropped. */
const standThere = (
  tree: TreeDraft,
  blocks: readonly string[],
  targetId: string,
  place: "before" | "after" | "child",
): boolean => {
  const { parentId, index } =
    place === "child" ? { parentId: targetId, index: 0 } : spotAfter(tree, targetId)
  const first = place === "before" ? index - 1 - blocks.length : index
  const siblings = childrenOf(tree, parentId)
  return blocks.every((id, at) => siblings[first + at] === id)
}

export const outlineMoveOps: OpHandlers<
  "indent" | "outdent" | "moveUp" | "moveDown" | "moveBlocks" | "delete"
> = {
  indent: (tree, { ids }, { now, scope }) => {
    const blocks = topLevelBlocks(tree, ids)
    const takerOf = (id: string) => {
      const sibling = previousSibling(tree, id)
      return sibling && !isContainer(tree, sibling) ? sibling : null
    }
    if (!blocks.length || !takerOf(blocks[0]!) || blocks.some(id => id === scope)) return false
    for (const run of siblingRuns(tree, blocks)) {
      // The run goes under the block before it. If no block takes in the first ones, they
      // stay and take in the others.
      const from = run.findIndex(takerOf)
      if (from < 0) continue
      const taker = takerOf(run[from]!)!
      moveUnder(tree, now, run.slice(from), taker, "end")
      expand(tree, taker)
    }
    return true
  },

  outdent: (tree, { ids }, { now, scope }) => {
    const blocks = topLevelBlocks(tree, ids)
    const parentOf = (id: string) => tree.blocks.get(id)!.parentId
    if (!blocks.length || parentOf(blocks[0]!) === null) return false
    if (scope !== null && blocks.some(id => id === scope || parentOf(id) === scope)) return false
    for (const siblings of groupBy(blocks, parentOf).values()) outdentSiblings(tree, now, siblings)
    return true
  },

  moveUp: (tree, { ids }, context) => moveStep(tree, ids, true, context),

  moveDown: (tree, { ids }, context) => moveStep(tree, ids, false, context),

  moveBlocks: (tree, { ids, targetId, place }, { now, scope }) => {
    const blocks = topLevelBlocks(tree, ids)
    const intoTarget = place === "child"
    const isRefused =
      !blocks.length ||
      !isInScope(tree, scope, targetId) ||
      isTab(tree, targetId) ||
      (intoTarget ? isContainer(tree, targetId) : targetId === scope) ||
      blocks.some(
        id =>
          id === targetId ||
          isAncestor(tree, id, targetId) ||
          isTab(tree, id) ||
          id === scope ||
          !isInScope(tree, scope, id),
      )
    if (isRefused) return null
    if (intoTarget) expand(tree, targetId)
    const select = { select: { anchor: blocks[0]!, head: blocks.at(-1)! } }
    if (standThere(tree, blocks, targetId, place)) return select
    if (intoTarget) moveUnder(tree, now, blocks, targetId, "start")
    else {
      detachBlocks(tree, blocks)
      const { parentId, index } = spotAfter(tree, targetId)
      placeBlocks(tree, now, blocks, parentId, place === "after" ? index : index - 1)
    }
    return select
  },

  delete: (tree, { ids }, context) => deleteBlocks(tree, ids, context),
}

/**
 * Moves blocks with all that is under them to the end of another part of the same object. Null when
 * nothing can move.
 */
export const moveToOtherTree = (
  source: BlockTree,
  target: BlockTree,
  ids: readonly string[],
  now: number,
  scope: string | null,
): { source: TreeChange; focus: CaretFocus | null; target: TreeChange } | null => {
  const blocks = topLevelBlocks(source, ids).filter(
    id => !holdsScope(source, id, scope) && !isTab(source, id),
  )
  const moving = blocks.flatMap(id => subtreeIds(source, id))
  if (!moving.length || moving.some(id => target.blocks.has(id))) return null

  const targetDraft = new TreeDraft(target)
  for (const id of moving) {
    targetDraft.blocks.set(id, source.blocks.get(id)!)
    targetDraft.setChildren(id, childrenOf(source, id))
  }
  placeBlocks(targetDraft, now, blocks, null, childrenOf(target, null).length)
  // A block may keep its old order key and so look unchanged, but it has moved.
  for (const id of blocks) targetDraft.update(id, { lastUpdated: now })

  const sourceDraft = new TreeDraft(source)
  const focus = deleteBlocks(sourceDraft, blocks, { now, scope, titleOf: () => undefined })
  return { source: sourceDraft.finish()!, focus, target: targetDraft.finish()! }
}
