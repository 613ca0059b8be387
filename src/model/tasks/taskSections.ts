/** The lists of tasks that the tasks page, the journal and the sidebar show. */
import { groupBy } from "#shared/lib/groupBy.ts"
import { taskDateProperty, taskStatusProperty } from "../objects/builtinProperties.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { compareNamesZh } from "../titles/titleKeys.ts"
import {
  compareTasks,
  compareTexts,
  completedText,
  daysLate,
  doneEntriesOn,
  isCompletedOn,
  isInboxTask,
  isLate,
  isOverdue,
  isPlannedOn,
  isTaskClosed,
  occurrenceDoneEntry,
  sortTasks,
  type TaskLogEntry,
  type TaskQuadrant,
  taskDateOf,
  taskDeadlineOf,
  taskGroupOf,
  taskQuadrantOf,
  taskRelatedIds,
  taskStatusOf,
} from "./taskModel.ts"

export const taskSections = [
  "inbox",
  "today",
  "upcoming",
  "quadrant",
  "next",
  "waiting",
  "someday",
  "context",
  "done",
  "all",
] as const

export type TaskSection = (typeof taskSections)[number]

type Tasks = readonly ObjectRecord[]

/** The properties that put a new task into a section. */
export const sectionDefaults = (section: TaskSection, day: string): Record<string, unknown> => {
  if (section === "today") return { [taskDateProperty.id]: day }
  if (section === "next" || section === "waiting" || section === "someday") {
    return { [taskStatusProperty.id]: [section] }
  }
  return {}
}

/** The order of tasks that were done in the same minute. */
const compareTicked = (a: ObjectRecord, b: ObjectRecord): number => a.lastUpdated - b.lastUpdated

export interface TodayBuckets {
  readonly overdue: Tasks
  readonly late: Tasks
  readonly doing: Tasks
  readonly today: Tasks
  readonly done: Tasks
}

/** Puts each task that concerns the day into the first bucket that fits. */
export const todayBuckets = (
  tasks: Tasks,
  day: string,
  entries: readonly TaskLogEntry[],
): TodayBuckets => {
  const doneOnDay = doneEntriesOn(entries, day)
  const done: { task: ObjectRecord; at: string }[] = []
  const buckets = {
    overdue: [] as ObjectRecord[],
    doing: [] as ObjectRecord[],
    today: [] as ObjectRecord[],
    late: [] as ObjectRecord[],
  }
  for (const task of tasks) {
    // A repeating task that was done today is open again, with its next date.
    const entry = occurrenceDoneEntry(task, doneOnDay, day)
    if (entry) done.push({ task, at: entry.at })
    else if (isCompletedOn(task, day)) done.push({ task, at: completedText(task) })
    else if (isOverdue(task, day)) buckets.overdue.push(task)
    else if (taskStatusOf(task) === "doing") buckets.doing.push(task)
    else if (isPlannedOn(task, day)) buckets.today.push(task)
    else if (isLate(task, day)) buckets.late.push(task)
  }
  return {
    overdue: sortTasks(buckets.overdue),
    late: buckets.late.sort((a, b) => daysLate(a, day) - daysLate(b, day) || compareTasks(a, b)),
    doing: sortTasks(buckets.doing),
    today: sortTasks(buckets.today),
    done: done
      .sort((a, b) => compareTexts(b.at, a.at) || compareTicked(b.task, a.task))
      .map(({ task }) => task),
  }
}

/** How many days back late tasks are shown. The first is the usual. */
export const lateWindows = ["7", "3", "all"] as const

export type LateWindow = (typeof lateWindows)[number]

export const lateWindowFilter = (
  late: Tasks,
  day: string,
  window: LateWindow,
): { shown: Tasks; earlier: number } => {
  if (window === "all") return { shown: late, earlier: 0 }
  const shown = late.filter(task => daysLate(task, day) <= Number(window))
  return { shown, earlier: late.length - shown.length }
}

/** How many tasks are still to be done today. */
export const todayCount = (
  buckets: Omit<TodayBuckets, "done">,
  day?: string,
  window: LateWindow = "all",
): number => {
  const late = day ? lateWindowFilter(buckets.late, day, window).shown : buckets.late
  return buckets.overdue.length + buckets.doing.length + buckets.today.length + late.length
}

/** The earliest coming day of a task's date and deadline. */
const upcomingDay = (task: ObjectRecord, today: string): string | undefined => {
  if (isTaskClosed(task) || isOverdue(task, today) || isLate(task, today)) return undefined
  const deadline = taskDeadlineOf(task)
  if (taskGroupOf(task) === "blocked" && !deadline) return undefined
  return [taskDateOf(task)?.day, deadline?.day]
    .filter(day => day !== undefined)
    .filter(day => day > today)
    .sort()[0]
}

/** The coming days that have tasks. */
export const upcomingGroups = (tasks: Tasks, today: string): { day: string; tasks: Tasks }[] =>
  [...groupBy(tasks, task => upcomingDay(task, today))]
    .flatMap(([day, group]) => (day === undefined ? [] : [{ day, tasks: sortTasks(group) }]))
    .sort((a, b) => compareTexts(a.day, b.day))

/** The tasks of a section in its order; `today` and `upcoming` have functions of their own. */
export const tasksForView = (tasks: Tasks, section: TaskSection): ObjectRecord[] => {
  switch (section) {
    case "inbox":
      return tasks.filter(isInboxTask).sort((a, b) => b.createdAt - a.createdAt)
    case "next":
    case "waiting":
    case "someday":
      return sortTasks(tasks.filter(task => taskStatusOf(task) === section))
    case "done":
      return tasks
        .filter(isTaskClosed)
        .sort((a, b) => compareTexts(completedText(b), completedText(a)) || compareTicked(b, a))
    case "quadrant":
      return sortTasks(
        tasks.filter(task => !isTaskClosed(task) && taskStatusOf(task) !== "someday"),
      )
    case "context":
      return sortTasks(tasks.filter(task => !isTaskClosed(task)))
    default:
      return [...tasks].sort(
        (a, b) => Number(isTaskClosed(a)) - Number(isTaskClosed(b)) || compareTasks(a, b),
      )
  }
}

/** The badge of a section; null for a section without one. */
export const sectionCount = (
  tasks: Tasks,
  section: TaskSection,
  day: string,
  log: readonly TaskLogEntry[],
): number | null => {
  switch (section) {
    case "today":
      return todayCount(todayBuckets(tasks, day, log))
    case "upcoming":
      return upcomingGroups(tasks, day).reduce((sum, group) => sum + group.tasks.length, 0)
    case "inbox":
    case "next":
    case "waiting":
    case "someday":
      return tasksForView(tasks, section).length
    default:
      return null
  }
}

/** The tasks of a day: the open ones planned for it, and those completed on it. */
export const dayPlan = (tasks: Tasks, day: string): { planned: Tasks; done: Tasks } => ({
  planned: sortTasks(tasks.filter(task => isPlannedOn(task, day))),
  done: tasks
    .filter(task => isCompletedOn(task, day))
    .sort((a, b) => compareTexts(completedText(a), completedText(b)) || compareTicked(a, b)),
})

export const quadrantCells = (
  tasks: Tasks,
): { cells: Record<TaskQuadrant, Tasks>; unsorted: Tasks } => {
  const sorted = tasksForView(tasks, "quadrant")
  const inCell = (quadrant: TaskQuadrant | null) =>
    sorted.filter(task => taskQuadrantOf(task) === quadrant)
  return {
    cells: { q1: inCell("q1"), q2: inCell("q2"), q3: inCell("q3"), q4: inCell("q4") },
    unsorted: inCell(null),
  }
}

/** The open tasks by the live object that they relate to. Those without one come last, under null. */
export const contextGroups = (
  tasks: Tasks,
  objects: ReadonlyMap<string, ObjectRecord>,
): { id: string | null; tasks: Tasks }[] => {
  const relations = tasksForView(tasks, "context").flatMap(task => {
    const related = taskRelatedIds(task).filter(id => {
      const object = objects.get(id)
      return object !== undefined && isLive(object)
    })
    return (related.length > 0 ? related : [null]).map(id => ({ id, task }))
  })
  const titleOf = (id: string) => objects.get(id)?.title ?? ""
  return [...groupBy(relations, ({ id }) => id)]
    .sort(([a], [b]) => {
      if (a === null || b === null) return Number(a === null) - Number(b === null)
      return compareNamesZh(titleOf(a), titleOf(b))
    })
    .map(([id, group]) => ({ id, tasks: group.map(({ task }) => task) }))
}

export const tasksRelatedTo = (tasks: Tasks, objectId: string): ObjectRecord[] =>
  tasks.filter(task => taskRelatedIds(task).includes(objectId))

/** The indexes of the marks that one press changes: all if all are set, else those that aren't set yet. */
export const toggleTargets = (flags: readonly boolean[]): number[] => {
  const allSet = flags.every(Boolean)
  return flags.flatMap((isSet, position) => (allSet || !isSet ? [position] : []))
}
