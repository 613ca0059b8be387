/** What was running when the server crashed twice doesn't begin again by itself: it may be what ends the server. */
import { perStore, type Store } from "../store/openStore.ts"

const runningOf = perStore(({ db }) => {
  // This server has begun nothing yet, so the last one was running these when it crashed.
  db.exec("UPDATE running_work SET crashes = crashes + 1, is_running = 0 WHERE is_running = 1")
  db.exec(`DELETE FROM running_work WHERE id NOT IN (
    SELECT id FROM import_jobs WHERE status IN ('checking', 'importing')
    UNION ALL SELECT id FROM export_jobs WHERE status IN ('queued', 'running')
  )`)
  return {
    begin: db.prepare<[string]>(
      `INSERT INTO running_work (id, is_running, crashes) VALUES (?, 1, 0)
       ON CONFLICT (id) DO UPDATE SET is_running = 1`,
    ),
    pause: db.prepare<[string]>("UPDATE running_work SET is_running = 0 WHERE id = ?"),
    end: db.prepare<[string]>("DELETE FROM running_work WHERE id = ?"),
    pauseAll: db.prepare("UPDATE running_work SET is_running = 0 WHERE is_running = 1"),
    crashes: db.prepare<[string], number>("SELECT crashes FROM running_work WHERE id = ?").pluck(),
  }
})

/** Does work that the next server would begin again. */
export const whileRunning = async <T>(
  store: Store,
  id: string,
  work: () => Promise<T>,
): Promise<T> => {
  runningOf(store).begin.run(id)
  try {
    const result = await work()
    if (store.db.open) runningOf(store).end.run(id)
    return result
  } catch (error) {
    if (store.db.open) runningOf(store).pause.run(id)
    throw error
  }
}

/** Whether the work isn't to begin again. If its owner wants it to, it has two further tries. */
export const isGivenUp = (store: Store, id: string): boolean => {
  if ((runningOf(store).crashes.get(id) ?? 0) < 2) return false
  runningOf(store).end.run(id)
  return true
}

/** Must be called when the server ends in an orderly way. */
export const pauseRunning = (store: Store): void => {
  runningOf(store).pauseAll.run()
}
