/**
 * The server merges an edit by what it was made from. The triggers tell it of the stored row; when the
 * page had something else on the screen, that has to be said instead. Otherwise the edit would pass for
 * an answer to the newer text, and nobody would hear of the conflict.
 */
import type { LockContext } from "@powersync/common"
import { isoToMs } from "#exchange/rowMappers.ts"
import { mergeValue } from "#shared/lib/sameValue.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"

type Columns = Readonly<Record<string, string | null>>

export interface EditBase {
  readonly table: "blocks" | "objects"
  readonly id: string
  /** What was on the screen, of the columns that were something else in the database. */
  readonly seen: Columns
}

/** With it the server holds an edit against all others, also those of another tab of this device. */
const noVersion = -1

interface QueuedEdit {
  readonly type: string
  readonly id: string
  readonly data?: { readonly __before?: Columns; readonly base_version?: number }
}

/**
 * The versions that were written over unseen, by row. Until the server answers with a newer one, whoever
 * writes on still hasn't seen what it held.
 */
const unseenVersions = new Map<string, number | undefined>()

/** Corrects what this transaction has queued, which begins after `maxIdBefore`. */
export const tellEditBases = async (
  tx: LockContext,
  bases: readonly EditBase[],
  maxIdBefore: number,
): Promise<void> => {
  if (bases.length === 0 && unseenVersions.size === 0) return
  const keyOf = (table: string, id: string) => `${table} ${id}`
  const seenOf = new Map(bases.map(({ table, id, seen }) => [keyOf(table, id), seen]))
  const queued = await tx.getAll<{ id: number; data: string }>(
    `SELECT id, data FROM ${uploadQueueTable} WHERE id > ?`,
    [maxIdBefore],
  )
  const corrected = queued.flatMap(({ id, data: text }) => {
    const edit: QueuedEdit = JSON.parse(text)
    const key = keyOf(edit.type, edit.id)
    const version = edit.data?.base_version
    const seen = seenOf.get(key)
    if (seen) unseenVersions.set(key, version)
    else if (!unseenVersions.has(key)) return []
    else if (unseenVersions.get(key) !== version) {
      unseenVersions.delete(key)
      return []
    }
    const data = {
      ...edit.data,
      base_version: noVersion,
      __before: { ...edit.data?.__before, ...seen },
    }
    return [[JSON.stringify({ ...edit, data }), id]]
  })
  await tx.executeBatch(`UPDATE ${uploadQueueTable} SET data = ? WHERE id = ?`, corrected)
}

/** Queues an edit that no trigger sees, since it changes no row of this device. */
export const queueEdit = (
  db: Pick<LockContext, "execute">,
  op: "PATCH" | "DELETE",
  { table, id, seen }: EditBase,
  edited: Columns = {},
) =>
  db.execute("INSERT INTO powersync_crud (op, id, type, data) VALUES (?, ?, ?, ?)", [
    op,
    id,
    table,
    JSON.stringify({ base_version: noVersion, __before: seen, ...edited }),
  ])

export interface OvertakenEdit extends EditBase {
  readonly edited: Columns
}

/**
 * Text that comes only now, when the row has newer one already. The row stays as it is, and the server
 * sets the text aside, where it can be found.
 */
export const queueOvertaken = (
  db: Pick<LockContext, "execute">,
  { edited, ...base }: OvertakenEdit,
) => queueEdit(db, "PATCH", base, edited)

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
