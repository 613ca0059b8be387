import { createListeners } from "#shared/lib/listeners.ts"
import type { Store } from "../store/openStore.ts"

/**
 * After its uploads a device asks for a number and takes no rows until a checkpoint carries that
 * number or a higher one: such a checkpoint holds what it uploaded. Uploads are applied before
 * they are answered, so one rising number for the whole server is enough.
 */
export interface WriteCheckpoints {
  current(): number
  next(): number
  onNext(listener: () => void): () => void
}

export const createWriteCheckpoints = (store: Store): WriteCheckpoints => {
  const listeners = createListeners()
  const read = store.db
    .prepare<[], number | null>(
      "SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'write_checkpoint'",
    )
    .pluck()
  const write = store.db.prepare(
    "INSERT OR REPLACE INTO meta (key, value) VALUES ('write_checkpoint', ?)",
  )
  let current = read.get() ?? 0
  return {
    current: () => current,
    next: () => {
      // Not below the clock: devices may remember numbers of a server that was set up afresh.
      const next = Math.max(current + 1, Date.now())
      write.run(String(next))
      current = next
      listeners.tell()
      return next
    },
    onNext: listeners.add,
  }
}
