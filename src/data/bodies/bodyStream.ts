/** The sync client's stream for the blocks of one note. */
import type { SyncStatus, SyncStreamStatus, SyncStreamSubscription } from "@powersync/common"
import { unconfirmedChanges, unconfirmedNotes } from "../schema/transactionMarks.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"

const name = "object_body"
const streamTable = "ps_stream_subscriptions"
const streamOf = (objectId: string) => syncDatabase.syncStream(name, { object_id: objectId })

/**
 * Streams with lower numbers come first. With 0 a body even arrives while changes wait for their
 * upload.
 */
export const bodyPriorities = { beforeUploads: 0, beforeDownloads: 2 } as const

export type BodyPriority = (typeof bodyPriorities)[keyof typeof bodyPriorities]

/**
 * Whether the body may arrive before the waiting uploads. It may not if the note itself has waiting
 * changes: the device would lose these until the server sends them back.
 */
export const mayComeBeforeUploads = async (objectId: string): Promise<boolean> => {
  const { waiting, own } = await syncDatabase.get<{ waiting: number; own: number }>(
    `SELECT count(*) AS waiting, total(instr(data, ?) AND data ->> 'type' = 'blocks') AS own
     FROM ${unconfirmedChanges}`,
    [objectId],
  )
  return waiting > 0 && own === 0
}

/**
 * `ttl`: for how many seconds the device keeps the body after the last page has ended its
 * subscription.
 */
export const followBody = (
  objectId: string,
  options: { readonly ttl: number; readonly priority?: BodyPriority },
): Promise<SyncStreamSubscription> => streamOf(objectId).subscribe(options)

/**
 * Follows many bodies in one step, which takes a browser no longer than one `followBody`. The rows
 * arrive when this page next changes its subscriptions, and stay for `ttl` seconds, since no page
 * holds these subscriptions.
 */
export const followUnheld = (objectIds: readonly string[], ttl: number): Promise<unknown> => {
  const requests = objectIds.map(id => ({
    subscribe: { stream: { name, params: { object_id: id } }, ttl },
  }))
  const sql = "SELECT powersync_control('subscriptions', value) FROM json_each(?)"
  return syncDatabase.writeTransaction(tx => tx.execute(sql, [JSON.stringify(requests)]))
}

/**
 * Ends the subscriptions. The rows leave the device when this page next changes its subscriptions.
 * The sync client would go on saying that the stream was complete once, so that record is deleted
 * in the same transaction.
 */
export const unfollowBodies = (objectIds: readonly string[]): Promise<void> =>
  syncDatabase.writeTransaction(async tx => {
    for (const id of objectIds) {
      const request = { unsubscribe: { name, params: { object_id: id } } }
      await tx.execute("SELECT powersync_control('subscriptions', ?)", [JSON.stringify(request)])
    }
    await tx.execute(`DELETE FROM ${streamTable} WHERE stream_name = '${name}' AND ttl IS NULL`)
  })

const followedBodies = `SELECT local_params ->> 'object_id' AS id FROM ${streamTable}
  WHERE stream_name = '${name}' AND ttl IS NOT NULL`

const readIds = async (sql: string): Promise<readonly string[]> =>
  (await syncDatabase.getAll<{ id: string }>(sql)).map(({ id }) => id)

/** All bodies that the device follows, for any of its pages. Those that expire first come last. */
export const readFollowedBodies = (): Promise<readonly string[]> =>
  readIds(`${followedBodies} ORDER BY expires_at DESC`)

export const followedStreams = (
  streams: readonly SyncStreamStatus[] | undefined,
): readonly { readonly id: string; readonly hasSynced: boolean }[] =>
  (streams ?? []).flatMap(({ subscription }) => {
    const id: unknown = subscription.parameters?.object_id
    const isFollowed = subscription.name === name && subscription.hasExplicitSubscription
    return isFollowed && typeof id === "string" ? [{ id, hasSynced: subscription.hasSynced }] : []
  })

/** Whether all blocks of the note are on this device. */
export const isBodyComplete = (status: SyncStatus, objectId: string): boolean => {
  const stream = status.forStream({ name, parameters: { object_id: objectId } })?.subscription
  return Boolean(stream?.hasExplicitSubscription && stream.hasSynced)
}

/** The cross join makes SQLite begin with the blocks of one note, instead of reading all blocks. */
const keptBodies = `SELECT b.object_id AS id
  FROM blocks b CROSS JOIN ps_oplog o ON o.row_type = 'blocks' AND o.row_id = b.id
  WHERE o.data ->> 'object_id' = b.object_id`

/**
 * Whether rows that the server sent for this note are still on the device. The sync client forgets
 * a stream that was unused for a week, but without a network it keeps the rows.
 */
export const isBodyKept = async (objectId: string): Promise<boolean> =>
  (await syncDatabase.getOptional(`${keptBodies} AND b.object_id = ? LIMIT 1`, [objectId])) !== null

/**
 * The notes whose whole text is on this device. Read from the database, since sync may not have
 * begun yet.
 */
export const readWholeBodies = async (): Promise<ReadonlySet<string>> =>
  new Set(
    await readIds(
      `${followedBodies} AND last_synced_at IS NOT NULL UNION ${unconfirmedNotes} UNION ${keptBodies}`,
    ),
  )

/** Resolves with true once all blocks are on this device, or with false when the signal aborts. */
export const bodyCompletes = async (
  objectId: string,
  handle: Promise<SyncStreamSubscription> | undefined,
  signal?: AbortSignal,
): Promise<boolean> => {
  await handle
  await syncDatabase.waitForStatus(status => isBodyComplete(status, objectId), signal)
  return !signal?.aborted
}
