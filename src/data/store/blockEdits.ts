/**
 * Joins edits of blocks with newer rows. While someone writes in a block, another device or tab may
 * change it, and the database then has a row that the writer hasn't seen. An edit must not undo
 * such a change by the way.
 */
import type { LockContext } from "@powersync/common"
import { keepBothTexts } from "#exchange/keepBothTexts.ts"
import { mergeRow, sameColumn, type TextColumn, textColumns } from "#exchange/mergeRow.ts"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { currentSpaceId } from "../sync/syncDatabase.ts"
import { blockDataColumns, sameBlockRow } from "./blockVersions.ts"
import { correctEditBases, type EditBase, type OvertakenEdit, queueEdit } from "./editBases.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"
import { findWrittenHere } from "./writtenTexts.ts"

/** What one write does to the blocks of some objects. */
export interface BlockWrites {
  readonly upserts: readonly BlockRow[]
  /** The blocks as the user saw them before the edit; new blocks have none. */
  readonly seen?: readonly BlockRow[] | undefined
  readonly objects: readonly { readonly objectId: string; readonly deletes: readonly string[] }[]
}

interface UnseenChange {
  readonly seen: BlockRow
  /** Absent when the row has left the device. */
  readonly stored: BlockRow | undefined
  /** Whether the stored text was written on this device, in another tab. */
  readonly isWrittenHere: boolean
}

const emptyLine: Pick<BlockRow, TextColumn> = { kind: "text", content: "[]", props: null }

/** The row that a new block is compared with: its writer has seen no text in it. */
const unseenBlock = (row: BlockRow): BlockRow => ({ ...row, ...emptyLine, collapsed: 0 })

/** The blocks whose stored rows differ from what the user saw, by id. Most edits have none. */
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
  const changed = seen.filter(row => {
    const stored = storedById.get(row.id)
    // A block that another object has under this id is moved here, and has no unseen change.
    if (!known.has(row.id) && stored?.object_id !== row.object_id) return false
    return !sameBlockRow(stored, row)
  })
  const here = await findWrittenHere(
    tx,
    changed.flatMap(({ id }) => storedById.get(id) ?? []),
  )
  return new Map(
    changed.map(row => {
      const { id } = row
      return [id, { seen: row, stored: storedById.get(id), isWrittenHere: here.has(id) }]
    }),
  )
}

/** An edited block as it is written. */
interface WrittenBlock {
  readonly row: BlockRow
  /** The columns in which the edit replaces a value that the user hasn't seen. */
  readonly over: readonly string[]
}

/** The edited block, with the stored values in all columns that the edit didn't change. */
export const keepUnseenChange = (
  edited: BlockRow,
  change: UnseenChange | undefined,
): WrittenBlock => {
  if (!change) return { row: edited, over: [] }
  if (!change.stored) return { row: edited, over: blockDataColumns }
  const { seen, stored, isWrittenHere } = change
  const merged = mergeRow<BlockRow>(seen, dataOf(stored), edited)
  const { row, aside } = isWrittenHere ? keepBothTexts(merged, { seen, stored, edited }) : merged
  return { row, over: Object.keys(aside) }
}

const dataOf = (row: BlockRow): Partial<BlockRow> =>
  Object.fromEntries(blockDataColumns.map(column => [column, row[column]]))

const differing = ({ seen, stored }: UnseenChange): readonly string[] =>
  blockDataColumns.filter(name => !stored || !sameColumn(name, seen[name], stored[name]))

/**
 * Tells the server which version the user saw when making the edits. `written` are the rows that
 * this transaction wrote; the other blocks in `changes` were deleted.
 */
export const uploadSeenVersions = async (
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
    // The device has no row to delete, so no trigger queues the deletion, and the block would come
    // back with the rest of its note.
    if (!stored && !block) await queueEdit(tx, "DELETE", base)
    else bases.push(base)
  }
  await correctEditBases(tx, bases, maxIdBefore)
}

// Late edits, which a closed page could not write in time. What another tab or device has changed
// since then is newer, and stays.

/** What to do with one late edit. Nothing at all if the stored row already says the same. */
interface Outcome {
  readonly written?: BlockRow
  /**
   * The version that the edit counts as made from: the stored row, or the one that the user saw if
   * the row is gone.
   */
  readonly base?: BlockRow
  /** Text of the edit that gives way to a newer text. */
  readonly overtaken?: OvertakenEdit
}

/**
 * A deleted line comes back when the late edit changed one of these. Folding it or moving it among
 * its siblings isn't enough.
 */
const revivingColumns = ["content", "props", "object_id", "part", "parent_id"] as const

/** `seen` is the block as it was before the edit; a new block has none. */
const lateEdit = (
  edited: BlockRow,
  seen: BlockRow | undefined,
  stored: BlockRow | undefined,
  isWrittenHere: boolean,
): Outcome => {
  if (!seen) return stored ? {} : { written: edited }
  if (!stored) {
    const isEdited = revivingColumns.some(name => !sameColumn(name, seen[name], edited[name]))
    return isEdited ? { written: edited, base: seen } : {}
  }
  const merged = mergeRow<BlockRow>(seen, dataOf(edited), stored)
  const { row, aside } = isWrittenHere ? keepBothTexts(merged, { seen, stored, edited }) : merged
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

/** The part of the late writes that still has to be done. */
export const lateBlockWrites = async (
  tx: LockContext,
  { upserts, seen = [], objects }: BlockWrites,
): Promise<BlockWrites & { readonly overtaken: readonly OvertakenEdit[] }> => {
  const ids = [...upserts.map(({ id }) => id), ...objects.flatMap(({ deletes }) => deletes)]
  const rows = await readBlockRows(`b.id ${inIds}`, [idList(ids)], tx)
  const [storedById, seenById] = [rows, seen].map(each => new Map(each.map(row => [row.id, row])))
  const here = await findWrittenHere(tx, rows)
  const outcomes = upserts.map(row =>
    lateEdit(row, seenById!.get(row.id), storedById!.get(row.id), here.has(row.id)),
  )
  /** Whether the text of the deleted block is still the one that the user saw. */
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
  const remaining = objects.map(({ objectId, deletes }) => ({
    objectId,
    deletes: deletes.filter(isAsSeen),
  }))
  const deletedRows = remaining.flatMap(({ deletes }) => deletes.map(id => storedById!.get(id)!))
  return {
    upserts: outcomes.flatMap(({ written }) => written ?? []),
    seen: [...outcomes.flatMap(({ base }) => base ?? []), ...deletedRows],
    objects: remaining,
    overtaken: outcomes.flatMap(({ overtaken }) => overtaken ?? []),
  }
}
