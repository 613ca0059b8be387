/**
 * A line that another device has moved or merged into another note can stand in both for a while, since
 * somebody writes in it here, or has just done so. It says the same in both: whoever goes from one note to
 * the other writes on behind the last word.
 */
import type { Block, BlockTree } from "#model/blocks/block.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import type { LineChange, LineChanges, TreeChanges } from "./saveLedger.ts"

export const saysTheSame = (a: Block, b: Block): boolean =>
  a.content === b.content && a.kind === b.kind && a.props === b.props

/** What the line says, where its copy stands. */
const inPlaceOf = ({ parentId, sortKey, collapsed }: Block, line: Block): Block => ({
  ...line,
  parentId,
  sortKey,
  collapsed,
})

/** The written lines as another outline still has them. */
const olderCopies = (
  written: ReadonlyMap<string, Block>,
  { blocks }: BlockTree,
): readonly Block[] => {
  // Thousands of lines can change at once, and hundreds of notes be loaded.
  const ids = blocks.size < written.size ? blocks.keys() : written.keys()
  const copies: Block[] = []
  for (const id of ids) {
    const [copy, line] = [blocks.get(id), written.get(id)]
    if (copy && line && !saysTheSame(copy, line)) copies.push(copy)
  }
  return copies
}

/**
 * What is written in a line of one outline is written wherever the line stands. Returns the other outlines that
 * change, and their lines that then wait to be saved because the first one does.
 */
export const writeInCopies = (
  trees: OutlineState["trees"],
  from: string,
  written: ReadonlyMap<string, Block>,
  waiting: LineChanges | undefined,
): { readonly trees: ReadonlyMap<string, BlockTree>; readonly changes: TreeChanges } => {
  const changed = new Map<string, BlockTree>()
  const changes = new Map<string, LineChanges>()
  if (!written.size) return { trees: changed, changes }
  for (const [key, tree] of trees) {
    const copies = key === from ? [] : olderCopies(written, tree)
    if (!copies.length) continue
    const blocks = tree.blocks.edit()
    const lines = new Map<string, LineChange>()
    for (const copy of copies) {
      const { id } = copy
      blocks.set(id, inPlaceOf(copy, written.get(id)!))
      const stored = waiting?.get(id)?.stored
      if (stored) lines.set(id, { stored: inPlaceOf(copy, stored) })
    }
    changed.set(key, { ...tree, blocks: blocks.finish() })
    changes.set(key, lines)
  }
  return { trees: changed, changes }
}

/** The unsaved words of an outline in lines that another outline has, too. */
export const unsavedWords = (
  { blocks }: BlockTree,
  changes: LineChanges,
  other: BlockTree,
): ReadonlyMap<string, Block> => {
  const written = new Map<string, Block>()
  for (const [id, { stored }] of changes) {
    const line = stored && other.blocks.has(id) && blocks.get(id)
    if (line && !saysTheSame(stored, line)) written.set(id, line)
  }
  return written
}
