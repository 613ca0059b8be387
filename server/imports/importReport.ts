/** What the owner of an import hears of it: how far it is, and what became of the notes. */
import type { ImportProgress } from "#exchange/importSources.ts"
import type { Ask } from "./importDesk.ts"
import type { ReadStore } from "./readStore.ts"

export type ImportReport = Readonly<Record<string, unknown>>

/** Devices needn't hear of every single note. */
const pauseMs = 700

export const progressTeller = (ask: Ask) => {
  let progress: ImportProgress = {}
  let toldAt = 0
  return async (change: ImportProgress, isLast = false): Promise<void> => {
    progress = { ...progress, ...change }
    if (!isLast && Date.now() - toldAt < pauseMs) return
    toldAt = Date.now()
    await ask("tell", progress)
  }
}

/** As many as anybody looks through. Each device has them all. */
const mostListed = 5000

interface RenamedNotes {
  readonly renamed: { readonly from: string; readonly to: string }[]
  renamedCount: number
}

/**
 * Collects the notes of an import whose titles were taken. It looks at what is there in the end, since
 * the server may have ended in between.
 */
export const collectRenamed = (store: ReadStore, jobId: string, homeId: string | null = null) => {
  const found: RenamedNotes = { renamed: [], renamedCount: 0 }
  const add = (id: string, from: string): void => {
    const note = store.readRow("objects", id)
    const to = String(note?.title)
    if (!note || to === from || (note.import_job_id !== jobId && id !== homeId)) return
    if (found.renamed.length < mostListed) found.renamed.push({ from, to })
    found.renamedCount++
  }
  return { add, found }
}
