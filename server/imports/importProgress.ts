/*
 * Merges changes of an import's progress and limits how often they are told.
 */
import type { ImportProgress } from "#exchange/importSources.ts"
import type { Ask } from "./importDesk.ts"

/** Devices needn't hear of every single note. */
const pauseMs = 700

export const progressTeller = (ask: Ask) => {
  let progress: ImportProgress = {}
  let toldAt = 0
  return async (change: ImportProgress, isLast = false): Promise<void> => {
    progress = { ...progress, ...change }
    // Skipped changes stay in `progress` and go out with the next telling.
    if (!isLast && Date.now() - toldAt < pauseMs) return
    toldAt = Date.now()
    await ask("tell", progress)
  }
}
