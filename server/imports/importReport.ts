/** Reports on an import to its owner: its progress, and the notes that were renamed. */
import type { ImportProgress } from "#exchange/importSources.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { ImportProblem } from "./noteSources.ts"
import type { ReadStore } from "./readStore.ts"
import type { Ask } from "./serverCalls.ts"

export type ImportReport = Readonly<Record<string, unknown>>

/** In characters. A thousand names that are as long as books would be a report that nobody can take in. */
const longestName = 200

/** A copy, since parts of a text keep all of it in memory. */
const shortName = (name: string): string =>
  name.length > longestName
    ? structuredClone(`${name.slice(0, longestName / 2)}…${name.slice(-longestName / 2)}`)
    : name

/** The same report with the middle of long names left out. */
export const withShortNames = <Value>(value: Value): Value => {
  if (typeof value === "string") return shortName(value) as Value
  if (Array.isArray(value)) return value.map(withShortNames) as Value
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, withShortNames(member)]),
  ) as Value
}

/** The most entries of a list in the report, which is synced to each device at every step. */
export const mostListed = 1000

/** Counts all problems, and lists the first ones of each kind. */
export const listProblems = (problems: readonly ImportProblem[]) => {
  const problemCounts: Record<string, number> = {}
  const places = problems.map(problem => {
    const place = (problemCounts[problem.code] ?? 0) + 1
    problemCounts[problem.code] = place
    return { problem, place }
  })
  const first = places.sort((a, b) => a.place - b.place).slice(0, mostListed)
  return {
    problems: first.map(({ problem }) => problem),
    problemCounts,
    problemCount: problems.length,
  }
}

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
const mostRenamed = 5000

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
    if (found.renamed.length < mostRenamed) found.renamed.push({ from, to })
    found.renamedCount++
  }
  return { add, found }
}
