import { changedStretch } from "#shared/lib/changedStretch.ts"
import { diffMaps, type MapEditor } from "#shared/lib/persistentMap.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { type Block, type BlockTree, rootKey, type TreeView } from "./block.ts"

/**
 * One change of a tree, as data. Members that a patch does not name stay as they are, so that a
 * patch still fits after an unrelated change, such as a fold, has touched the same block.
 */
export type TreePatch =
  /** A block was added, or removed if `block` is null. */
  | { readonly type: "block"; readonly id: string; readonly block: Block | null }
  /** New values of single members; undefined removes the member. */
  | { readonly type: "members"; readonly id: string; readonly members: Partial<Block> }
  /** A stretch of a child list was replaced. */
  | {
      readonly type: "children"
      readonly parent: string
      readonly at: number
      readonly removed: readonly string[]
      readonly inserted: readonly string[]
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

  /** Like `update`, and sets the time of the block's last change, unless all values stay the same. */
  edit(id: string, members: Partial<Block>, now: number): boolean {
    const block = this.blocks.get(id)
    const names = Object.keys(members) as (keyof Block)[]
    if (!block || names.every(name => sameValue(block[name], members[name]))) return false
    this.update(id, { ...members, lastUpdated: now })
    return true
  }

  setChildren(parentId: string | null, ids: readonly string[]): void {
    setList(this.children, parentId ?? rootKey, ids)
  }

  /** The new tree with its patches, or null if nothing has changed. */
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
    diffMaps(this.base.children, tree.children, (parent, before = noIds, after = noIds) => {
      const change = changedStretch(before, after)
      if (!change) return
      const { at, removed, inserted } = change
      patches.push({ type: "children", parent, at, removed, inserted })
      inversePatches.push({ type: "children", parent, at, removed: inserted, inserted: removed })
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

const noIds: readonly string[] = []

/** Blocks without children have no list; only the top level keeps an empty one. */
const setList = (
  children: MapEditor<readonly string[]>,
  parent: string,
  ids: readonly string[],
): void => {
  if (ids.length || parent === rootKey) children.set(parent, ids)
  else children.delete(parent)
}

/**
 * The tree with the patches applied. Throws when they don't fit: when a removed stretch of children
 * isn't found, a parent is missing, or a deleted block still has children.
 */
export const applyTreePatches = (tree: BlockTree, patches: readonly TreePatch[]): BlockTree => {
  const blocks = tree.blocks.edit()
  const children = tree.children.edit()
  for (const patch of patches) {
    if (patch.type === "children") {
      const list = children.get(patch.parent) ?? noIds
      const { at, removed, inserted } = patch
      if (removed.some((id, index) => id !== list[at + index]) || at > list.length) {
        refuse(`the children of ${patch.parent} have changed`)
      }
      const kept = list.slice(at + removed.length)
      setList(children, patch.parent, list.slice(0, at).concat(inserted, kept))
    } else if (patch.type === "members") {
      const block = blocks.get(patch.id) ?? refuse(`block ${patch.id} is gone`)
      blocks.set(patch.id, withMembers(block, patch.members))
    } else if (patch.block) {
      if (blocks.has(patch.id)) refuse(`block ${patch.id} exists already`)
      blocks.set(patch.id, patch.block)
    } else {
      if (!blocks.delete(patch.id)) refuse(`block ${patch.id} is gone`)
      if (!children.get(patch.id)?.length) children.delete(patch.id)
    }
  }
  for (const patch of patches) {
    const isList = patch.type === "children"
    const parent = isList ? patch.parent : patch.id
    if (parent !== rootKey && !blocks.has(parent) && children.has(parent)) {
      refuse(`children of ${parent} are left`)
    }
    for (const id of isList ? patch.inserted : noIds) {
      const block = blocks.get(id) ?? refuse(`block ${id} is gone`)
      if ((block.parentId ?? rootKey) !== parent) refuse(`block ${id} has another parent`)
    }
  }
  return { blocks: blocks.finish(), children: children.finish() }
}

const refuse = (reason: string): never => {
  throw new Error(`patches do not fit the tree: ${reason}`)
}
