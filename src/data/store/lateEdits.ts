/**
 * Three-way merge for edits that come late, from a page that was closed before they were written.
 * Whatever has changed since then, in another tab or on another device, is newer and stays.
 */
import type { LockContext } from "@powersync/common"
import { type BlockRow, isoToMs } from "#exchange/rowMappers.ts"
import { mergeValue } from "#shared/lib/mergeValue.ts"
import { type BlockColumn, sameBlockRow, sameColumn, takeColumns } from "../rows/blockVersions.ts"
import type { BlockWrites } from "./blockRows.ts"
import type { OvertakenEdit } from "./editBases.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"

// Blocks

/** What is to be done about a block. Nothing is when it has come to the same without that. */
interface Outcome {
  readonly written?: BlockRow
  /** What the edit was made from; the row as it is now where the rest of it was taken from that. */
  readonly base?: BlockRow
  /** Text that had to give way to a newer one. */
  readonly overtaken?: OvertakenEdit
}

const textColumns = ["content", "props"] as const

/** What brings a deleted line back. Folding it or moving it among its siblings doesn't. */
const revivingColumns = [...textColumns, "object_id", "part", "parent_id"] as const

/** `seen` is the block as it was before the edit, absent for a new one. */
const lateEdit = (
  edited: BlockRow,
  seen: BlockRow | undefined,
  stored: BlockRow | undefined,
): Outcome => {
  if (!seen) return stored ? {} : { written: edited }
  const isEdited = (column: BlockColumn) => !sameColumn(seen, edited, column)
  if (!stored) return revivingColumns.some(isEdited) ? { written: edited, base: seen } : {}

  const merged = takeColumns(stored, edited, same => !same(seen, edited) && same(seen, stored))
  const lost = textColumns.filter(
    column =>
      isEdited(column) && !sameColumn(seen, stored, column) && !sameColumn(edited, stored, column),
  )
  const valuesOf = (row: BlockRow) => Object.fromEntries(lost.map(column => [column, row[column]]))
  return {
    ...(!sameBlockRow(stored, merged) && { written: merged, base: stored }),
    ...(lost.length > 0 && {
      overtaken: {
        table: "blocks",
        id: edited.id,
        seen: valuesOf(seen),
        edited: valuesOf(edited),
      },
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
    return row && stored && textColumns.every(column => sameColumn(row, stored, column))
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

// Values that are written whole

/** An edit made on what was seen, for what is stored by now. Both changes hold, and the later one first. */
export const rebaseEdit = (
  { seen, edited, stored }: Readonly<Record<"seen" | "edited" | "stored", unknown>>,
  isLate: boolean,
): unknown => (isLate ? mergeValue(seen, edited, stored) : mergeValue(seen, stored, edited))

/** A page may have written a row shortly after it had asked for the next write of it. */
const ownWritesMs = 5000

/** Whether the row was written after the late write was asked for. */
export const isNewerThan = (
  { updated_at }: { readonly updated_at: string | null },
  late: number | undefined,
): boolean => late !== undefined && (isoToMs(updated_at) ?? 0) > late + ownWritesMs
