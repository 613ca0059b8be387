/**
 * A line that another device has moved or merged into another note can stand in both for a while, since
 * somebody writes in it here, or has just done so. It says the same in both: whoever goes from one note to
 * the other writes on behind the last word.
 */
import type { Block, BlockTree } from "#model/blocks/block.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { type BlockMarks, marksOf } from "./blockMarks.ts"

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

/** What is written in a line is written wherever it stands, and marked there, too. */
export const writeInAllNotes = (
  from: string,
  written: ReadonlyMap<string, Block>,
  dirty: BlockMarks,
): void => {
  if (!written.size) return
  const { trees } = outlineStore.getState()
  const changed = new Map<string, BlockTree>()
  for (const [key, tree] of trees) {
    const copies = key === from ? [] : olderCopies(written, tree)
    if (!copies.length) continue
    const blocks = tree.blocks.edit()
    for (const copy of copies) {
      const { id } = copy
      blocks.set(id, inPlaceOf(copy, written.get(id)!))
      const stored = dirty.get(from)?.get(id)
      const marks = stored && marksOf(dirty, key)
      if (marks && !marks.has(id)) marks.set(id, inPlaceOf(copy, stored))
    }
    changed.set(key, { ...tree, blocks: blocks.finish() })
  }
  if (changed.size) outlineStore.setState({ trees: new Map([...trees, ...changed]) }, "database")
}

/** For an outline from the database, which has yet to get what was written in another note. */
export const showUnsavedWords = (
  key: string,
  { blocks }: BlockTree,
  dirty: BlockMarks,
  inWriting: BlockMarks,
): void => {
  for (const [from, marks] of [...inWriting, ...dirty]) {
    const tree = from === key ? undefined : outlineStore.getState().trees.get(from)
    if (!tree) continue
    const written = new Map<string, Block>()
    for (const [id, stored] of marks) {
      const line = stored && blocks.has(id) && tree.blocks.get(id)
      if (line && !saysTheSame(stored, line)) written.set(id, line)
    }
    writeInAllNotes(from, written, dirty)
  }
}
