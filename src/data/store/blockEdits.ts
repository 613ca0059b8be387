/**
 * While someone writes in a block, another device or tab may change it too, and the row is then newer
 * than what the writer saw. Such a change isn't taken back by the way.
 */
import type { LockContext } from "@powersync/common"
import { mergeRow, sameColumn, textColumns } from "#exchange/mergeRow.ts"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { currentSpaceId } from "../sync/syncDatabase.ts"
import { blockDataColumns, sameBlockRow } from "./blockVersions.ts"
import { type EditBase, type OvertakenEdit, queueEdit, tellEditBases } from "./editBases.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"

/** What one write does to the blocks of some objects. */
export interface BlockWrites {
  readonly upserts: readonly BlockRow[]
  /** The blocks as they were before the edit, for those that the user saw. */
  readonly seen?: readonly BlockRow[] | undefined
  readonly objects: readonly { readonly objectId: string; readonly deletes: readonly string[] }[]
}

interface UnseenChange {
  readonly seen: BlockRow
  /** Absent when the row has left the device. */
  readonly stored: BlockRow | undefined
}

/** Who writes a block that isn't there for them has seen no text in it. */
const unseenBlock = (row: BlockRow): BlockRow => ({
  ...row,
  kind: "text",
  content: "[]",
  props: null,
  collapsed: 0,
})

/** By block id; most edits meet none. */
export const findUnseenChanges = async (
  tx: LockContext,
  written: readonly BlockRow[],
  seenBefore: readonly BlockRow[],
): Promise<ReadonlyMap<string, UnseenChange>> => {
  const known = new Set(seenBefore.map(({ id }) => id))
  const added = written.filter(({ id }) => !known.has(id))
  const seen = [...seenBefore, ...added.map(unseenBlock)]
  const rows = await readBlockRows(`b.id ${inIds}`, [idList(seen.map(({ id }) => id))], tx)
  const storedById = new Map(rows.map(row => [row.id, row]))
  return new Map(
    seen.flatMap(row => {
      const stored = storedById.get(row.id)
      // One that comes from another object is only moved.
      if (!known.has(row.id) && stored?.object_id !== row.object_id) return []
      return sameBlockRow(stored, row) ? [] : [[row.id, { seen: row, stored }] as const]
    }),
  )
}

/** An edited block as it is written. */
interface WrittenBlock {
  readonly row: BlockRow
  /** The columns in which it takes the place of something unseen. */
  readonly over: readonly string[]
}

/** The edited block, with the newer values wherever it wasn't edited. */
export const keepUnseenChange = (
  edited: BlockRow,
  change: UnseenChange | undefined,
): WrittenBlock => {
  if (!change) return { row: edited, over: [] }
  if (!change.stored) return { row: edited, over: blockDataColumns }
  const { row, aside } = mergeRow<BlockRow>(change.seen, dataOf(change.stored), edited)
  return { row, over: Object.keys(aside) }
}

const dataOf = (row: BlockRow): Partial<BlockRow> =>
  Object.fromEntries(blockDataColumns.map(column => [column, row[column]]))

const differing = ({ seen, stored }: UnseenChange): readonly string[] =>
  blockDataColumns.filter(name => !stored || !sameColumn(name, seen[name], stored[name]))

/**
 * Tells the server what the edits were made from. `written` are the rows that this transaction wrote;
 * it deleted the others.
 */
export const uploadWhatWasSeen = async (
  tx: LockContext,
  changes: ReadonlyMap<string, UnseenChange>,
  written: readonly WrittenBlock[],
  maxIdBefore: number,
): Promise<void> => {
  const writtenById = new Map(written.map(block => [block.row.id, block]))
  const bases: EditBase[] = []
  for (const [id, change] of changes) {
    const { seen, stored } = change
    const block = writtenById.get(id)
    const over = block?.over ?? differing(change)
    const columns = blockDataColumns.filter(name => name !== "collapsed" && over.includes(name))
    if (columns.length === 0) continue
    const base: EditBase = {
      table: "blocks",
      id,
      seen: {
        ...(!stored && { space_id: currentSpaceId() }),
        ...Object.fromEntries(columns.map(column => [column, seen[column]])),
      },
    }
    // No row, no trigger: without this the block would come back with the rest of its note.
    if (!stored && !block) await queueEdit(tx, "DELETE", base)
    else bases.push(base)
  }
  await tellEditBases(tx, bases, maxIdBefore)
}

// Edits that come late, from a page that was closed before they were written. Whatever has changed since
// then, in another tab or on another device, is newer and stays.

/** What is to be done about a block. Nothing is when it has come to the same without that. */
interface Outcome {
  readonly written?: BlockRow
  /** What the edit was made from; the row as it is now where the rest of it was taken from that. */
  readonly base?: BlockRow
  /** Text that had to give way to a newer one. */
  readonly overtaken?: OvertakenEdit
}

/** What brings a deleted line back. Folding it or moving it among its siblings doesn't. */
const revivingColumns = ["content", "props", "object_id", "part", "parent_id"] as const

/** `seen` is the block as it was before the edit, absent for a new one. */
const lateEdit = (
  edited: BlockRow,
  seen: BlockRow | undefined,
  stored: BlockRow | undefined,
): Outcome => {
  if (!seen) return stored ? {} : { written: edited }
  if (!stored) {
    const isEdited = revivingColumns.some(name => !sameColumn(name, seen[name], edited[name]))
    return isEdited ? { written: edited, base: seen } : {}
  }
  const { row, aside } = mergeRow<BlockRow>(seen, dataOf(edited), stored)
  const lost = textColumns.filter(column => column in aside)
  const valuesOf = (version: BlockRow) =>
    Object.fromEntries(lost.map(column => [column, version[column]]))
  return {
    ...(!sameBlockRow(stored, row) && { written: row, base: stored }),
    ...(lost.some(column => column !== "kind") && {
      overtaken: { table: "blocks", id: edited.id, seen: valuesOf(seen), edited: valuesOf(edited) },
    }),
  }
}

/** What is left to be written of these blocks. */
export const lateBlockWrites = async (
  tx: LockContext,
  { upserts, seen = [], objects }: BlockWrites,
): Promise<BlockWrites & { readonly overtaken: readonly OvertakenEdit[] }> => {
  const ids = [...upserts.map(({ id }) => id), ...objects.flatMap(({ deletes }) => deletes)]
  const rows = await readBlockRows(`b.id ${inIds}`, [idList(ids)], tx)
  const [storedById, seenById] = [rows, seen].map(each => new Map(each.map(row => [row.id, row])))
  const outcomes = upserts.map(row => lateEdit(row, seenById!.get(row.id), storedById!.get(row.id)))
  /** Nobody has written in it since. */
  const isAsSeen = (id: string) => {
    const [row, stored] = [seenById!.get(id), storedById!.get(id)]
    return (
      row &&
      stored &&
      ["content" as const, "props" as const].every(name =>
        sameColumn(name, row[name], stored[name]),
      )
    )
  }
  const left = objects.map(({ objectId, deletes }) => ({
    objectId,
    deletes: deletes.filter(isAsSeen),
  }))
  const deletedRows = left.flatMap(({ deletes }) => deletes.map(id => storedById!.get(id)!))
  return {
    upserts: outcomes.flatMap(({ written }) => written ?? []),
    seen: [...outcomes.flatMap(({ base }) => base ?? []), ...deletedRows],
    objects: left,
    overtaken: outcomes.flatMap(({ overtaken }) => overtaken ?? []),
  }
}
