import { randomUUID } from "node:crypto"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"

export const lastOp = perStore(({ db }) =>
  db.prepare<[], number | null>("SELECT max(op_id) FROM ops").pluck(),
)

const lastKnown = perStore(({ db }) =>
  db.prepare<[number], number | null>("SELECT max(op_id) FROM ops WHERE op_id <= ?").pluck(),
)

/**
 * A server that was restored from a backup has lost what came after it, and devices still have that.
 * Answers the last operation that both know; null when the device is ahead in nothing.
 */
export const restoredFrom = (store: Store, lastOfDevice: number): number | null => {
  if (lastOfDevice === 0) return null
  const last = lastKnown(store).get(lastOfDevice) ?? 0
  return last === lastOfDevice ? null : last
}

/** Names this start of the server: whoever meets a new one asks which files it lacks. */
export const startOf = perStore(() => randomUUID())
