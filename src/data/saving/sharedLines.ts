/**
 * When another device moves a line to another note, or merges its note, while the user writes in
 * the line, the line is in both notes for a while. Both copies then get the same text, so that the
 * user can go on in either note.
 */
import type { Block, BlockTree } from "#model/blocks/block.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import type { LineChange, LineChanges, TreeChanges } from "./saveLedger.ts"

/** The text of the line at the place of its copy. */
const inPlaceOf = ({ parentId, sortKey, collapsed }: Block, line: Block): Block => ({
  ...line,
  parentId,
  sortKey,
  collapsed,
})

export const saysTheSame = (a: Block, b: Block): boolean => {
  const { createdAt, lastUpdated } = a
  return sameValue({ ...inPlaceOf(a, b), createdAt, lastUpdated }, a)
}

/** The copies of written lines in another outline that don't have the new text yet. */
const olderCopies = (
  written: ReadonlyMap<string, Block>,
  { blocks }: BlockTree,
): readonly Block[] => {
  // Goes through the smaller map, since thousands of lines can change at once and hundreds of notes
  // be loaded.
  const ids = blocks.size < written.size ? blocks.keys() : written.keys()
  const copies: Block[] = []
  for (const id of ids) {
    const [copy, line] = [blocks.get(id), written.get(id)]
    if (copy && line && !saysTheSame(copy, line)) copies.push(copy)
  }
  return copies
}

/**
 * Writes the new text of lines into their copies in other outlines. Returns these outlines, and the
 * copies to save: those whose line waits to be saved, too.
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

/** The lines with unsaved words that the other outline has, too. */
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
