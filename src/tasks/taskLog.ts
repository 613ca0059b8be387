/** The log of tasks on this device: which occurrences of repeating tasks were done or skipped, and when. */
import { useSyncExternalStore } from "react"
import { dataStore, queuedSql } from "#data/store/dataStore.ts"
import { currentSpaceId, watchTable } from "#data/sync/syncDatabase.ts"
import { taskLogIdFor } from "#exchange/deterministicIds.ts"
import { useToday } from "#model/dates/useToday.ts"
import { taskRepeatProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { normalizeRepeatRule, type RepeatRule } from "#model/tasks/repeatRules.ts"
import {
  compareTexts,
  doneLogEntry,
  isTaskClosed,
  type TaskLogChange,
  type TaskLogEntry,
  taskDateOf,
} from "#model/tasks/taskModel.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { sameValue } from "#shared/lib/sameValue.ts"

type Entries = readonly TaskLogEntry[]

export const taskLogStore = createStateStore<{ readonly entries: Entries }>({ entries: [] })

const setEntries = (entries: Entries): void => taskLogStore.setState({ entries })

const without = (entries: Entries, id: string): Entries => entries.filter(entry => entry.id !== id)

/** Changes that are shown but not written yet, by the id of the entry. Null for an entry that was removed. */
const unwritten = new Map<string, TaskLogEntry | null>()

const show = (id: string, entry: TaskLogEntry | null): void => {
  const others = without(taskLogStore.getState().entries, id)
  setEntries(entry ? [...others, entry] : others)
}

// Reading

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

/** The log entries of a merged task count for the task into which it was merged. */
const mapLogRedirects = (entries: Entries, redirects: ReadonlyMap<string, string>): Entries => {
  if (!redirects.size) return entries
  let isMapped = false
  const mapped = entries.map(entry => {
    const taskId = resolveRedirect(entry.taskId, redirects)
    if (taskId === entry.taskId) return entry
    isMapped = true
    return { ...entry, taskId }
  })
  return isMapped ? mapped : entries
}

let latest = {
  entries: [] as Entries,
  redirects: outlineStore.getState().redirects as ReadonlyMap<string, string>,
  mapped: [] as Entries,
  byTask: new Map<string, TaskLogEntry[]>(),
}

/** The log by tasks. It is computed once for all rows that ask. */
const currentLog = (): typeof latest => {
  const { entries } = taskLogStore.getState()
  const { redirects } = outlineStore.getState()
  if (latest.entries !== entries || latest.redirects !== redirects) {
    const mapped = mapLogRedirects(entries, redirects)
    const isSame = mapped === latest.mapped
    const byTask = isSame ? latest.byTask : groupBy(mapped, ({ taskId }) => taskId)
    latest = { entries, redirects, mapped, byTask }
  }
  return latest
}

/** All entries, with the tasks for which they count now. */
const currentTaskLog = (): Entries => currentLog().mapped

export const logOfTask = (taskId: string): Entries => currentLog().byTask.get(taskId) ?? []

export const doneOccurrenceCount = (taskId: string): number =>
  logOfTask(taskId).filter(({ action }) => action === "done").length

const followLog = (listener: () => void): (() => void) => {
  const ends = [
    taskLogStore.subscribe(listener),
    outlineStore.subscribe((state, before) => {
      if (state.redirects !== before.redirects) listener()
    }),
  ]
  return () => {
    for (const end of ends) end()
  }
}

export const useTaskLog = (): Entries => useSyncExternalStore(followLog, currentTaskLog)

// Occurrences

type Task = Pick<ObjectRecord, "id" | "properties">

export const repeatRuleOf = ({ properties }: Pick<ObjectRecord, "properties">): RepeatRule | null =>
  normalizeRepeatRule(properties[taskRepeatProperty.id])

export const hasRepeatRule = (task: Task): boolean => repeatRuleOf(task) !== null

/** The log entry by which an open repeating task counts as done on the day. */
export const occurrenceDoneOn = (task: Task, day: string): TaskLogEntry | null =>
  hasRepeatRule(task) && !isTaskClosed(task) ? doneLogEntry(logOfTask(task.id), task.id, day) : null

/** The last occurrence of a closed task. Its date has stayed on that day. */
export const lastOfSeries = (task: Task): TaskLogEntry | null => {
  if (!hasRepeatRule(task) || !isTaskClosed(task)) return null
  const date = taskDateOf(task)
  const onItsDay = logOfTask(task.id).filter(
    ({ day, at }) => day === (date?.day ?? at.slice(0, 10)),
  )
  return onItsDay.sort((a, b) => compareTexts(a.at, b.at)).at(-1) ?? null
}

/** Whether the task was done on the given day, or today. */
export const useOccurrenceDone = (
  task: Task | null | undefined,
  day?: string,
): TaskLogEntry | null => {
  const today = useToday()
  const occurrence = () => (task ? occurrenceDoneOn(task, day ?? today) : null)
  return useSyncExternalStore(followLog, occurrence)
}

// Writing

/**
 * The id for a new entry. Two offline devices that tick the same occurrence make the same id, so that
 * it counts once and can be unticked at once. If a day comes round again, it gets another id.
 */
export const newLogId = (taskId: string, day: string): string => {
  const taken = new Set(taskLogStore.getState().entries.map(({ id }) => id))
  const idOf = (n: number) => taskLogIdFor(currentSpaceId(), taskId, day, n)
  let n = 0
  while (taken.has(idOf(n))) n++
  return idOf(n)
}

/**
 * Changes the log on the screen at once. `write` has to store the entry together with the task, and
 * resolves to whether it could. If not, the log changes back.
 */
export const changeTaskLog = async (
  change: TaskLogChange,
  write: (change: TaskLogChange) => Promise<boolean>,
): Promise<boolean> => {
  const { id } = change.entry
  const before = taskLogStore.getState().entries.find(entry => entry.id === id) ?? null
  const after = change.adds ? change.entry : null
  unwritten.set(id, after)
  show(id, after)
  let isWritten = false
  try {
    isWritten = await write(change)
  } finally {
    if (!isWritten) show(id, before)
    if (unwritten.get(id) === after) unwritten.delete(id)
  }
  return isWritten
}

export const writeLogOnly = async (change: TaskLogChange): Promise<boolean> => {
  await dataStore.updateObjects({ objects: [], log: [change] })
  return true
}
