/** What the log of tasks says about a task: which of its occurrences were done or skipped. */
import { useSyncExternalStore } from "react"
import { taskLogStore } from "#data/objects/taskLogStore.ts"
import { currentSpaceId } from "#data/sync/syncDatabase.ts"
import { taskLogIdFor } from "#exchange/deterministicIds.ts"
import { useToday } from "#model/dates/useToday.ts"
import { taskRepeatProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { normalizeRepeatRule, type RepeatRule } from "#model/tasks/repeatRules.ts"
import {
  compareTexts,
  isTaskClosed,
  occurrenceDoneEntry,
  type TaskLogEntry,
  taskDateOf,
} from "#model/tasks/taskModel.ts"
import { groupBy } from "#shared/lib/groupBy.ts"

type Entries = readonly TaskLogEntry[]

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
  occurrenceDoneEntry(task, logOfTask(task.id), day)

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
