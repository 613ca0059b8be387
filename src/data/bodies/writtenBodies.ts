/**
 * Lines that this device has uploaded only stay on it if the sync service sends them back. So the
 * device follows the notes with such lines before the upload leaves the queue, also notes that
 * nobody has opened here.
 */
import type { CrudEntry } from "@powersync/common"
import { pause } from "#shared/lib/pause.ts"
import { uploadQueueMaxId, uploadQueueTable } from "../schema/transactionMarks.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { followTogether, isBodyFollowed } from "./bodySubscriptions.ts"

/** The sync client reconnects whenever it follows more, so notes are collected for this long. */
const gatherMs = 1000
let lastFollowedAt = Number.NEGATIVE_INFINITY

/** The id of the last queued change whose note was looked at. */
let lastSeen = 0

/**
 * The notes with queued lines, and new notes, whose template may follow a moment later. Changes
 * that a restored server gets once more have no positive `tx_id`, and are skipped.
 */
const readWaiting = () =>
  syncDatabase.readTransaction(async tx => {
    const last = await uploadQueueMaxId(tx)
    const notes = await tx.getAll<{ id: string }>(
      // The cross join makes SQLite begin with the queue.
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

/** Called before the changes leave the queue. Also follows the notes of later ones in the queue. */
export const followWrittenBodies = async (changes: readonly CrudEntry[]): Promise<void> => {
  if (changes.at(-1)!.clientId <= lastSeen) return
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
