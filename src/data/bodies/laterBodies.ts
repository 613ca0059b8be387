/** Fetches bodies that nobody waits for, while the connection is idle. */
import { classIds } from "#model/objects/builtinClasses.ts"
import { bumpDataVersion } from "#model/store/outlineStore.ts"
import { diagLine } from "#shared/lib/shellMessages.ts"
import { syncDatabase, watchTable } from "../sync/syncDatabase.ts"
import { bodyCompletes } from "./bodyStream.ts"
import {
  type BodySubscription,
  bodyWaits,
  holdTemplateBodies,
  subscribeBody,
} from "./bodySubscriptions.ts"

const quietMs = 5000
const redrawDelayMs = 300

const queued = new Set<string>()
/** Bodies after whose arrival the views are drawn again. */
const redrawAfter = new Set<string>()
/** Drawing the views again may ask for the same bodies, so each body causes it only once. */
const redrawnFor = new Set<string>()

/**
 * Set only while a quiet period is running, so it also tells whether one has begun.
 */
let quietTimer: ReturnType<typeof setTimeout> | undefined
let redrawTimer: ReturnType<typeof setTimeout> | undefined
let followsWaits = false

/**
 * Only queues the ids; `awaitQuiet` decides when they are subscribed. With `retell`, the views are
 * drawn again once a body is complete.
 */
export const subscribeBodiesLater = (
  objectIds: Iterable<string>,
  { retell = false }: { readonly retell?: boolean } = {},
): void => {
  for (const id of objectIds) {
    queued.add(id)
    if (retell && !redrawnFor.has(id)) redrawAfter.add(id)
  }
  if (!followsWaits) bodyWaits.subscribe(awaitQuiet)
  followsWaits = true
  awaitQuiet()
}

/**
 * Runs after each queueing and each change of `bodyWaits`. More ids don't extend a running period,
 * but a wait that begins cancels it, and the full 5 seconds start over afterwards.
 */
const awaitQuiet = () => {
  const isQuiet = bodyWaits.getState().running === 0 && queued.size > 0
  if (isQuiet) quietTimer ??= setTimeout(subscribeQueued, quietMs)
  else {
    clearTimeout(quietTimer)
    quietTimer = undefined
  }
}

const subscribeQueued = () => {
  quietTimer = undefined
  const ids = [...queued]
  // Emptied before the loop, so ids queued meanwhile wait for the next round.
  queued.clear()
  diagLine("body-later", { count: ids.length })
  for (const id of ids) {
    const body = subscribeBody(id, { extra: true })
    // Without a body the id stays in `redrawAfter`, so a later attempt can still cause the redraw.
    if (!body || !redrawAfter.delete(id)) continue
    redrawnFor.add(id)
    redrawWhenComplete(id, body).catch(() => {})
  }
}

const redrawWhenComplete = async (objectId: string, { handle }: BodySubscription) => {
  await bodyCompletes(objectId, handle)
  // Bodies that complete close together share one redraw: completions at 0, 200 and 400 ms lead to
  // a single one at 700 ms.
  clearTimeout(redrawTimer)
  redrawTimer = setTimeout(bumpDataVersion, redrawDelayMs)
}

// Templates

const templatesKept = 300

/**
 * Passes on the whole list of the latest templates each time, not just what changed.
 */
export const syncTemplateBodies = async (): Promise<void> => {
  const rows = await syncDatabase.getAll<{ id: string }>(
    "SELECT id FROM objects WHERE class_id = ? ORDER BY updated_at DESC LIMIT ?",
    [classIds.template, templatesKept],
  )
  holdTemplateBodies(rows.map(({ id }) => id))
}

let watching = false

export const watchTemplateBodies = (): void => {
  if (watching) return
  watching = true
  // A failed query is ignored; the next change to the table tries again.
  const refresh = () => syncTemplateBodies().catch(() => {})
  watchTable("objects", refresh, 1000)
  void refresh()
}
