/**
 * Which note bodies this device follows. The service refuses a device that follows too many, and
 * every change of the set makes it start its stream anew, so both are kept within bounds.
 */

/** Above `soft`, bodies are released down to `target`; at `hard` nothing new is followed at all. */
export const bodyLimits = { soft: 500, hard: 600, target: 450 } as const

/** A body that was released so recently isn't fetched again unless the user asks for it. */
export const recentReleaseMs = 600_000

// Eviction

interface HeldBodies {
  /** Followed since an earlier page and not used in this one, in the order to release them. */
  readonly carried: Iterable<string>
  /** Used in this page; `lastUsed` in epoch milliseconds. */
  readonly used: Iterable<readonly [id: string, body: { readonly lastUsed: number }]>
  readonly isShown: (id: string) => boolean
  /** Releasing a loaded note costs a download later, but nothing at this moment. */
  readonly isLoaded: (id: string) => boolean
}

/** The bodies to release so that `target` remain. What is on screen stays, whatever the count. */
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

// Churn

export const churnWindowMs = 600_000
const busySecondsAllowed = 300
const refollowsAllowed = 60
const freezeMs = 600_000

/** When bodies were followed lately, and whether that has become too much. */
export interface Churn {
  /** Whole seconds of the epoch in which something the user asked for was followed. */
  readonly busySeconds: readonly number[]
  /** When a body was followed that had just been released; epoch milliseconds. */
  readonly refollows: readonly number[]
  /** Each time that it became too much, with the figures of that moment. */
  readonly trips: readonly { readonly busySeconds: number; readonly refollows: number }[]
  /** Nothing is followed or released before this time; for ever after the second trip. */
  readonly frozenUntil: number
}

export const noChurn: Churn = { busySeconds: [], refollows: [], trips: [], frozenUntil: 0 }

export const isFrozen = ({ frozenUntil }: Churn, now: number): boolean => now < frozenUntil

/** The state after one more body was followed. */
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
  /** No rows, and no way to tell an empty note from one that isn't on this device. */
  readonly bodyUnknown: boolean
}

/**
 * Reads a body from the device, and waits for it only when nothing of it is there. `arrives`
 * follows the body and tells whether it came in time.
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

/** Whether the device has all of a body. */
export const bodySettled = async (
  arrives: () => Promise<boolean>,
  wasCreatedHere: () => Promise<boolean>,
): Promise<boolean> => (await arrives()) || wasCreatedHere()
