/** What the sync client knows of the stream that brings the blocks of one note. */
import type { SyncStatus, SyncStreamStatus, SyncStreamSubscription } from "@powersync/common"
import { changesNotBack, notesNotBack } from "../schema/transactionMarks.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"

const name = "object_body"
const streamTable = "ps_stream_subscriptions"
const streamOf = (objectId: string) => syncDatabase.syncStream(name, { object_id: objectId })

/** Lower ones come first. The first text of a note may even come while changes wait for their upload. */
export const bodyPriorities = { beforeUploads: 0, beforeDownloads: 2 } as const

export type BodyPriority = (typeof bodyPriorities)[keyof typeof bodyPriorities]

/**
 * Whether changes wait, and none of this note: those would be undone on this device until the server has
 * them, which is why everything else waits.
 */
export const mayComeBeforeUploads = async (objectId: string): Promise<boolean> => {
  const { waiting, own } = await syncDatabase.get<{ waiting: number; own: number }>(
    `SELECT count(*) AS waiting, total(instr(data, ?) AND data ->> 'type' = 'blocks') AS own
     FROM ${changesNotBack}`,
    [objectId],
  )
  return waiting > 0 && own === 0
}

/** `ttl`: for how many seconds the body stays when no page holds the subscription any more. */
export const followBody = (
  objectId: string,
  options: { readonly ttl: number; readonly priority?: BodyPriority },
): Promise<SyncStreamSubscription> => streamOf(objectId).subscribe(options)

/**
 * All in one step, which takes a browser no longer than one `followBody`. Their rows come when the
 * subscriptions of this page change next, and stay for `ttl` seconds, since nobody holds them.
 */
export const followUnheld = (objectIds: readonly string[], ttl: number): Promise<unknown> => {
  const requests = objectIds.map(id => ({
    subscribe: { stream: { name, params: { object_id: id } }, ttl },
  }))
  const sql = "SELECT powersync_control('subscriptions', value) FROM json_each(?)"
  return syncDatabase.writeTransaction(tx => tx.execute(sql, [JSON.stringify(requests)]))
}

/**
 * Their rows leave the device when the subscriptions of this page change next. The sync client
 * remembers of a stream that it once was complete, also when its rows are gone, and would tell so
 * to whoever follows it next. So that record has to go, in the same moment.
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

/** All bodies that the device follows, for any of its pages; the one that expires first is last. */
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

/** A cross join begins with the blocks of a note; the other way round all that there are are read. */
const keptBodies = `SELECT b.object_id AS id
  FROM blocks b CROSS JOIN ps_oplog o ON o.row_type = 'blocks' AND o.row_id = b.id
  WHERE o.data ->> 'object_id' = b.object_id`

/**
 * Whether the note came from the server once and is still here. The sync client forgets a stream that
 * nobody has used for a week, but without a network it keeps the rows.
 */
export const isBodyKept = async (objectId: string): Promise<boolean> =>
  (await syncDatabase.getOptional(`${keptBodies} AND b.object_id = ? LIMIT 1`, [objectId])) !== null

/** The notes whose whole text is on this device, by what is stored: its sync need not have begun. */
export const readWholeBodies = async (): Promise<ReadonlySet<string>> =>
  new Set(
    await readIds(
      `${followedBodies} AND last_synced_at IS NOT NULL UNION ${notesNotBack} UNION ${keptBodies}`,
    ),
  )

/** Resolves once they are; false when the signal comes first. */
export const bodyCompletes = async (
  objectId: string,
  handle: Promise<SyncStreamSubscription>,
  signal?: AbortSignal,
): Promise<boolean> => {
  await handle
  await syncDatabase.waitForStatus(status => isBodyComplete(status, objectId), signal)
  return !signal?.aborted
}
