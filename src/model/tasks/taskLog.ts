import { compareTexts } from "./taskModel.ts"

/** One occurrence of a repeating task that was done or skipped. */
export interface TaskLogEntry {
  readonly id: string
  readonly taskId: string
  /** The day for which the occurrence was planned. */
  readonly day: string
  readonly action: "done" | "skip"
  /** When it happened, as the text of day and time in the user's zone. */
  readonly at: string
}

/** The completions that belong to a day: those planned for it and those made on it. */
export const doneEntriesOn = (entries: readonly TaskLogEntry[], day: string): TaskLogEntry[] =>
  entries.filter(
    entry => entry.action === "done" && (entry.day === day || entry.at.startsWith(day)),
  )

/** The latest completion of a task that belongs to a day. */
export const doneLogEntry = (
  entries: readonly TaskLogEntry[],
  taskId: string,
  day: string,
): TaskLogEntry | null =>
  doneEntriesOn(
    entries.filter(entry => entry.taskId === taskId),
    day,
  )
    .sort((a, b) => compareTexts(a.at, b.at))
    .at(-1) ?? null
