import { groupBy } from "#shared/lib/groupBy.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import type { Block, BlockSpec, CaretFocus } from "./block.ts"
import { type BlockKind, kindHolds } from "./blockKinds.ts"
import {
  isValidSortKey,
  jitterKey,
  keyBetween,
  keyRightAfter,
  keyRightBefore,
  keysBetween,
} from "./orderKeys.ts"
import type { TreeDraft } from "./treeDraft.ts"
import { childrenOf, descendantIds, hasChildren, indexInParent, isAncestor } from "./treeReading.ts"

let lastHeard: () => number | null = () => null

/** Takes the function that says when this device last heard from the others: null while connected. */
export const setLastHeard = (answer: () => number | null): void => {
  lastHeard = answer
}

/** Whether the block was written offline, so that no other device knows it yet. */
const isWrittenAlone = (block: Block | undefined): boolean => {
  const since = lastHeard()
  return block !== undefined && since !== null && block.createdAt > since
}

/** The block stands in no child list until it is placed. */
export const createBlock = (
  tree: TreeDraft,
  now: number,
  content: InlineContent,
  id?: string,
): Block => {
  const block: Block = {
    id: id && !tree.blocks.has(id) ? id : crypto.randomUUID(),
    parentId: null,
    sortKey: "",
    content,
    collapsed: false,
    createdAt: now,
    lastUpdated: now,
  }
  tree.blocks.set(block.id, block)
  return block
}

/** Takes blocks out of their child lists, each list being rewritten once. */
export const detachBlocks = (tree: TreeDraft, ids: readonly string[]): void => {
  const listed = ids.filter(id => tree.blocks.has(id))
  for (const [parentId, leaving] of groupBy(listed, id => tree.blocks.get(id)!.parentId)) {
    const siblings = childrenOf(tree, parentId)
    if (leaving.length > 1) {
      const gone = new Set(leaving)
      tree.setChildren(
        parentId,
        siblings.filter(id => !gone.has(id)),
      )
    } else {
      const index = indexInParent(tree, leaving[0]!)
      if (index >= 0) tree.setChildren(parentId, siblings.toSpliced(index, 1))
    }
  }
}

export const detachBlock = (tree: TreeDraft, id: string): void => detachBlocks(tree, [id])

/** From this many new blocks on, their keys are spread evenly between the two old ones, to stay short. */
const longRun = 32

/**
 * Puts blocks into a child list from `index` on and gives them order keys. New blocks get random
 * digits, unless `noJitter` asks for the same keys on every device; lines written offline get keys
 * right beside their neighbours', so that they don't mix with lines of other devices.
 */
export const placeBlocks = (
  tree: TreeDraft,
  now: number,
  ids: readonly string[],
  parentId: string | null,
  index: number,
  noJitter = false,
): void => {
  if (!ids.length) return
  const siblings = childrenOf(tree, parentId)
  const keyAt = (at: number) => tree.blocks.get(siblings[at] ?? "")?.sortKey ?? null
  let lower = keyAt(index - 1)
  const upper = keyAt(index)
  const hasRoom = keyBetween(lower, upper) !== null
  const isLong = ids.length >= longRun && lower !== null && upper !== null
  const spread = hasRoom && isLong ? keysBetween(lower, upper, ids.length) : []

  tree.setChildren(parentId, siblings.slice(0, index).concat(ids, siblings.slice(index)))
  for (const [position, id] of ids.entries()) {
    // Without a key the block counts as broken, and the repair below makes one.
    let sortKey = hasRoom ? (spread[position] ?? keyBetween(lower, upper) ?? "") : ""
    const isAlone = isWrittenAlone(tree.blocks.get(id))
    if (hasRoom && !noJitter && (isAlone || !tree.blocks.get(id)!.sortKey)) {
      const next = spread[position + 1] ?? upper
      const isOwn = (at: string | undefined) => isWrittenAlone(tree.blocks.get(at ?? ""))
      sortKey =
        (isOwn(ids[position - 1] ?? siblings[index - 1]) && keyRightAfter(lower!, next)) ||
        (isOwn(siblings[index]) && keyRightBefore(next!, lower)) ||
        jitterKey((isAlone && keyBetween(lower, sortKey)) || sortKey, next)
    }
    tree.edit(id, { parentId, sortKey }, now)
    lower = sortKey
  }
  if (!hasRoom) repairSortKeys(tree, parentId, ids[0]!, now)
}

export const placeBlock = (
  tree: TreeDraft,
  now: number,
  id: string,
  parentId: string | null,
  index: number,
  noJitter = false,
): void => placeBlocks(tree, now, [id], parentId, index, noJitter)

/** Gives new keys only to the placed block and to siblings whose keys are invalid or out of order. */
const repairSortKeys = (
  tree: TreeDraft,
  parentId: string | null,
  placedId: string,
  now: number,
): void => {
  let lastGood: string | null = null
  let run: string[] = []
  const mendRun = (upper: string | null) => {
    for (const [position, sortKey] of keysBetween(lastGood, upper, run.length).entries()) {
      const id = run[position]!
      if (tree.blocks.get(id)!.sortKey !== sortKey) tree.update(id, { sortKey, lastUpdated: now })
    }
    run = []
  }
  for (const id of childrenOf(tree, parentId)) {
    const key = tree.blocks.get(id)!.sortKey
    if (id === placedId || !isValidSortKey(key) || (lastGood !== null && key <= lastGood)) {
      run.push(id)
    } else {
      if (run.length) mendRun(key)
      lastGood = key
    }
  }
  if (run.length) mendRun(null)
}

/** Moves blocks, in order, to the start or the end of a block's children. */
export const moveUnder = (
  tree: TreeDraft,
  now: number,
  ids: readonly string[],
  parentId: string | null,
  edge: "start" | "end",
): void => {
  detachBlocks(tree, ids)
  placeBlocks(tree, now, ids, parentId, edge === "start" ? 0 : childrenOf(tree, parentId).length)
}

export const deleteSubtrees = (tree: TreeDraft, ids: readonly string[]): void => {
  const gone = ids.flatMap(id => [id, ...descendantIds(tree, id)])
  detachBlocks(tree, ids)
  for (const id of gone) {
    tree.blocks.delete(id)
    tree.children.delete(id)
  }
}

export const deleteSubtree = (tree: TreeDraft, id: string): void => deleteSubtrees(tree, [id])

/**
 * Builds blocks from specs. The same specs get the same order keys on every device, except for blocks
 * that only this device can make, such as those pasted offline.
 */
export const insertSpecs = (
  tree: TreeDraft,
  now: number,
  specs: readonly BlockSpec[],
  parentId: string | null,
  index: number,
): string[] => {
  const ids = specs.map(spec => {
    const { id } = createBlock(tree, now, spec.content, spec.id)
    tree.update(id, {
      ...(spec.collapsed && spec.children?.length && { collapsed: true }),
      ...(spec.kind && { kind: spec.kind }),
      ...(spec.props && { props: { ...spec.props } }),
    })
    return id
  })
  const isOnlyHere = isWrittenAlone(tree.blocks.get(ids[0] ?? "")) && !specs.some(({ id }) => id)
  placeBlocks(tree, now, ids, parentId, index, !isOnlyHere)
  for (const [position, { children }] of specs.entries()) {
    if (children?.length) insertSpecs(tree, now, children, ids[position]!, 0)
  }
  return ids
}

/** A place in the outline: the position in a child list that a new block would take. */
export interface Spot {
  readonly parentId: string | null
  readonly index: number
}

export const spotAfter = (tree: TreeDraft, id: string): Spot => ({
  parentId: tree.blocks.get(id)?.parentId ?? null,
  index: indexInParent(tree, id) + 1,
})

/**
 * The place after a block. After the block that a pane is zoomed into, that is its first child, since
 * the pane shows nothing else.
 */
export const spotFollowing = (tree: TreeDraft, id: string, scope: string | null): Spot => {
  // The block lies around the zoomed one, as tabs around the open tab: the pane ends before it does.
  if (scope !== null && isAncestor(tree, id, scope)) {
    return { parentId: scope, index: childrenOf(tree, scope).length }
  }
  if (id !== scope) return spotAfter(tree, id)
  expand(tree, id)
  return { parentId: id, index: 0 }
}

/** The place of the line right below a block: its first child if it shows children, else after it. */
export const spotBelow = (tree: TreeDraft, id: string, scope: string | null): Spot => {
  const { collapsed, kind } = tree.blocks.get(id)!
  const showsChildren = !collapsed && hasChildren(tree, id) && !kindHolds(kind, "blocks")
  return showsChildren ? { parentId: id, index: 0 } : spotFollowing(tree, id, scope)
}

export const addBlock = (
  tree: TreeDraft,
  now: number,
  { parentId, index }: Spot,
  content: InlineContent = [],
  kind?: BlockKind,
): CaretFocus => {
  const { id } = createBlock(tree, now, content)
  if (kind) tree.update(id, { kind })
  placeBlock(tree, now, id, parentId, index)
  return { id, at: "start" }
}

/** Shows the children of a block. Folding doesn't count as a change, so the block keeps its time. */
export const expand = (tree: TreeDraft, id: string): void => tree.update(id, { collapsed: false })
