/**
 * What this device has uploaded stays on it only as long as the service sends it back. So the notes that
 * it was written in are followed before it leaves the queue, also those that nobody has opened.
 */
import type { CrudTransaction } from "@powersync/common"
import { pause } from "#shared/lib/pause.ts"
import { uploadQueueMaxId, uploadQueueTable } from "../schema/transactionMarks.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { followTogether, isBodyFollowed } from "./bodySubscriptions.ts"

/** The sync client connects anew whenever it is to follow more, so notes are gathered for so long. */
const gatherMs = 1000
let lastFollowedAt = Number.NEGATIVE_INFINITY

/** What was written up to this change has been looked at. */
let lastSeen = 0

/**
 * The notes of lines that wait in the queue, and those that were made, whose template may come a moment
 * later. What a restored server gets again has no positive `tx_id`.
 */
const readWaiting = () =>
  syncDatabase.readTransaction(async tx => {
    const last = await uploadQueueMaxId(tx)
    const notes = await tx.getAll<{ id: string }>(
      // A cross join begins with the queue.
      `WITH waiting AS (
        SELECT data ->> 'id' AS id, data ->> 'type' AS type, data ->> 'op' AS op
        FROM ${uploadQueueTable} WHERE id > ? AND tx_id > 0
      )
      SELECT b.object_id AS id FROM waiting w CROSS JOIN blocks b ON b.id = w.id WHERE type = 'blocks'
      UNION SELECT id FROM waiting WHERE type = 'objects' AND op = 'PUT'`,
      [lastSeen],
    )
    return { last, added: notes.flatMap(({ id }) => (isBodyFollowed(id) ? [] : [id])) }
  })

/** To be called before the transaction leaves the queue. What waits behind it is looked at as well. */
export const followWrittenBodies = async ({ crud }: CrudTransaction): Promise<void> => {
  if (crud.at(-1)!.clientId <= lastSeen) return
  let waiting = await readWaiting()
  const early = lastFollowedAt + gatherMs - Date.now()
  if (waiting.added.length > 0 && early > 0) {
    await pause(early)
    waiting = await readWaiting()
  }
  lastSeen = waiting.last
  if (waiting.added.length === 0) return
  await followTogether(waiting.added)
  lastFollowedAt = Date.now()
}
