/**
 * The sync service sends the blocks of a note only while the device follows that note's body. The
 * device follows a body from its first use on; `bodyDecisions.ts` decides which ones it drops
 * again.
 */
import type { SyncStreamSubscription } from "@powersync/common"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { pause } from "#shared/lib/pause.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { diagLine } from "#shared/lib/shellMessages.ts"
import { isBrowserOnline } from "../sync/browserOnline.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { largeDownload } from "../sync/syncStatusStore.ts"
import {
  bodyLimits,
  churnGuard,
  churnWindowMs,
  evictionPlan,
  isFrozen,
  noChurn,
  recentReleaseMs,
} from "./bodyDecisions.ts"
import {
  type BodyPriority,
  bodyCompletes,
  bodyPriorities,
  followBody,
  followUnheld,
  isBodyComplete,
  mayComeBeforeUploads,
  readFollowedBodies,
  unfollowBodies,
} from "./bodyStream.ts"
import { dropBodyUsage, touchBodyUsage } from "./bodyUsage.ts"

const day = 86_400
const noteLifetime = 7 * day
const templateLifetime = 365 * day

const evictionDelayMs = 3000
const defaultWaitMs = 25_000
/** While the browser is offline, a body can only come from another tab. */
const offlineWaitMs = 1000
/** How long other bodies wait for the body of a note that the user has opened. */
const openedBodyMs = 10_000
const retryMs = 30_000

interface BodyOptions {
  /** The user is waiting for this body. */
  readonly urgent?: boolean
  /**
   * The user has opened the note itself: its text comes before this device's uploads, whatever the
   * limits for other bodies.
   */
  readonly opened?: boolean
  /** The application reads ahead, and can do without the body. */
  readonly extra?: boolean
}

export interface BodySubscription {
  handle: Promise<SyncStreamSubscription>
  /** In epoch milliseconds. */
  lastUsed: number
}

/** Bodies that this page follows, with the handles that the sync client wants to be held. */
const bodySubscriptions = new Map<string, BodySubscription>()
/**
 * Bodies that earlier pages followed and this one hasn't used. Those that expire first come first.
 */
let carriedBodies = new Set<string>()
/** When this page has dropped which body, in epoch milliseconds. */
const releasedBodies = new Map<string, number>()
const templateBodies = new Map<string, Promise<SyncStreamSubscription>>()
let churn = noChurn
let churnReported = false

/** How many callers are waiting for a body now. */
export const bodyWaits = createStateStore({ running: 0 })

const wasJustReleased = (objectId: string, now: number) =>
  now - (releasedBodies.get(objectId) ?? Number.NEGATIVE_INFINITY) < recentReleaseMs

/**
 * Follows the body, or marks it as used if it is followed already. Null when no more bodies may be
 * followed now.
 */
export const subscribeBody = (
  objectId: string,
  { urgent = false, opened = false, extra = false }: BodyOptions = {},
): BodySubscription | null => {
  const now = Date.now()
  let body = bodySubscriptions.get(objectId)
  if (!body) {
    const again = wasJustReleased(objectId, now)
    if (isFrozen(churn, now) && !opened) return null
    if (extra && (bodySubscriptions.size >= bodyLimits.soft || again)) return null
    if (bodySubscriptions.size >= bodyLimits.hard) {
      diagLine("body-full", { subscriptions: bodySubscriptions.size })
      if (!opened) return null
      evictBodies()
    }
    carriedBodies.delete(objectId)
    releasedBodies.delete(objectId)
    body = { handle: follow(objectId, { urgent, opened }), lastUsed: now }
    bodySubscriptions.set(objectId, body)
    forgetWhenFailed(bodySubscriptions, objectId, body.handle)
    recordBodyChurn({ at: now, extra, again })
    if (bodySubscriptions.size + carriedBodies.size > bodyLimits.soft) scheduleEviction()
  } else followAgainIfLost(objectId)
  body.lastUsed = now
  touchBodyUsage(objectId, extra)
  return body
}

const follow = async (
  objectId: string,
  { urgent, opened }: BodyOptions = {},
): Promise<SyncStreamSubscription> => {
  const total = syncDatabase.currentStatus.downloadProgress?.totalOperations ?? 0
  let priority: BodyPriority | undefined
  if (urgent && total >= largeDownload) priority = bodyPriorities.beforeDownloads
  if (opened && (await mayComeBeforeUploads(objectId))) priority = bodyPriorities.beforeUploads
  if (priority !== undefined) diagLine("body-urgent", { id: objectId, priority })
  return followBody(objectId, { ttl: noteLifetime, priority })
}

/** Removes a subscription that failed, so that the next use of the body tries again. */
const forgetWhenFailed = <Entry>(
  entries: Map<string, Entry>,
  objectId: string,
  handle: Promise<unknown>,
) => {
  const entry = entries.get(objectId)
  handle.catch(() => {
    if (entries.get(objectId) === entry) entries.delete(objectId)
  })
}

/**
 * All tabs of a browser share the set of followed bodies, so another tab may have dropped one that
 * this page uses.
 */
export const followAgainIfLost = (objectId: string): void => {
  const body = bodySubscriptions.get(objectId)
  if (!body || bodyStreamHasSynced(objectId)) return
  const { handle } = body
  const renew = async () => {
    const held = await handle
    if ((await readFollowedBodies()).includes(objectId)) return held
    // While a subscription is held, the sync client ignores a second one for the same body.
    held.unsubscribe()
    return follow(objectId)
  }
  body.handle = renew()
  forgetWhenFailed(bodySubscriptions, objectId, body.handle)
}

export const keepBodySubscribed = (
  objectId: string,
  options?: Pick<BodyOptions, "opened">,
): void => {
  subscribeBody(objectId, options)
}

/** Whether this page or an earlier one follows the body. */
export const isBodyFollowed = (objectId: string): boolean =>
  bodySubscriptions.has(objectId) || carriedBodies.has(objectId)

/**
 * By hand nobody writes in more notes than this at once. Further ones are only followed as far as
 * there is room.
 */
const mostByHand = 5

/**
 * Follows notes that the user may never have opened, most of them in one step. Resolves once all
 * are registered.
 */
export const followTogether = async (objectIds: readonly string[]): Promise<void> => {
  if (isFrozen(churn, Date.now())) return
  const room = Math.max(mostByHand, bodyLimits.target - bodySubscriptions.size)
  const many = objectIds.slice(mostByHand, room)
  if (many.length > 0) await followUnheld(many, noteLifetime)
  for (const id of many) carriedBodies.add(id)
  // A note that can't be followed now is followed at its next use.
  await Promise.allSettled(objectIds.slice(0, mostByHand).map(id => subscribeBody(id)?.handle))
}

// Waiting

/** Whether all blocks of the note are on this device. */
export const bodyStreamHasSynced = (objectId: string): boolean =>
  isBodyComplete(syncDatabase.currentStatus, objectId)

/** Follows the body. True once it is here, false when it doesn't come in time. */
export const waitForBody = (
  objectId: string,
  options: BodyOptions & { readonly waitMs?: number } = {},
): Promise<boolean> =>
  reporter.timed("wait note body", "sync.body", () => arrivesInTime(objectId, options))

const arrivesInTime = async (
  objectId: string,
  { waitMs = defaultWaitMs, ...options }: BodyOptions & { readonly waitMs?: number },
): Promise<boolean> => {
  const body = subscribeBody(objectId, options)
  if (!body) {
    if (!options.extra) diagLine("body-skip", { id: objectId, frozen: isFrozen(churn, Date.now()) })
    // An earlier page may have fetched the body.
    return bodyStreamHasSynced(objectId)
  }
  const limit = isBrowserOnline() ? waitMs : Math.min(waitMs, offlineWaitMs)
  const start = Date.now()
  diagLine("body-start", { id: objectId, subscriptions: bodySubscriptions.size })
  const arrived = await completesWithin(limit, objectId, body)
  if (arrived) diagLine("body-synced", { id: objectId, ms: Date.now() - start })
  else diagLine("body-timeout", { id: objectId, ms: limit })
  return arrived
}

/** `bodyWaits` counts the body for the usual time, even if the caller waits less long. */
const completesWithin = (
  limit: number,
  objectId: string,
  { handle }: BodySubscription,
): Promise<boolean> =>
  new Promise(resolve => {
    const giveUp = new AbortController()
    const limitTimer = setTimeout(resolve, limit, false)
    const endTimer = setTimeout(() => giveUp.abort(), Math.max(limit, defaultWaitMs))
    bodyWaits.setState(({ running }) => ({ running: running + 1 }))
    bodyCompletes(objectId, handle, giveUp.signal)
      .catch(() => false)
      .then(complete => {
        clearTimeout(limitTimer)
        clearTimeout(endTimer)
        bodyWaits.setState(({ running }) => ({ running: running - 1 }))
        resolve(complete)
      })
  })

/**
 * Lets an opened note come first: resolves once its text is here or takes too long. The sync client
 * restarts its stream for every further body, so the opened note would have to wait for all of
 * these.
 */
export const openedBodyArrives = async (objectId: string): Promise<void> => {
  const body = bodySubscriptions.get(objectId)
  if (!body || bodyStreamHasSynced(objectId) || !isBrowserOnline()) return
  await bodyCompletes(objectId, body.handle, AbortSignal.timeout(openedBodyMs)).catch(() => {})
}

/** True when all bodies have arrived in time. */
export const waitForBodies = async (
  objectIds: Iterable<string>,
  { extra }: Pick<BodyOptions, "extra"> = {},
): Promise<boolean> => {
  const waits = [...new Set(objectIds)].map(id => waitForBody(id, { extra }))
  return (await Promise.all(waits)).every(arrived => arrived)
}

/** Resolves once the body is here, even if that takes days. */
export const waitForBodyForever = async (objectId: string): Promise<void> => {
  for (;;) {
    const body = subscribeBody(objectId)
    const frozenMs = churn.frozenUntil - Date.now()
    const isRefused = !body && frozenMs > 0 && Number.isFinite(frozenMs)
    // A refused body can arrive, too: as soon as the user opens its note.
    const signal = AbortSignal.timeout(isRefused ? frozenMs + 100 : retryMs)
    try {
      if (await bodyCompletes(objectId, body?.handle, signal)) return
    } catch {
      await pause(retryMs)
    }
  }
}

// Dropping bodies

let evictionTimer: ReturnType<typeof setTimeout> | undefined

const scheduleEviction = (): void => {
  if (evictionTimer !== undefined || isFrozen(churn, Date.now())) return
  evictionTimer = setTimeout(evictBodies, evictionDelayMs)
}

export const evictBodies = (): void => {
  clearTimeout(evictionTimer)
  evictionTimer = undefined
  const now = Date.now()
  for (const id of [...releasedBodies.keys()])
    if (!wasJustReleased(id, now)) releasedBodies.delete(id)
  const { panes, trees } = outlineStore.getState()
  const shown = new Set([...panes.values()].map(({ objectId }) => objectId))
  const plan = evictionPlan({
    carried: carriedBodies,
    used: bodySubscriptions,
    isShown: id => shown.has(id),
    isLoaded: id => trees.has(id),
  })
  const leaving = [...plan.carried, ...plan.used]
  if (leaving.length === 0) return
  const handles = plan.used.map(id => bodySubscriptions.get(id)!.handle)
  for (const id of leaving) {
    carriedBodies.delete(id)
    bodySubscriptions.delete(id)
    releasedBodies.set(id, now)
  }
  void letGo(leaving, handles)
  diagLine("body-evict", {
    carried: plan.carried.length,
    bodies: plan.used.length,
    left: bodySubscriptions.size + carriedBodies.size,
  })
}

const letGo = async (
  objectIds: readonly string[],
  handles: readonly Promise<SyncStreamSubscription>[],
) => {
  // A subscription that failed needs no end.
  for (const handle of await Promise.allSettled(handles)) {
    if (handle.status === "fulfilled") handle.value.unsubscribe()
  }
  await releaseBodies(objectIds)
}

/** Lets the bodies leave this device, except those that are followed again by now. */
const releaseBodies = async (objectIds: readonly string[]) => {
  const leaving = objectIds.filter(id => !templateBodies.has(id) && !bodySubscriptions.has(id))
  if (!leaving.length) return
  for (const id of leaving) dropBodyUsage(id)
  await unfollowBodies(leaving).catch(() => {})
}

/** Called when the database is opened, before any body is followed. */
export const trimCarriedBodies = async (): Promise<void> => {
  const latestFirst = await readFollowedBodies()
  carriedBodies = new Set(latestFirst.slice(0, bodyLimits.soft).reverse())
  const dropped = latestFirst.slice(bodyLimits.soft)
  if (dropped.length === 0) return
  await unfollowBodies(dropped)
  diagLine("body-trim", { dropped: dropped.length })
}

// Churn

const recordBodyChurn = (event: Parameters<typeof churnGuard>[1]): void => {
  const { trips } = churn
  churn = churnGuard(churn, event)
  const trip = churn.trips.at(-1)
  if (churn.trips === trips || !trip) return
  clearTimeout(evictionTimer)
  evictionTimer = undefined
  const figures = {
    trips: churn.trips.length,
    busySeconds: trip.busySeconds,
    resubscribed: trip.refollows,
    windowSec: churnWindowMs / 1000,
    bodies: bodySubscriptions.size,
    carried: carriedBodies.size,
    templates: templateBodies.size,
    released: releasedBodies.size,
  }
  diagLine("body-churn", figures)
  if (churnReported) return
  churnReported = true
  reporter.reportError(new Error("正文订阅变化太勤，先停下不再变"), figures)
}

// Bodies of templates, which stay on the device since templates may be inserted at any moment

/** Follows the bodies of exactly these templates for a year, as far as `churn` allows it. */
export const holdTemplateBodies = (objectIds: readonly string[]): void => {
  const now = Date.now()
  for (const id of objectIds) {
    if (templateBodies.has(id)) continue
    if (isFrozen(churn, now)) return
    carriedBodies.delete(id)
    const handle = followBody(id, { ttl: templateLifetime })
    templateBodies.set(id, handle)
    forgetWhenFailed(templateBodies, id, handle)
    recordBodyChurn({ at: now, extra: false, again: false })
  }
  if (isFrozen(churn, now)) return
  const unwanted = [...templateBodies].filter(([id]) => !objectIds.includes(id))
  for (const [id] of unwanted) templateBodies.delete(id)
  void letGo(
    unwanted.map(([id]) => id),
    unwanted.map(([, handle]) => handle),
  )
}

export const waitForTemplateBodies = async (): Promise<void> => {
  await Promise.allSettled([...templateBodies].map(([id, handle]) => bodyCompletes(id, handle)))
}
