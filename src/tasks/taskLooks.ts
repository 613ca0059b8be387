/** The icons, colours and texts of tasks, which are the same everywhere. */
import {
  ArrowRight,
  CircleCheck,
  CircleDot,
  CircleX,
  Hourglass,
  Inbox,
  type LucideIcon,
  Telescope,
} from "lucide-react"
import { type DateValue, dateValueLastDay } from "#model/dates/dateValue.ts"
import { dayLabel } from "#model/dates/dayLabels.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskQuadrantProperty, taskStatusProperty } from "#model/objects/builtinProperties.ts"
import { optionLabel } from "#model/objects/classLabels.ts"
import { classProperties } from "#model/objects/classRegistry.ts"
import type { LabelProperty, PropertyOption } from "#model/objects/propertyKinds.ts"
import type { TaskQuadrant, TaskStatus } from "#model/tasks/taskModel.ts"

// Days

/** Such as "Tomorrow" or "Mar 5 Thu". The short form has no weekday. */
export const taskDayLabel = (day: string, today: string, short = false): string => {
  if (day === today) return translate("dates.today")
  if (day === addDays(today, 1)) return translate("dates.tomorrow")
  if (day === addDays(today, -1)) return translate("dates.yesterday")
  const { label, weekday } = dayLabel(day, today, currentLanguage())
  return short ? label : `${label} ${weekday}`
}

/**
 * Such as "Mar 5 Thu 09:00–10:30". Without the first day, it is "09:00–10:30". A range of whole days always
 * has its first one.
 */
export const taskDateLabel = (value: DateValue, today: string, saysDay = true): string => {
  const { day, time, endTime } = value
  const start = [saysDay && taskDayLabel(day, today), time].filter(Boolean).join(" ")
  const endDay = dateValueLastDay(value)
  if (endDay === day) return endTime ? `${start}–${endTime}` : start
  const end = [taskDayLabel(endDay, today), endTime].filter(Boolean).join(" ")
  return `${start || taskDayLabel(day, today)} – ${end}`
}

export const withTime = (text: string, time: string | undefined): string =>
  time ? `${text} ${time}` : text

/** For a deadline that is still ahead, such as "Due tomorrow" or "Due Mar 5 Thu 12:00". */
export const taskDueLabel = (deadline: DateValue, today: string): string => {
  const { day, time } = deadline
  if (day === today) return withTime(translate("tasks.dueToday"), time)
  if (day === addDays(today, 1)) return withTime(translate("tasks.dueTomorrow"), time)
  return translate("tasks.due", { date: taskDateLabel(deadline, today) })
}

export const taskShortDayLabel = (value: DateValue, today: string): string =>
  taskDayLabel(value.day, today, true)

// Statuses and quadrants

export const statusIcons: Readonly<Record<TaskStatus | "inbox", LucideIcon>> = {
  inbox: Inbox,
  next: ArrowRight,
  doing: CircleDot,
  waiting: Hourglass,
  someday: Telescope,
  done: CircleCheck,
  dropped: CircleX,
}

/** The colour of a quadrant as a CSS value. */
export const quadrantColor = (quadrant: TaskQuadrant | null): string =>
  `var(--quadrant-${(quadrant ?? "q4").slice(1)})`

/** The option with the name and colour that the user gave it. */
const optionOf = (property: LabelProperty, id: string): PropertyOption => {
  const own = classProperties(classIds.task).find(other => other.id === property.id)
  const isWanted = (option: PropertyOption) => option.id === id
  return own?.options?.find(isWanted) ?? property.options.find(isWanted)!
}

export const statusOption = (status: TaskStatus): PropertyOption =>
  optionOf(taskStatusProperty, status)

export const statusLabel = (status: TaskStatus | null): string =>
  status ? optionLabel(statusOption(status)) : translate("tasks.noStatus")

export const quadrantLabel = (quadrant: TaskQuadrant): string =>
  optionLabel(optionOf(taskQuadrantProperty, quadrant))
