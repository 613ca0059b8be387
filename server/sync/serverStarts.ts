/**
 * A server that was restored from a backup has lost what came after it, and devices still have that. The
 * numbers of operations don't tell: with a clock that is behind they are given twice. So each start of a
 * server has a random id, which is stored with its first operation, and devices name the last ones they know.
 */
import { perStore, type Store } from "../store/openStore.ts"
import type { ServerStart } from "../store/rowStore.ts"

/** Backups are rarely older than that many starts; then devices send more than was lost. */
const mostTold = 16

/** All starts of this database, this one included. The first stands for those before there were ids. */
const startsOf = perStore((store): readonly ServerStart[] => {
  const earlier = store.db
    .prepare<[string], ServerStart>(
      "SELECT id, after FROM server_starts WHERE id <> ? ORDER BY after",
    )
    .all(store.start.id)
  return [{ id: store.databaseId.slice(0, 8), after: 0 }, ...earlier, store.start]
})

/** What devices keep, and name when they come back. It differs after each start. */
export const startsToTell = perStore((store): string => {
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

/** Up to where the operations of the device are those of this server. */
const lastInCommon = (
  store: Store,
  lastOfDevice: number,
  known: readonly ServerStart[],
): number => {
  // A device that has yet to hear of starts.
  if (known.length === 0) return lastKnown(store).get(lastOfDevice) ?? 0
  const starts = startsOf(store)
  const placeOf = ({ id }: ServerStart) => starts.findIndex(start => start.id === id)
  const last = known.findLastIndex(start => placeOf(start) >= 0)
  if (last < 0) return 0
  const next = [known[last + 1], starts[placeOf(known[last]!) + 1]]
  return Math.min(...next.map(start => start?.after ?? Number.POSITIVE_INFINITY))
}

/** The last operation that a device names; 0 for what no server can have told it. */
const lastOpOf = (known: string): number => {
  const op = Number.parseInt(known, 10)
  return Number.isSafeInteger(op) ? op : 0
}

/**
 * Answers the last operation that both know; null when the device is ahead in nothing. `known` is the last
 * operation of the device, and behind a dot what it was told of the starts.
 */
export const findLoss = (store: Store, known: string): number | null => {
  const [, ...starts] = known.split(".")
  const lastOfDevice = lastOpOf(known)
  if (lastOfDevice === 0) return null
  const last = lastInCommon(store, lastOfDevice, starts.map(readStart))
  return lastOfDevice <= last ? null : last
}

/** For a device that goes on here, which mustn't meet a number again that it knows from before the loss. */
export const restoredFrom = (store: Store, known: string): number | null => {
  const last = findLoss(store, known)
  if (last !== null) store.passOver(lastOpOf(known))
  return last
}
