/**
 * The server merges an edit by comparing it with the version that it was made from. The triggers of
 * the database name the stored row as this version. When the user saw another one, that has to be
 * corrected here: otherwise the edit would pass for an answer to text that its writer has never
 * seen, and replace it without a conflict.
 */
import type { LockContext } from "@powersync/common"
import { isoToMs } from "#exchange/rowMappers.ts"
import { mergeValue } from "#shared/lib/sameValue.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"

type Columns = Readonly<Record<string, string | null>>

export interface EditBase {
  readonly table: "blocks" | "objects"
  readonly id: string
  /** The values that the user saw, for the columns in which the stored row differed. */
  readonly seen: Columns
}

/**
 * In place of a version number: the server compares the edit with all others, also those from other
 * tabs of this device.
 */
const noVersion = -1

interface QueuedEdit {
  readonly type: string
  readonly id: string
  readonly data?: { readonly __before?: Columns; readonly base_version?: number }
}

/**
 * Versions of rows that were overwritten unseen. Further edits of such a row are corrected too,
 * until the server sends a newer version.
 */
const unseenVersions = new Map<string, number | undefined>()

/** Corrects the edits that this transaction has queued, which are those above `maxIdBefore`. */
export const correctEditBases = async (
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

/**
 * Makes the server compare the edits after this transaction with all others. A copy of a device needs that, as
 * its edits can go on from texts of the other device that the server has set aside.
 */
export const forgetVersions = (db: Pick<LockContext, "execute">, afterTx: number) =>
  db.execute(
    `UPDATE ${uploadQueueTable} SET data = json_set(data, '$.data.base_version', ${noVersion})
    WHERE tx_id > ? AND data ->> '$.data.base_version' > 0 AND (data ->> 'type' = 'blocks'
      OR data ->> 'type' = 'objects' AND data ->> 'op' <> 'DELETE')`,
    [afterTx],
  )

/**
 * Queues an edit for the server that changes no row of this device, so that no trigger queues it.
 */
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
 * Sends text that comes too late for a row with newer text. The row stays as it is, and the server
 * sets the late text aside as a conflict.
 */
export const queueOvertaken = (
  db: Pick<LockContext, "execute">,
  { edited, ...base }: OvertakenEdit,
) => queueEdit(db, "PATCH", base, edited)

// Values that are replaced as a whole

/**
 * Merges an edit with what others have stored since. If both changed the same, the edit wins,
 * unless it comes late.
 */
export const rebaseEdit = (
  { seen, edited, stored }: Readonly<Record<"seen" | "edited" | "stored", unknown>>,
  isLate: boolean,
): unknown => (isLate ? mergeValue(seen, edited, stored) : mergeValue(seen, stored, edited))

/** How long after asking for a write its own page may still have written the same row. */
const ownWritesMs = 5000

/** Whether somebody has written the row after the late write was asked for. */
export const isNewerThan = (
  { updated_at }: { readonly updated_at: string | null },
  late: number | undefined,
): boolean => late !== undefined && (isoToMs(updated_at) ?? 0) > late + ownWritesMs
