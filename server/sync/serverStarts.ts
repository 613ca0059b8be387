/**
 * Finds out what a server that was restored from a backup has lost and devices still have. The numbers of
 * operations don't tell, since they can be given twice if the clock is behind. So each run of the server
 * has a random id, which is stored with its first operation, and devices name the last runs that they
 * know.
 */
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
export const recentStarts = perStore((store): string => {
  const [first, ...others] = startsOf(store)
  return [first!, ...others.slice(-mostTold)].map(({ id, after }) => `${id}-${after}`).join(".")
})

const readStart = (text: string): ServerStart => {
  const [id = "", after] = text.split("-")
  return { id, after: Number(after) || 0 }
}

const lastKnown = perStore(({ db }) =>
  db.prepare<[number], number | null>("SELECT max(op_id) FROM ops WHERE op_id <= ?").pluck(),
)

/** The last operation that both the device and this server know. */
const lastInCommon = (
  store: Store,
  lastOfDevice: number,
  known: readonly ServerStart[],
): number => {
  // An older device doesn't name any runs.
  if (known.length === 0) return lastKnown(store).get(lastOfDevice) ?? 0
  const starts = startsOf(store)
  const placeOf = ({ id }: ServerStart) => starts.findIndex(start => start.id === id)
  const last = known.findLastIndex(start => placeOf(start) >= 0)
  if (last < 0) return 0
  const next = [known[last + 1], starts[placeOf(known[last]!) + 1]]
  return Math.min(...next.map(start => start?.after ?? Number.POSITIVE_INFINITY))
}

/** The last operation that a device names, or 0 if it can't be one. */
const lastOpOf = (known: string): number => {
  const op = Number.parseInt(known, 10)
  return Number.isSafeInteger(op) ? op : 0
}

/**
 * The last operation that the device and the server have in common. Null if the device knows nothing that
 * the server lacks. `known` is the device's last operation, and behind a dot the runs that it knows.
 */
export const findLoss = (store: Store, known: string): number | null => {
  const [, ...starts] = known.split(".")
  const lastOfDevice = lastOpOf(known)
  if (lastOfDevice === 0) return null
  const last = lastInCommon(store, lastOfDevice, starts.map(readStart))
  return lastOfDevice <= last ? null : last
}

/**
 * Like `findLoss`, for a device that goes on syncing with this server. New operations then get higher
 * numbers than those that the device knows from before the loss.
 */
export const restoredFrom = (store: Store, known: string): number | null => {
  const last = findLoss(store, known)
  if (last !== null) store.skipOpsUpTo(lastOpOf(known))
  return last
}
