import { diffMaps, type MapEditor } from "#shared/lib/persistentMap.ts"
import { type Block, type BlockTree, rootKey, type TreeView } from "./block.ts"

/**
 * One change of a tree, as data. Members that a patch does not name stay as they are, so that a
 * patch still fits after an unrelated change, such as a fold, has touched the same block.
 */
export type TreePatch =
  /** A block that appeared (or, with null, went). */
  | { readonly type: "block"; readonly id: string; readonly block: Block | null }
  /** New values of single members; undefined removes the member. */
  | { readonly type: "members"; readonly id: string; readonly members: Partial<Block> }
  /** A child list is one value and is replaced whole. */
  | {
      readonly type: "children"
      readonly parent: string
      readonly ids: readonly string[] | null
    }

export interface TreeChange {
  readonly tree: BlockTree
  readonly patches: readonly TreePatch[]
  readonly inversePatches: readonly TreePatch[]
}

/** A tree while an operation changes it. Blocks and lists are values: replaced, never mutated. */
export class TreeDraft implements TreeView {
  readonly blocks: MapEditor<Block>
  readonly children: MapEditor<readonly string[]>
  private readonly base: BlockTree

  constructor(base: BlockTree) {
    this.base = base
    this.blocks = base.blocks.edit()
    this.children = base.children.edit()
  }

  /** Changes members of a block; undefined removes a member. Equal values leave it untouched. */
  update(id: string, members: Partial<Block>): void {
    const block = this.blocks.get(id)
    if (block) this.blocks.set(id, withMembers(block, members))
  }

  setChildren(parentId: string | null, ids: readonly string[]): void {
    this.children.set(parentId ?? rootKey, ids)
  }

  /** The new tree with what changed, or null when the draft equals the tree it began with. */
  finish(): TreeChange | null {
    const tree: BlockTree = { blocks: this.blocks.finish(), children: this.children.finish() }
    const patches: TreePatch[] = []
    const inversePatches: TreePatch[] = []
    diffMaps(this.base.blocks, tree.blocks, (id, before, after) => {
      if (before && after) {
        const change = changedMembers(before, after)
        if (!change) return
        patches.push({ type: "members", id, members: change.after })
        inversePatches.push({ type: "members", id, members: change.before })
      } else {
        patches.push({ type: "block", id, block: after ?? null })
        inversePatches.push({ type: "block", id, block: before ?? null })
      }
    })
    diffMaps(this.base.children, tree.children, (parent, before, after) => {
      if (sameIds(before, after)) return
      patches.push({ type: "children", parent, ids: after ?? null })
      inversePatches.push({ type: "children", parent, ids: before ?? null })
    })
    return patches.length ? { tree, patches, inversePatches } : null
  }
}

const withMembers = (block: Block, members: Partial<Block>): Block => {
  const names = Object.keys(members) as (keyof Block)[]
  if (names.every(name => Object.is(block[name], members[name]))) return block
  const next: Record<string, unknown> = { ...block, ...members }
  for (const name of names) if (members[name] === undefined) delete next[name]
  return next as unknown as Block
}

const changedMembers = (before: Block, after: Block) => {
  const change: { before: Record<string, unknown>; after: Record<string, unknown> } = {
    before: {},
    after: {},
  }
  for (const name of new Set([...Object.keys(before), ...Object.keys(after)]) as Set<keyof Block>) {
    if (Object.is(before[name], after[name])) continue
    change.before[name] = before[name]
    change.after[name] = after[name]
  }
  return Object.keys(change.after).length ? change : null
}

const sameIds = (a: readonly string[] = [], b: readonly string[] = []): boolean =>
  a === b || (a.length === b.length && a.every((id, index) => id === b[index]))

/** Throws when the patches do not fit the tree; the tree itself is never changed. */
export const applyTreePatches = (tree: BlockTree, patches: readonly TreePatch[]): BlockTree => {
  const blocks = tree.blocks.edit()
  const children = tree.children.edit()
  const refuse = (reason: string): never => {
    throw new Error(`patches do not fit the tree: ${reason}`)
  }
  for (const patch of patches) {
    if (patch.type === "children") {
      if (patch.ids) children.set(patch.parent, patch.ids)
      else children.delete(patch.parent)
    } else if (patch.type === "members") {
      const block = blocks.get(patch.id) ?? refuse(`block ${patch.id} is gone`)
      blocks.set(patch.id, withMembers(block, patch.members))
    } else if (patch.block) {
      if (blocks.has(patch.id)) refuse(`block ${patch.id} exists already`)
      blocks.set(patch.id, patch.block)
    } else if (!blocks.delete(patch.id)) refuse(`block ${patch.id} is gone`)
  }
  const next: BlockTree = { blocks: blocks.finish(), children: children.finish() }
  checkTouched(next, patches, refuse)
  return next
}

/**
 * Whatever happened between the edit and its undo, a block must stand in exactly the child list of
 * its parent. Only what the patches touched can have broken that.
 */
const checkTouched = (
  tree: BlockTree,
  patches: readonly TreePatch[],
  refuse: (reason: string) => never,
): void => {
  const parents = new Set<string>()
  for (const patch of patches) {
    if (patch.type === "children") parents.add(patch.parent)
    else {
      const block = tree.blocks.get(patch.id)
      const moved = patch.type === "block" || "parentId" in patch.members
      if (block && moved) parents.add(block.parentId ?? rootKey)
      if (!block && tree.children.get(patch.id)?.length) refuse(`children of ${patch.id} are left`)
    }
  }
  const listed = new Set<string>()
  for (const parent of parents) {
    if (parent !== rootKey && !tree.blocks.has(parent)) {
      if (tree.children.get(parent)?.length) refuse(`parent ${parent} is gone`)
      continue
    }
    for (const id of tree.children.get(parent) ?? []) {
      const block = tree.blocks.get(id) ?? refuse(`listed block ${id} is gone`)
      if ((block.parentId ?? rootKey) !== parent) refuse(`block ${id} has another parent`)
      if (listed.has(id)) refuse(`block ${id} is listed twice`)
      listed.add(id)
    }
  }
  for (const patch of patches) {
    if (patch.type === "children" || !tree.blocks.has(patch.id)) continue
    const moved = patch.type === "block" || "parentId" in patch.members
    if (moved && !listed.has(patch.id)) refuse(`block ${patch.id} is in no list`)
  }
}
