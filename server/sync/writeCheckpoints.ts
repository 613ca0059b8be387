import type { Store } from "../store/openStore.ts"
import { createTopics } from "./topics.ts"

/**
 * After its uploads a device asks for a number and takes no rows until a checkpoint carries that
 * number or a higher one: such a checkpoint holds what it uploaded. Uploads are applied before
 * they are answered, so one rising number for the whole server is enough.
 */
export interface WriteCheckpoints {
  current(): number
  /** For a device of this user, whose streams hear of it. */
  next(userId: string): number
  onNext(userId: string, listener: () => void): () => void
}

/**
 * Numbers are taken from the disk this many at a time, which is one write a second. They keep so
 * close to the clock that a server restored from a backup, which only has the clock, doesn't fall
 * behind what devices remember.
 */
const reserved = 1000

export const createWriteCheckpoints = (store: Store): WriteCheckpoints => {
  const topics = createTopics()
  const read = store.db
    .prepare<[], number | null>(
      "SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'write_checkpoint'",
    )
    .pluck()
  const write = store.db.prepare(
    "INSERT OR REPLACE INTO meta (key, value) VALUES ('write_checkpoint', ?)",
  )
  /** No number above it was ever given. */
  let limit = read.get() ?? 0
  let current = limit
  return {
    current: () => current,
    next: userId => {
      // Not below the clock: devices may remember numbers of a server that was set up afresh.
      const next = Math.max(current + 1, Date.now())
      if (next > limit) {
        write.run(String(next + reserved))
        limit = next + reserved
      }
      current = next
      topics.tell(userId)
      return next
    },
    onNext: topics.listen,
  }
}
