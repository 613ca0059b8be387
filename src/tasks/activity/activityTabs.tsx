/** The tabs with tasks and activity in the section under a note. */
import { CalendarDays, CalendarRange, type LucideIcon, SquareCheck } from "lucide-react"
import { type ComponentType, type ReactNode, useMemo } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { parsePeriodKey } from "#model/dates/dayMath.ts"
import { useTimeZone } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import type { TaskLogEntry } from "#model/tasks/taskModel.ts"
import { tasksRelatedTo } from "#model/tasks/taskSections.ts"
import { useTaskLog } from "../taskLog.ts"
import { currentTasks } from "../useLiveTasks.ts"
import {
  type DoneItem,
  doneOnDay,
  notesOfDay,
  type PeriodTasks,
  periodTaskGroups,
} from "./daySummary.ts"

interface TabView {
  readonly count: number
  readonly icon: LucideIcon
  readonly label: string
  readonly body?: ReactNode
}

interface TabNote {
  readonly objectId: string
  readonly day?: string | undefined
  readonly objects: OutlineState["objects"]
}

/**
 * The module is imported on demand, which keeps the lists and their styles out of the code that
 * merely needs a tab's count and label.
 */
const RelatedTasks = lazyComponentKeepLoaded(
  async () => (await import("./NoteTasks.tsx")).RelatedTasks,
)
const PeriodTaskList = lazyComponentKeepLoaded(
  async () => (await import("./NoteTasks.tsx")).PeriodTaskList,
)
const DayActivityTabs = lazyComponentKeepLoaded(
  async () => (await import("./DayActivityTabs.tsx")).DayActivityTabs,
)

/**
 * Calls a hook although its name doesn't say so, so it must run in every render and in the same
 * order. The key on the body remounts the list for another note, which folds its closed tasks
 * again.
 */
export const relatedTasksTab = ({ objectId, objects }: TabNote): TabView => {
  const all = currentTasks(objects)
  const tasks = useMemo(() => tasksRelatedTo(all, objectId), [all, objectId])
  return {
    count: tasks.length,
    icon: SquareCheck,
    label: translate("tasks.linkTab"),
    body: <RelatedTasks key={objectId} objectId={objectId} tasks={tasks} />,
  }
}

/** The period of a note. Notes from before 22 December 2026 have it only in their title. */
const periodOf = (note: ObjectRecord | undefined) => {
  if (note?.objectClassId !== classIds.period) return null
  const { period } = note.properties
  return parsePeriodKey(typeof period === "string" ? period : note.title, { year: true })
}

/**
 * One shared array, so that notes without a period pass the same reference each time.
 */
const noGroups: readonly PeriodTasks[] = []

export const PeriodTasksTab = ({ objectId, objects }: TabNote): TabView => {
  const log = useTaskLog()
  const tasks = currentTasks(objects)
  // Without a period both are undefined. The hooks still run, and the tab comes out with a count
  // of 0 and an empty label.
  const { unit, key } = periodOf(objects.get(objectId)) ?? {}
  // Depends on the two strings and not on the object from periodOf, so an equal period in a new
  // object doesn't group the tasks again.
  const groups = useMemo(
    () => (unit && key ? periodTaskGroups(tasks, { unit, key }, log) : noGroups),
    [tasks, unit, key, log],
  )
  return {
    count: groups.reduce((sum, { items }) => sum + items.length, 0),
    icon: CalendarRange,
    label: unit ? translate(`tasks.period_${unit}`) : "",
    body: <PeriodTaskList key={objectId} groups={groups} />,
  }
}

interface DayActivityParts {
  readonly useLog: () => readonly TaskLogEntry[]
  readonly DoneRow: ComponentType<{ readonly item: DoneItem }>
}

/**
 * Takes the source of the log and the row first, and returns the function that builds the tab.
 * That function calls hooks, so it has to run in every render, with the same useLog throughout.
 */
export const dayActivityTab =
  ({ useLog, DoneRow }: DayActivityParts) =>
  ({ day, objects }: Pick<TabNote, "day" | "objects">): TabView => {
    const log = useLog()
    // The result is dropped: which notes fall on a day depends on the time zone, but notesOfDay
    // doesn't take it as an argument.
    useTimeZone()
    const tasks = currentTasks(objects)
    const done = useMemo(() => (day ? doneOnDay(tasks, day, log) : []), [tasks, day, log])
    const activity = day ? { done, ...notesOfDay(objects, day) } : null
    // New and iterated notes are not added to the count, as the body has no group for them.
    // Without a day the count is 0 and the body null.
    return {
      count: activity ? activity.done.length + activity.updated.length : 0,
      icon: CalendarDays,
      label: translate("journal.dayTab"),
      body: activity && <DayActivityTabs key={day} activity={activity} DoneRow={DoneRow} />,
    }
  }
