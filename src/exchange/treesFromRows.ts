import {
  type Block,
  type BlockTree,
  emptyTree,
  normalizePart,
  rootKey,
  treeKey,
} from "#model/blocks/block.ts"
import { bySortKey } from "#model/blocks/orderKeys.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { type BlockRow, blockFromRow } from "./rowMappers.ts"

/**
 * Builds the tree of one outline. While rows are still arriving, a block's parent may be missing, and two
 * devices may have put two blocks under each other. Such blocks are shown at the top level.
 */
export const buildTreeFromRows = (rows: readonly BlockRow[]): BlockTree => {
  const blocks = new Map<string, Block>()
  for (const row of rows) blocks.set(row.id, blockFromRow(row))
  for (const block of blocks.values()) {
    if (block.parentId !== null && !blocks.has(block.parentId)) liftToTop(blocks, block)
  }
  breakCycles(blocks)

  const lists = groupBy(blocks.values(), block => block.parentId ?? rootKey)
  const children = emptyTree.children.edit()
  for (const [parent, list] of lists) children.set(parent, list.sort(bySortKey).map(idOf))
  return { blocks: PersistentMap.from(blocks), children: children.finish() }
}

const idOf = (block: Block): string => block.id

const liftToTop = (blocks: Map<string, Block>, block: Block): void => {
  blocks.set(block.id, { ...block, parentId: null })
}

/** Lifts one block of each cycle to the top: the one with the lowest id, so that all devices agree. */
const breakCycles = (blocks: Map<string, Block>): void => {
  const sound = new Set<string>()
  for (const start of blocks.keys()) {
    const path = new Set<string>()
    let at: string | null = start
    while (at !== null && !sound.has(at) && !path.has(at)) {
      path.add(at)
      at = blocks.get(at)!.parentId
    }
    if (at !== null && path.has(at)) {
      const steps = [...path]
      const [lowest] = steps.slice(steps.indexOf(at)).sort()
      liftToTop(blocks, blocks.get(lowest!)!)
    }
    for (const id of path) sound.add(id)
  }
}

/** The outlines of all parts of all notes among the rows, by `treeKey`. */
export const treesFromRows = (rows: readonly BlockRow[]): Map<string, BlockTree> => {
  const groups = groupBy(rows, row => treeKey(row.object_id, normalizePart(row.part)))
  return new Map([...groups].map(([key, group]) => [key, buildTreeFromRows(group)]))
}

export const notesTreeOf = (rows: readonly BlockRow[], objectId: string): BlockTree =>
  buildTreeFromRows(
    rows.filter(row => row.object_id === objectId && normalizePart(row.part) === "notes"),
  )
