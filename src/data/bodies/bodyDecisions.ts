/**
 * The body of a note is its blocks. This file decides which bodies the device follows. The sync
 * service refuses a device that follows too many, and restarts the stream at every change of the
 * set, so both numbers are limited.
 */

/**
 * Above `soft` followed bodies the device drops some until `target` remain; at `hard` it follows no
 * new ones.
 */
export const bodyLimits = { soft: 500, hard: 600, target: 450 } as const

/** For this long a dropped body is only fetched again when the user asks for it. */
export const recentReleaseMs = 600_000

// Eviction

interface HeldBodies {
  /**
   * Bodies that an earlier page followed and this one hasn't used, in the order in which to drop
   * them.
   */
  readonly carried: Iterable<string>
  /** Bodies that this page has used; `lastUsed` in epoch milliseconds. */
  readonly used: Iterable<readonly [id: string, body: { readonly lastUsed: number }]>
  readonly isShown: (id: string) => boolean
  /** Bodies of notes that this page has loaded are dropped last. */
  readonly isLoaded: (id: string) => boolean
}

/** The bodies to drop so that `target` remain. Those on screen always stay. */
export const evictionPlan = ({
  carried,
  used,
  isShown,
  isLoaded,
}: HeldBodies): { readonly carried: readonly string[]; readonly used: readonly string[] } => {
  const carriedIds = [...carried]
  const usedBodies = [...used]
  const excess = carriedIds.length + usedBodies.length - bodyLimits.target
  if (excess <= 0) return { carried: [], used: [] }
  const leaving = carriedIds.filter(id => !isShown(id)).slice(0, excess)
  const byUse = usedBodies
    .filter(([id]) => !isShown(id))
    .sort(([, a], [, b]) => a.lastUsed - b.lastUsed)
    .map(([id]) => id)
  const inOrder = [...byUse.filter(id => !isLoaded(id)), ...byUse.filter(isLoaded)]
  return { carried: leaving, used: inOrder.slice(0, excess - leaving.length) }
}

// Limits for how often the set may change

export const churnWindowMs = 600_000
const busySecondsAllowed = 300
const refollowsAllowed = 60
const freezeMs = 600_000

/** How often this device has lately begun to follow bodies, and when that was more than allowed. */
export interface Churn {
  /** The seconds (since 1970) in which a body was followed at the user's request. */
  readonly busySeconds: readonly number[]
  /** The times when a body was followed that had only just been dropped, in epoch milliseconds. */
  readonly refollows: readonly number[]
  /** The numbers at each moment when the limit was exceeded. */
  readonly trips: readonly { readonly busySeconds: number; readonly refollows: number }[]
  /**
   * The set must not change before this time. After the second excess it never may again in this
   * page.
   */
  readonly frozenUntil: number
}

export const noChurn: Churn = { busySeconds: [], refollows: [], trips: [], frozenUntil: 0 }

export const isFrozen = ({ frozenUntil }: Churn, now: number): boolean => now < frozenUntil

/** The record with one more followed body. */
export const churnGuard = (
  churn: Churn,
  { at, extra, again }: { readonly at: number; readonly extra: boolean; readonly again: boolean },
): Churn => {
  if (isFrozen(churn, at)) return churn
  const second = Math.floor(at / 1000)
  const isNewSecond = !extra && churn.busySeconds.at(-1) !== second
  const busySeconds = [...churn.busySeconds, ...(isNewSecond ? [second] : [])].filter(
    each => each * 1000 > at - churnWindowMs,
  )
  const refollows = [...churn.refollows, ...(again ? [at] : [])].filter(
    each => each > at - churnWindowMs,
  )
  if (busySeconds.length <= busySecondsAllowed && refollows.length <= refollowsAllowed) {
    return { ...churn, busySeconds, refollows }
  }
  const trip = { busySeconds: busySeconds.length, refollows: refollows.length }
  const frozenUntil = churn.trips.length === 0 ? at + freezeMs : Number.POSITIVE_INFINITY
  return { busySeconds: [], refollows: [], trips: [...churn.trips, trip], frozenUntil }
}

// Reading

interface BodyRows<Row> {
  readonly rows: readonly Row[]
  /**
   * True when there are no rows, and it is unknown whether the note is empty or just isn't on this
   * device.
   */
  readonly bodyUnknown: boolean
}

/**
 * Reads a body from the device, and waits for the server only if the device has nothing of it.
 * `arrives` follows the body and returns whether it came in time.
 */
export const loadBodyRows = async <Row>(
  readRows: () => Promise<readonly Row[]>,
  arrives: () => Promise<boolean>,
  wasCreatedHere: () => Promise<boolean>,
): Promise<BodyRows<Row>> => {
  const found = await readRows()
  if (found.length > 0) {
    arrives().catch(() => {})
    return { rows: found, bodyUnknown: false }
  }
  const arrived = await arrives()
  const rows = await readRows()
  const bodyUnknown = !arrived && rows.length === 0 && !(await wasCreatedHere())
  return { rows, bodyUnknown }
}

/** Whether the device has the whole body. */
export const bodySettled = async (
  arrives: () => Promise<boolean>,
  wasCreatedHere: () => Promise<boolean>,
): Promise<boolean> => (await arrives()) || wasCreatedHere()
