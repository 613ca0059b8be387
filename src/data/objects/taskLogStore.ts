/** The stored log of tasks: which occurrences of repeating tasks were done or skipped, and when. */
import { createStateStore } from "#model/store/stateStore.ts"
import type { TaskLogChange, TaskLogEntry } from "#model/tasks/taskModel.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { queuedSql } from "../store/dataStore.ts"
import { watchTable } from "../sync/syncDatabase.ts"

type Entries = readonly TaskLogEntry[]

export const taskLogStore = createStateStore<{ readonly entries: Entries }>({ entries: [] })

const setEntries = (entries: Entries): void => taskLogStore.setState({ entries })

/** Changes that are shown but not written yet, by the id of the entry. Null for an entry that was removed. */
const unwritten = new Map<string, TaskLogEntry | null>()

const show = (id: string, entry: TaskLogEntry | null): void => {
  const others = taskLogStore.getState().entries.filter(other => other.id !== id)
  setEntries(entry ? [...others, entry] : others)
}

interface LogRow {
  readonly id: string
  readonly task_id: string
  readonly day: string
  readonly action: string
  readonly at: string
}

export const loadTaskLog = async (): Promise<void> => {
  const rows = await queuedSql.rows<LogRow>("SELECT id, task_id, day, action, at FROM task_log")
  const stored = rows.flatMap(({ id, task_id: taskId, day, action, at }): TaskLogEntry[] =>
    (action === "done" || action === "skip") && !unwritten.has(id)
      ? [{ id, taskId, day, action, at }]
      : [],
  )
  const entries = [...stored, ...[...unwritten.values()].filter(entry => entry !== null)]
  // New entries draw every list of tasks again, so equal ones are ignored.
  if (!sameValue(entries, taskLogStore.getState().entries)) setEntries(entries)
}

export const watchTaskLog = (): (() => void) => watchTable("task_log", loadTaskLog)

/** Shows the change at once. The answer has to be told whether it was written; if not, it is taken back. */
export const showLogChange = ({ entry, adds }: TaskLogChange): ((isWritten: boolean) => void) => {
  const { id } = entry
  const before = taskLogStore.getState().entries.find(other => other.id === id) ?? null
  const after = adds ? entry : null
  unwritten.set(id, after)
  show(id, after)
  return isWritten => {
    if (!isWritten) show(id, before)
    if (unwritten.get(id) === after) unwritten.delete(id)
  }
}
