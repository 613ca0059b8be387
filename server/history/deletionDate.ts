/**
 * The date by which old data are deleted for good. It trails the server's clock, which can be years ahead for
 * a moment, as after a start without a battery.
 */
import { dayMs } from "#model/dates/dayMath.ts"
import { perStore, type Store } from "../store/openStore.ts"

const dateKey = "deletion_date"

/** How much faster than the server's own time the date may pass, to catch up with a time without a server. */
const fastest = 30

const statements = perStore(({ db }) => ({
  // A database from before has the date of its last edit.
  known: db
    .prepare<[string], string | null>(
      `SELECT coalesce((SELECT value FROM meta WHERE key = ?), (SELECT max(ended_at) FROM history_points))`,
    )
    .pluck(),
  keep: db.prepare<[string, string]>("INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)"),
}))

interface Reached {
  date: number
  /** The date as the database has it. */
  kept: number
  uptime: number | null
}

const reachedBy = perStore((store): Reached => {
  const date = Date.parse(statements(store).known.get(dateKey) ?? "") || Date.now()
  return { date, kept: date, uptime: null }
})

/** `uptime` is a time in milliseconds that passes evenly, whatever the clock does. */
export const deletionDate = (
  store: Store,
  now: number = Date.now(),
  uptime: number = performance.now(),
): Date => {
  const reached = reachedBy(store)
  const passed = (uptime - (reached.uptime ?? uptime)) * fastest
  reached.date = Math.min(now, reached.date + passed)
  reached.uptime = uptime
  // Not more often, since each time writes to the disk.
  if (Math.abs(reached.date - reached.kept) > dayMs) {
    reached.kept = reached.date
    statements(store).keep.run(dateKey, new Date(reached.date).toISOString())
  }
  return new Date(reached.date)
}
