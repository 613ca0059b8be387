/** What happened on a day or in a period: tasks that were done, notes that were written. */
import { dayMs, type PeriodKey, periodKeysOf } from "#model/dates/dayMath.ts"
import { dayOfTime, onTimeZoneChange } from "#model/dates/timeZone.ts"
import { dayActivityOf } from "#model/objects/builtinClasses.ts"
import { groupIn, groupObjects, type Objects } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { iterationDays } from "#model/objects/propertyValues.ts"
import {
  compareTexts,
  isTaskClosed,
  liveTasks,
  type TaskLogEntry,
  taskCompletedOf,
} from "#model/tasks/taskModel.ts"
import { dayPlan } from "#model/tasks/taskSections.ts"
import { groupBy } from "#shared/lib/groupBy.ts"

/** On which days of the user's clock a note was made, changed and worked on again. */
interface NoteDays {
  readonly created: string
  readonly updated: string
  readonly iterated: readonly string[]
}

let known = new WeakMap<ObjectRecord, NoteDays>()

onTimeZoneChange(() => {
  known = new WeakMap()
})

const readDays = (object: ObjectRecord): NoteDays => {
  let days = known.get(object)
  if (!days) {
    days = {
      created: dayOfTime(object.createdAt),
      updated: dayOfTime(object.lastUpdated),
      iterated: iterationDays(object.properties),
    }
    known.set(object, days)
  }
  return days
}

/** Null for what is no activity: deleted notes, daily notes, tasks and templates. */
const noteDaysOf = (object: ObjectRecord): NoteDays | null =>
  isLive(object) && dayActivityOf(object.objectClassId) ? readDays(object) : null

/** By `kind day`, such as "created 2026-03-05". */
export const notesByDay = groupObjects(
  object => {
    const days = noteDaysOf(object)
    if (!days) return []
    const { created, updated, iterated } = days
    return [`created ${created}`, `updated ${updated}`, ...iterated.map(day => `iterated ${day}`)]
  },
  // Another time zone has other days.
  () => known,
)

/** A closed task, or one logged occurrence of a task that repeats. */
export interface DoneItem {
  readonly task: ObjectRecord
  readonly entry?: TaskLogEntry
}

/** Compares as text; empty for a task that was closed at an unknown time. */
const doneItemTime = ({ task, entry }: DoneItem): string => {
  if (entry) return entry.at
  const completed = taskCompletedOf(task)
  return completed ? `${completed.day}T${completed.time ?? ""}` : ""
}

/**
 * Adds the occurrences to the closed tasks, the earliest first. Those of deleted tasks are left out.
 * The last occurrence of a series closes the task, and is one completion.
 */
const mergeDoneItems = (
  items: readonly DoneItem[],
  tasks: Iterable<ObjectRecord>,
  entries: readonly TaskLogEntry[],
): DoneItem[] => {
  const byId = new Map(Array.from(tasks, task => [task.id, task]))
  const logged = entries.flatMap(entry => {
    const task = byId.get(entry.taskId)
    return task ? [{ task, entry }] : []
  })
  const doneKey = (taskId: string, day = "") => `${taskId} ${day}`
  const doneHere = new Set(
    logged
      .filter(({ entry }) => entry.action === "done")
      .map(({ entry }) => doneKey(entry.taskId, entry.at.slice(0, 10))),
  )
  const closed = items.filter(
    ({ task }) => !doneHere.has(doneKey(task.id, taskCompletedOf(task)?.day)),
  )
  return [...closed, ...logged].sort((a, b) => compareTexts(doneItemTime(a), doneItemTime(b)))
}

interface DayNotes {
  readonly iterated: readonly ObjectRecord[]
  readonly created: readonly ObjectRecord[]
  /** Without those that were created on the day. */
  readonly updated: readonly ObjectRecord[]
}

const newestFirst = (time: "createdAt" | "lastUpdated") => (a: ObjectRecord, b: ObjectRecord) =>
  b[time] - a[time]

/** In no time zone does a day begin or end further from its noon in London. */
const longestFromNoon = 1.1 * dayMs

/** Passes over the other days' notes: to sort them all would hold up the first page of a large library. */
const groupsOfDay = (day: string) => {
  const noon = Date.parse(day) + dayMs / 2
  const isOnDay = (time: number) =>
    Math.abs(time - noon) < longestFromNoon && dayOfTime(time) === day
  return groupObjects(
    object => {
      if (!isLive(object) || !dayActivityOf(object.objectClassId)) return []
      return [
        ...(isOnDay(object.createdAt) ? ["created"] : []),
        ...(isOnDay(object.lastUpdated) ? ["updated"] : []),
        ...(iterationDays(object.properties).includes(day) ? ["iterated"] : []),
      ]
    },
    () => known,
  )
}

/** As many as show beside each other. */
const mostShownDays = 4
const shownDays = new Map<string, ReturnType<typeof groupObjects>>()

const notesOn = (objects: Objects, day: string) => {
  let groups = shownDays.get(day)
  if (!groups) {
    if (shownDays.size >= mostShownDays) shownDays.clear()
    shownDays.set(day, (groups = groupsOfDay(day)))
  }
  return groups(objects)
}

/** A note may have been worked on again and be among the others too. */
export const notesOfDay = (objects: Objects, day: string): DayNotes => {
  const groups = notesOn(objects, day)
  const created = groupIn(groups, "created")
  return {
    iterated: [...groupIn(groups, "iterated").values()].sort(newestFirst("lastUpdated")),
    created: [...created.values()].sort(newestFirst("createdAt")),
    updated: [...groupIn(groups, "updated").values()]
      .filter(({ id }) => !created.has(id))
      .sort(newestFirst("lastUpdated")),
  }
}

/** The tasks that were done; an occurrence counts on the day on which it was ticked or skipped. */
export const doneOnDay = (
  tasks: readonly ObjectRecord[],
  day: string,
  entries: readonly TaskLogEntry[] = [],
): readonly DoneItem[] => {
  const closed = dayPlan(tasks, day).done.map(task => ({ task }))
  const logged = entries.filter(({ at }) => at.startsWith(day))
  return mergeDoneItems(closed, tasks, logged)
}

export interface DaySummary extends DayNotes {
  readonly done: readonly DoneItem[]
}

export interface PeriodTasks {
  /** A day, or a month of a year. */
  readonly key: string
  readonly items: readonly DoneItem[]
}

export const periodTaskGroups = (
  objects: Iterable<ObjectRecord>,
  { unit, key }: PeriodKey,
  entries: readonly TaskLogEntry[] = [],
): PeriodTasks[] => {
  const isInside = (day: string | undefined): boolean =>
    day !== undefined && periodKeysOf(day)[unit] === key
  const tasks = liveTasks(objects)
  const closed = tasks
    .filter(task => isTaskClosed(task) && isInside(taskCompletedOf(task)?.day))
    .map(task => ({ task }))
  const logged = entries.filter(({ at }) => isInside(at.slice(0, 10)))
  const items = mergeDoneItems(closed, tasks, logged)
  const keyLength = unit === "year" ? "2026-01".length : "2026-01-31".length
  return Array.from(
    groupBy(items, item => doneItemTime(item).slice(0, keyLength)),
    ([group, members]) => ({ key: group, items: members }),
  )
}

export const dayGroups = ["done", "updated"] as const

export type DayGroup = (typeof dayGroups)[number]

/** The preferred list unless it is empty. */
export const pickDayGroup = (
  summary: DaySummary,
  preferred: DayGroup | null | undefined,
): DayGroup | null =>
  preferred && summary[preferred].length > 0
    ? preferred
    : (dayGroups.find(group => summary[group].length > 0) ?? null)
