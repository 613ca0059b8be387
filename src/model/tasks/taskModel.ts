/** Tasks as read from their properties: status, dates, order, and what is due when. */
import { textOf } from "#shared/lib/textOf.ts"
import type { Block } from "../blocks/block.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import {
  type DateValue,
  dateValueCovers,
  dateValueLastDay,
  parseDateValue,
} from "../dates/dateValue.ts"
import { daysBetween } from "../dates/dayMath.ts"
import { classIds } from "../objects/builtinClasses.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskQuadrantProperty,
  taskRelatedProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "../objects/builtinProperties.ts"
import { isLive, type ObjectProperties, type ObjectRecord } from "../objects/objectRecord.ts"
import { linkedIdsOf } from "../objects/propertyValues.ts"
import { dueDate, occurrenceUpTo, seriesOf } from "./repeatSeries.ts"

export type TaskStatus = "next" | "doing" | "waiting" | "someday" | "done" | "dropped"

/** Tasks without a status are in the inbox. */
type TaskGroup = "inbox" | "active" | "blocked" | "closed"

const groupOfStatus: Readonly<Record<TaskStatus, TaskGroup>> = {
  next: "active",
  doing: "active",
  waiting: "blocked",
  someday: "blocked",
  done: "closed",
  dropped: "closed",
}

export const taskStatuses = Object.keys(groupOfStatus) as readonly TaskStatus[]

/** Important and urgent, important only, urgent only, neither. */
export const taskQuadrants = ["q1", "q2", "q3", "q4"] as const

export type TaskQuadrant = (typeof taskQuadrants)[number]

type Task = Pick<ObjectRecord, "properties">

export const isTask = (object: Pick<ObjectRecord, "objectClassId">): boolean =>
  object.objectClassId === classIds.task

export const liveTasks = <T extends ObjectRecord>(objects: Iterable<T>): T[] =>
  [...objects].filter(object => isTask(object) && isLive(object))

const choiceOf = <T extends string>(
  properties: ObjectProperties,
  property: { readonly id: string },
  choices: readonly T[],
): T | null => {
  const value = properties[property.id]
  const first: unknown = Array.isArray(value) ? value[0] : null
  return choices.find(choice => choice === first) ?? null
}

interface TaskFacts {
  readonly status: TaskStatus | null
  readonly quadrant: TaskQuadrant | null
  readonly date: DateValue | null
  readonly deadline: DateValue | null
  readonly completed: DateValue | null
  /** Orders tasks by quadrant, deadline and date, compared as text. */
  readonly order: string
}

/** "~" comes after every digit: tasks without a date follow those with one. */
const orderText = (value: DateValue | null): string =>
  value ? `${value.day}T${value.time ?? "99:99"}` : "~"

const readFacts = (properties: ObjectProperties): TaskFacts => {
  const quadrant = choiceOf(properties, taskQuadrantProperty, taskQuadrants)
  const date = parseDateValue(properties[taskDateProperty.id])
  const deadline = parseDateValue(properties[taskDeadlineProperty.id])
  return {
    status: choiceOf(properties, taskStatusProperty, taskStatuses),
    quadrant,
    date,
    deadline,
    completed: parseDateValue(properties[taskCompletedProperty.id]),
    order: [quadrant ?? "~", orderText(deadline), orderText(date)].join(" "),
  }
}

const factsByProperties = new WeakMap<ObjectProperties, TaskFacts>()

/** Read once for each state of a task: lists sort and filter all tasks on every change. */
const factsOf = ({ properties }: Task): TaskFacts => {
  let facts = factsByProperties.get(properties)
  if (!facts) {
    facts = readFacts(properties)
    factsByProperties.set(properties, facts)
  }
  return facts
}

export const taskStatusOf = (task: Task): TaskStatus | null => factsOf(task).status
export const taskQuadrantOf = (task: Task): TaskQuadrant | null => factsOf(task).quadrant
export const taskDateOf = (task: Task): DateValue | null => factsOf(task).date
export const taskDeadlineOf = (task: Task): DateValue | null => factsOf(task).deadline

/** The day for which the task was planned, from which a repeating one may be put off. */
export const plannedDayOf = (task: Task, today: string): string => {
  const day = taskDateOf(task)?.day ?? today
  const series = seriesOf(task)
  return series ? occurrenceUpTo(series, day).day : day
}

/** The date by which lists show a task: a repeating one that was missed may be due again. */
export const taskDueDate = (task: Task): DateValue | null => {
  const { date } = factsOf(task)
  const series = date && !isTaskClosed(task) && seriesOf(task)
  return series ? dueDate(series) : date
}

export const taskGroupOf = (task: Task): TaskGroup => {
  const { status } = factsOf(task)
  return status ? groupOfStatus[status] : "inbox"
}

export const isTaskClosed = (task: Task): boolean => taskGroupOf(task) === "closed"

/** The raw time of completion, which sorts as text. */
export const completedText = (task: Task): string =>
  textOf(task.properties[taskCompletedProperty.id])

export const taskCompletedOf = (task: Task): DateValue | null => factsOf(task).completed

export const taskRelatedIds = (task: Task): string[] =>
  linkedIdsOf(task.properties, taskRelatedProperty)

export const isInboxTask = (task: Task): boolean => {
  const { status, date, deadline } = factsOf(task)
  return !status && !date && !deadline
}

/** The deadline has passed. */
export const isOverdue = (task: Task, day: string): boolean => {
  const { deadline } = factsOf(task)
  return deadline !== null && deadline.day < day && !isTaskClosed(task)
}

/** The planned date has passed. */
export const isLate = (task: Task, day: string): boolean => {
  const date = taskDueDate(task)
  const group = taskGroupOf(task)
  return (
    date !== null &&
    dateValueLastDay(date) < day &&
    group !== "closed" &&
    group !== "blocked" &&
    !isOverdue(task, day)
  )
}

export const isPlannedOn = (task: Task, day: string): boolean => {
  const date = taskDueDate(task)
  const group = taskGroupOf(task)
  if (group === "closed") return false
  return (
    taskDeadlineOf(task)?.day === day ||
    (date !== null && group !== "blocked" && dateValueCovers(date, day))
  )
}

export const isCompletedOn = (task: Task, day: string): boolean =>
  isTaskClosed(task) && taskCompletedOf(task)?.day === day

export const daysLate = (task: Task, day: string): number => {
  const date = taskDueDate(task)
  return date ? daysBetween(dateValueLastDay(date), day) : 0
}

export const daysOverdue = (task: Task, day: string): number => {
  const { deadline } = factsOf(task)
  return deadline ? daysBetween(deadline.day, day) : 0
}

export const compareTexts = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** Sorts tasks by quadrant, deadline, date and age. */
export const compareTasks = (a: ObjectRecord, b: ObjectRecord): number =>
  compareTexts(factsOf(a).order, factsOf(b).order) || a.createdAt - b.createdAt

export const sortTasks = <T extends ObjectRecord>(tasks: Iterable<T>): T[] =>
  [...tasks].sort(compareTasks)

/** Keeps the time of completion in step with the status, whoever changed it. `now` is a date value. */
export const stampCompletion = (
  before: ObjectProperties,
  after: ObjectProperties,
  now: string,
): ObjectProperties => {
  const completed = taskCompletedProperty.id
  const closes = isTaskClosed({ properties: after })
  const hasTime = Boolean(after[completed])
  if (closes && (!hasTime || !isTaskClosed({ properties: before }))) {
    return { ...after, [completed]: now }
  }
  if (closes || !hasTime) return after
  const { [completed]: _removed, ...reopened } = after
  return reopened
}

/** The object of a content that is exactly one link. */
export const taskLinkTarget = (content: InlineContent): string | null => {
  const [node] = content
  return content.length === 1 && node?.type === "wikiLink" ? node.attrs.id : null
}

type TaskBlock = Pick<Block, "kind" | "content">

/** The block shows a task object. */
export const isTaskLinkBlock = (block: TaskBlock): boolean =>
  block.kind === "task" && taskLinkTarget(block.content) !== null

/** The block holds a task that is being typed and is no object yet. */
export const isDraftTaskBlock = (block: TaskBlock): boolean =>
  block.kind === "task" && taskLinkTarget(block.content) === null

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

export interface TaskLogChange {
  readonly entry: TaskLogEntry
  /** Whether the entry is added or removed. */
  readonly adds: boolean
}

/** The completions that belong to a day: those planned for it and those made on it. */
export const doneEntriesOn = (entries: readonly TaskLogEntry[], day: string): TaskLogEntry[] =>
  entries.filter(
    entry => entry.action === "done" && (entry.day === day || entry.at.startsWith(day)),
  )

/** The latest completion of a task that belongs to a day. */
const doneLogEntry = (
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

/**
 * The completion by which an open repeating task counts as done on the day. It doesn't if the next
 * occurrence is on that day, too: the task of last night may have been ticked after midnight.
 */
export const occurrenceDoneEntry = (
  task: Pick<ObjectRecord, "id" | "properties">,
  entries: readonly TaskLogEntry[],
  day: string,
): TaskLogEntry | null =>
  isTaskClosed(task) || !task.properties[taskRepeatProperty.id] || taskDateOf(task)?.day === day
    ? null
    : doneLogEntry(entries, task.id, day)
