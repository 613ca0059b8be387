/** Reports on an import to its owner: its progress, and the notes that were renamed. */
import type { ImportProgress } from "#exchange/importSources.ts"
import type { ReadStore } from "./readStore.ts"
import type { Ask } from "./serverCalls.ts"

export type ImportReport = Readonly<Record<string, unknown>>

/** The shortest time between two reports. Devices needn't hear of every note. */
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

/** The most renamed notes in a report, which is synced to each device. */
const mostListed = 5000

interface RenamedNotes {
  readonly renamed: { readonly from: string; readonly to: string }[]
  renamedCount: number
}

/**
 * Collects the notes of an import that got another title because theirs was taken. It compares the stored
 * titles at the end, since the import can have been interrupted.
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
