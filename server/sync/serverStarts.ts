/**
 * Finds out what a server that was restored from a backup has lost and devices still have. The numbers of
 * operations don't tell, since they can be given twice if the clock is behind. So each run of the server
 * has a random id, which is stored with its first operation, and devices name the last runs that they
 * know.
 */
import { createHmac, hkdfSync, timingSafeEqual } from "node:crypto"
import { perStore, type Store } from "../store/openStore.ts"
import type { ServerStart } from "../store/rowStore.ts"

/** The most runs that devices remember. If a backup is older than that, they send more than was lost. */
const mostTold = 16

/**
 * All runs of the server with this database, also the present one. The first stands for all runs before
 * they had ids.
 */
const startsOf = perStore((store): readonly ServerStart[] => {
  const earlier = store.db
    .prepare<[string], ServerStart>(
      "SELECT id, after FROM server_starts WHERE id <> ? ORDER BY after",
    )
    .all(store.start.id)
  return [{ id: store.databaseId.slice(0, 8), after: 0 }, ...earlier, store.start]
})

/** The runs that devices remember and name when they come back. It changes with each run. */
const recentStarts = perStore((store): string => {
  const [first, ...others] = startsOf(store)
  return [first!, ...others.slice(-mostTold)].map(({ id, after }) => `${id}-${after}`).join(".")
})

/**
 * How far the server has counted, with its signature, which backups can check, too. Devices name it together with
 * the last run. A number without a signature could be anybody's invention, and would spoil the order for all.
 */
const reachedKey = perStore(({ databaseId }) =>
  Buffer.from(hkdfSync("sha256", databaseId, "", "reached versions", 32)),
)

const signReached = (store: Store, version: number): string => {
  const signature = createHmac("sha256", reachedKey(store)).update(String(version)).digest("hex")
  return `-${version}-${signature.slice(0, 32)}`
}

/** Never rounded up: a stranger could name the higher number at once, and the server would take it for a loss. */
const reachedNow = (store: Store): string => signReached(store, store.firstVersion())

const lastKnown = perStore(({ db }) =>
  db.prepare<[number], number | null>("SELECT max(op_id) FROM ops WHERE op_id <= ?").pluck(),
)

const isHere = (store: Store, op: number): boolean => op <= 0 || lastKnown(store).get(op) === op

/**
 * Stands behind the runs, with the last operation that a device knew when it learned of a loss. The device
 * sends everything back, and names that operation until it has received newer ones.
 */
const returned = "returned"

/** What the server has signed for the device, or "" if it has signed nothing like that. */
const reachedIn = (store: Store, known: string): { version: number; text: string } => {
  const [text = "", digits] = /-([1-9]\d{0,14})-[\da-f]{32}(?=\.|$)/.exec(known) ?? []
  const version = Number(digits)
  const isSigned =
    text !== "" && timingSafeEqual(Buffer.from(text), Buffer.from(signReached(store, version)))
  return isSigned ? { version, text } : { version: 0, text: "" }
}

/** What a device knows: its last operation, and behind a dot the runs. */
const readKnown = (known: string) => {
  const [op = "", ...texts] = known.split(".")
  const last = Number.parseInt(op, 10)
  const starts = texts.map((text): ServerStart => {
    const [id = "", after] = text.split("-")
    return { id, after: Number(after) || 0 }
  })
  return {
    lastOp: Number.isSafeInteger(last) ? last : 0,
    starts: starts.filter(({ id }) => id !== returned),
    returnedUpTo: starts.find(({ id }) => id === returned)?.after ?? 0,
  }
}

/** The last operation before the runs of the device and of this server part. */
const lastTogether = (store: Store, known: readonly ServerStart[]): number => {
  // Pages of builds before 30 December 2026 don't name any runs.
  if (known.length === 0) return Number.POSITIVE_INFINITY
  const starts = startsOf(store)
  const placeOf = ({ id }: ServerStart) => starts.findIndex(start => start.id === id)
  const last = known.findLastIndex(start => placeOf(start) >= 0)
  if (last < 0) return 0
  const next = [known[last + 1], starts[placeOf(known[last]!) + 1]]
  return Math.min(...next.map(start => start?.after ?? Number.POSITIVE_INFINITY))
}

/**
 * The last operation that the device and the server have in common. Null if the device knows nothing that
 * the server lacks.
 */
export const findLoss = (store: Store, known: string): number | null => {
  const { lastOp, starts, returnedUpTo } = readKnown(known)
  if (lastOp === 0 || lastOp === returnedUpTo) return null
  // Within a run, operations are lost when the machine returns to a snapshot with its memory.
  const common = lastKnown(store).get(Math.min(lastOp, lastTogether(store, starts))) ?? 0
  return common < lastOp ? common : null
}

/**
 * Like `findLoss`, for a device that goes on syncing with this server. New operations then get higher
 * numbers than those that the server has given before the loss.
 */
export const restoredFrom = (store: Store, known: string): number | null => {
  const common = findLoss(store, known)
  if (common !== null) store.countOnFrom(reachedIn(store, known).version)
  return common
}

/**
 * What the device has to remember and to name next time. After a loss, requests of the same moment get the same
 * answer, by which the device knows that it has sent everything back already.
 */
export const startsToTell = (store: Store, known: string): string => {
  const { lastOp } = readKnown(known)
  const starts = recentStarts(store)
  return isHere(store, lastOp)
    ? starts + reachedNow(store)
    : `${starts}${reachedIn(store, known).text}.${returned}-${lastOp}`
}

/** What a device knew when it got its token. */
export interface KnownOps {
  readonly lastOp: number
  /** False if the server had lost that operation by then. */
  readonly wasHere: boolean
}

export const knownOps = (store: Store, known: string): KnownOps => {
  const { lastOp } = readKnown(known)
  return { lastOp, wasHere: isHere(store, lastOp) }
}

/**
 * Whether the server has lost operations since it gave the device its token. `positions` are the last
 * operations that the device has received.
 */
export const hasLostSince = (
  store: Store,
  { lastOp, wasHere }: KnownOps,
  positions: readonly number[],
): boolean => {
  const known = positions.filter(op => op > lastOp)
  return [...(wasHere ? [lastOp] : []), ...known].some(op => !isHere(store, op))
}
