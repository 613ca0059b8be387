/**
 * The server merges an edit by what it was made from. The triggers tell it of the stored row; when the
 * page had something else on the screen, that has to be said instead. Otherwise the edit would pass for
 * an answer to the newer text, and nobody would hear of the conflict.
 */
import type { LockContext } from "@powersync/common"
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
  readonly data?: { readonly __before?: Columns }
}

/** Corrects what this transaction has queued, which begins after `maxIdBefore`. */
export const tellEditBases = async (
  tx: LockContext,
  bases: readonly EditBase[],
  maxIdBefore: number,
): Promise<void> => {
  if (bases.length === 0) return
  const keyOf = (table: string, id: string) => `${table} ${id}`
  const seenOf = new Map(bases.map(({ table, id, seen }) => [keyOf(table, id), seen]))
  const queued = await tx.getAll<{ id: number; data: string }>(
    `SELECT id, data FROM ${uploadQueueTable} WHERE id > ?`,
    [maxIdBefore],
  )
  const corrected = queued.flatMap(({ id, data: text }) => {
    const edit: QueuedEdit = JSON.parse(text)
    const seen = seenOf.get(keyOf(edit.type, edit.id))
    if (!seen) return []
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
