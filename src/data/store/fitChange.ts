/** Undoes or repeats a change of several notes after people have gone on working in them. */
import {
  type Block,
  type BlockTree,
  emptyTree,
  type ObjectPart,
  parseTreeKey,
  rootKey,
} from "#model/blocks/block.ts"
import { hasBodyContent, saysSomething } from "#model/blocks/treeReading.ts"
import type { ObjectRecord, StoreSnapshot } from "#model/objects/objectRecord.ts"
import { mergeValue } from "#shared/lib/sameValue.ts"
import { sameBlockRow } from "./blockVersions.ts"
import { sameObject, snapshotBlockRows } from "./snapshots.ts"

/**
 * Two states of some objects. Only their difference is written; the rest tells where it belongs.
 */
export interface Snapshots {
  readonly before: StoreSnapshot
  readonly after: StoreSnapshot
}

type Trees = StoreSnapshot["trees"]

const treesOf = (trees: Trees, objectId: string): Trees =>
  new Map([...trees].filter(([key]) => parseTreeKey(key).objectId === objectId))

/**
 * Whether the block holds anything that somebody wrote: empty lines and the headings of parts don't
 * count.
 */
export const isWritten = (block: Block, part: ObjectPart): boolean =>
  part === "notes" ? saysSomething(block) : hasBodyContent(block)

const areLinesAsBefore = (before: Trees, stored: Trees): boolean => {
  const rows = snapshotBlockRows({ trees: before })
  const storedRows = snapshotBlockRows({ trees: stored })
  const isNothingNew = ([key, { blocks }]: readonly [string, BlockTree]) =>
    [...blocks.values()].every(
      block => rows.has(block.id) || !isWritten(block, parseTreeKey(key).part),
    )
  return (
    [...rows].every(([id, row]) => sameBlockRow(storedRows.get(id), row)) &&
    [...stored].every(isNothingNew)
  )
}

/** The outline with new ids for its blocks. Blocks for which `idOf` returns null are skipped. */
const withIds = (tree: BlockTree, idOf: (id: string) => string | null): BlockTree => {
  const blocks = emptyTree.blocks.edit()
  const children = emptyTree.children.edit()
  for (const block of tree.blocks.values()) {
    const id = idOf(block.id)
    if (id === null) continue
    blocks.set(id, { ...block, id, parentId: block.parentId && idOf(block.parentId) })
  }
  for (const [parent, ids] of tree.children) {
    const list = ids.flatMap(id => idOf(id) ?? [])
    const key = parent === rootKey ? rootKey : idOf(parent)
    if (key === rootKey || (key !== null && list.length)) children.set(key, list)
  }
  return { blocks: blocks.finish(), children: children.finish() }
}

/**
 * Fits the change to what is stored now. Properties that were changed since stay. An object that
 * the change would delete goes to the trash instead if anybody has worked on it; if they changed
 * its lines, the lines that the change moves out of it are copies. Everything else must be as it
 * was before.
 */
export const fitChange = (
  { before, after }: Snapshots,
  stored: StoreSnapshot,
  now: number,
  /** Objects that others refer to by now, and that therefore must not be deleted. */
  linked: ReadonlySet<string> = new Set(),
): Snapshots => {
  const [objectsBefore, objectsAfter] = [before.objects.edit(), after.objects.edit()]
  const [treesBefore, treesAfter] = [new Map(before.trees), new Map(after.trees)]

  const keepInTrash = (object: ObjectRecord, haveLinesStayed: boolean) => {
    const { id, deletedAt = now } = object
    objectsAfter.set(id, { ...object, deletedAt })
    const own = treesOf(before.trees, id)
    const ownIds = new Set([...own.values()].flatMap(({ blocks }) => [...blocks.keys()]))
    if (haveLinesStayed) {
      const isElsewhere = (blockId: string) =>
        [...after.trees.values()].some(({ blocks }) => blocks.has(blockId))
      for (const [key, tree] of own) {
        treesAfter.set(
          key,
          withIds(tree, blockId => (isElsewhere(blockId) ? null : blockId)),
        )
      }
      return
    }
    const copies = new Map([...ownIds].map(blockId => [blockId, crypto.randomUUID()]))
    for (const [key, tree] of treesAfter) {
      if (![...ownIds].some(blockId => tree.blocks.has(blockId))) continue
      treesAfter.set(
        key,
        withIds(tree, blockId => copies.get(blockId) ?? blockId),
      )
    }
    for (const key of own.keys()) treesBefore.delete(key)
    for (const [key, tree] of treesOf(stored.trees, id)) {
      treesBefore.set(key, tree)
      treesAfter.set(key, tree)
    }
  }

  for (const [id, was] of before.objects) {
    const object = stored.objects.get(id)
    if (!object) continue
    const next = after.objects.get(id)
    if (next) {
      objectsBefore.set(id, object)
      // Where both the change and somebody since have changed the same, the later one wins.
      objectsAfter.set(id, mergeValue(was, next, object) as ObjectRecord)
    } else if (!after.redirects?.has(id)) {
      const haveLinesStayed = areLinesAsBefore(treesOf(before.trees, id), treesOf(stored.trees, id))
      const isUntouched = haveLinesStayed && sameObject(object, was) && !linked.has(id)
      if (isUntouched && !stored.favorites?.includes(id)) continue
      objectsBefore.set(id, object)
      keepInTrash(object, haveLinesStayed)
    }
  }
  const favorites = before.favorites &&
    after.favorites &&
    stored.favorites && {
      before: stored.favorites,
      after: mergeValue(before.favorites, after.favorites, stored.favorites) as readonly string[],
    }
  return {
    before: {
      ...before,
      objects: objectsBefore.finish(),
      trees: treesBefore,
      ...(favorites && { favorites: favorites.before }),
    },
    after: {
      ...after,
      objects: objectsAfter.finish(),
      trees: treesAfter,
      ...(favorites && { favorites: favorites.after }),
    },
  }
}
