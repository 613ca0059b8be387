/** What happened on a day or in a period: which tasks were done, and which notes were written. */
import { dayMs, type PeriodKey, periodKeysOf } from "#model/dates/dayMath.ts"
import { dayOfTime, onTimeZoneChange } from "#model/dates/timeZone.ts"
import { countsAsActivity } from "#model/objects/builtinClasses.ts"
import { taskRepeatProperty } from "#model/objects/builtinProperties.ts"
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

/** The days, by the user's clock, on which a note was made, changed and worked on again. */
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

/** Null for objects that don't count as activity: deleted notes, daily notes, tasks and templates. */
const noteDaysOf = (object: ObjectRecord): NoteDays | null =>
  isLive(object) && countsAsActivity(object.objectClassId) ? readDays(object) : null

/** The notes of each day, by keys such as "created 2026-03-05". */
export const notesByDay = groupObjects(
  object => {
    const days = noteDaysOf(object)
    if (!days) return []
    const { created, updated, iterated } = days
    return [`created ${created}`, `updated ${updated}`, ...iterated.map(day => `iterated ${day}`)]
  },
  // The groups depend on the time zone, which decides on which day a moment falls.
  () => known,
)

/** A closed task, or one done occurrence of a repeating task. */
export interface DoneItem {
  readonly task: ObjectRecord
  readonly entry?: TaskLogEntry
}

/** The time as a text that can be sorted. Empty if nobody knows when the task was closed. */
const doneItemTime = ({ task, entry }: DoneItem): string => {
  if (entry) return entry.at
  const completed = taskCompletedOf(task)
  return completed ? `${completed.day}T${completed.time ?? ""}` : ""
}

/**
 * Joins closed tasks and logged occurrences, the earliest first. Occurrences of deleted tasks are
 * skipped. The last occurrence of a series also closes the task, and counts only once.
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
  const isLogged = ({ task }: DoneItem) =>
    Boolean(task.properties[taskRepeatProperty.id]) &&
    doneHere.has(doneKey(task.id, taskCompletedOf(task)?.day))
  const closed = items.filter(item => !isLogged(item))
  return [...closed, ...logged].sort((a, b) => compareTexts(doneItemTime(a), doneItemTime(b)))
}

interface DayNotes {
  readonly iterated: readonly ObjectRecord[]
  readonly created: readonly ObjectRecord[]
  /** Doesn't include notes that were created on the same day. */
  readonly updated: readonly ObjectRecord[]
}

const newestFirst = (time: "createdAt" | "lastUpdated") => (a: ObjectRecord, b: ObjectRecord) =>
  b[time] - a[time]

/** In every time zone, a day begins and ends within this time of noon in London. */
const longestFromNoon = 1.1 * dayMs

/**
 * The notes of one day. All others are skipped quickly, since sorting them would delay the
 * first page of a large library.
 */
const groupsOfDay = (day: string) => {
  const noon = Date.parse(day) + dayMs / 2
  const isOnDay = (time: number) =>
    Math.abs(time - noon) < longestFromNoon && dayOfTime(time) === day
  return groupObjects(
    object => {
      if (!isLive(object) || !countsAsActivity(object.objectClassId)) return []
      return [
        ...(isOnDay(object.createdAt) ? ["created"] : []),
        ...(isOnDay(object.lastUpdated) ? ["updated"] : []),
        ...(iterationDays(object.properties).includes(day) ? ["iterated"] : []),
      ]
    },
    () => known,
  )
}

/** This many days can be seen beside each other. */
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

/** The notes of a day. A note that was worked on again may be in another list as well. */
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

/** The tasks that were done on a day. An occurrence counts on the day on which it was ticked or skipped. */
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
  /** A day. For a year, a month. */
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

/** The preferred list, or another one if that is empty. */
export const pickDayGroup = (
  summary: DaySummary,
  preferred: DayGroup | null | undefined,
): DayGroup | null =>
  preferred && summary[preferred].length > 0
    ? preferred
    : (dayGroups.find(group => summary[group].length > 0) ?? null)
