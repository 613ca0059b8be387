/**
 * The fields by which views filter and sort, with one record for each, and where they are offered.
 * Properties are fields, too: their kinds describe them.
 */
import {
  Calendar,
  CalendarClock,
  CalendarPlus,
  Flag,
  type LucideIcon,
  RefreshCw,
  Shapes,
  Tag,
  Type,
  Waypoints,
} from "lucide-react"
import { type DateValue, dateValueLastDay } from "#model/dates/dateValue.ts"
import { dayOfTime } from "#model/dates/timeZone.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { iterationDays, tagsOf } from "#model/objects/propertyValues.ts"
import { taskDeadlineOf, taskDueDate } from "#model/tasks/taskModel.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import type {
  DateField,
  PropertyField,
  ValueFilter,
  ViewFilter,
  ViewSort,
} from "#model/views/viewDefinitions.ts"
import {
  type IsOffered,
  mayHaveIterations,
  mayHaveTags,
  mixesClasses,
  type OfferedFields,
} from "./scopeFields.ts"

export type DayRange = readonly [first: string, last: string]

type Fixed<Field extends string> = Exclude<Field, PropertyField>
type FixedFilter = Fixed<ViewFilter["field"]>
export type FixedValueFilter = Fixed<ValueFilter["field"]>
type FixedSort = Fixed<ViewSort["field"]>

interface FieldLook {
  readonly label: MessageKey
  readonly icon: LucideIcon
}

interface FieldDays {
  /** In ascending order. Filters on one day compare all of them, other date filters the last. */
  readonly days: (object: ObjectRecord) => readonly DayRange[]
  /** Whether the days are planned, so that filters offer those to come. */
  readonly isPlanned: boolean
}

interface FieldOps {
  /** What a filter can ask about the values. A new filter asks the first. */
  readonly ops: readonly ValueFilter["op"][]
}

interface FieldValues {
  /** The values that a filter compares. */
  readonly values: (object: ObjectRecord) => readonly string[]
}

interface FieldSort {
  /** What is compared. An empty text and `NaN` come last. */
  readonly sort: {
    /** Whether views first sort in descending order: the newest on top. */
    readonly sortDesc: boolean
  } & (
    | { readonly order: "letters"; readonly by: (object: ObjectRecord) => string }
    | {
        readonly order: "days"
        readonly by: (object: ObjectRecord) => number
        /** Whether groups by day follow this time, too. Every object must have it then. */
        readonly groupsDays: boolean
      }
  )
}

/** What filters can ask about chosen values, and about typed words. */
export const filterOps = {
  values: ["is", "not", "empty", "notEmpty"],
  words: ["contains", "empty", "notEmpty"],
} as const

const daysAlone = (...days: readonly unknown[]): DayRange[] =>
  days.flatMap(day => (typeof day === "string" && day ? [[day, day] as const] : []))

/** The days and the order of a time that every object has. */
const byTime = (timeOf: (object: ObjectRecord) => number): FieldDays & FieldSort => ({
  days: object => daysAlone(dayOfTime(timeOf(object))),
  isPlanned: false,
  sort: { order: "days", sortDesc: true, by: timeOf, groupsDays: true },
})

const daysOfDate = (date: DateValue | null): DayRange[] =>
  date ? [[date.day, dateValueLastDay(date)]] : []

export const viewFields: Readonly<
  Record<FixedFilter | FixedSort, FieldLook> &
    Record<DateField, FieldDays> &
    Record<FixedValueFilter, FieldOps> &
    // Filters on links compare the links between notes, which are read from the store.
    Record<Exclude<FixedValueFilter, "links">, FieldValues> &
    Record<FixedSort, FieldSort>
> = {
  class: {
    label: "notesDb.class",
    icon: Shapes,
    ops: filterOps.values,
    values: object => [object.objectClassId],
  },
  tag: { label: "notesDb.tags", icon: Tag, ops: filterOps.values, values: tagsOf },
  title: {
    label: "notesDb.titleField",
    icon: Type,
    ops: ["contains"],
    values: object => [object.title, ...aliasesOf(object)],
    sort: { order: "letters", sortDesc: false, by: ({ title }) => title },
  },
  links: { label: "query.links", icon: Waypoints, ops: ["is", "not"] },
  updated: {
    label: "notesDb.updated",
    icon: CalendarClock,
    ...byTime(({ lastUpdated }) => lastUpdated),
  },
  created: {
    label: "notesDb.created",
    icon: CalendarPlus,
    ...byTime(({ createdAt }) => createdAt),
  },
  iterated: {
    label: "notesDb.iterated",
    icon: RefreshCw,
    days: ({ properties }) => daysAlone(...iterationDays(properties)),
    isPlanned: false,
    sort: {
      order: "days",
      sortDesc: true,
      by: ({ properties }) => Date.parse(iterationDays(properties).at(-1) ?? ""),
      groupsDays: false,
    },
  },
  journal: {
    label: "query.journalDate",
    icon: Calendar,
    days: ({ objectClassId, properties }) =>
      objectClassId === classIds.dailyNote ? daysAlone(properties.date) : [],
    isPlanned: false,
  },
  taskDate: {
    label: "tasks.fieldDate",
    icon: Calendar,
    days: object => daysOfDate(taskDueDate(object)),
    isPlanned: true,
  },
  taskDeadline: {
    label: "tasks.fieldDeadline",
    icon: Flag,
    days: object => daysOfDate(taskDeadlineOf(object)),
    isPlanned: true,
  },
}

const mayHaveTasks: IsOffered = ({ classId }, inNote) =>
  classId === classIds.task || (inNote && !classId)

export const offeredFilters: OfferedFields<FixedFilter> = {
  class: mixesClasses,
  tag: scope => mayHaveTags(scope) && !scope.tag,
  properties: true,
  updated: true,
  created: true,
  iterated: mayHaveIterations,
  taskDate: mayHaveTasks,
  taskDeadline: mayHaveTasks,
  journal: ({ classId }, inNote) => inNote && (!classId || classId === classIds.dailyNote),
  title: (_, inNote) => inNote,
  links: (_, inNote) => inNote,
}

export const offeredSorts: OfferedFields<FixedSort> = {
  updated: true,
  created: true,
  title: true,
  iterated: mayHaveIterations,
  properties: true,
}

type ViewField = FieldLook & Partial<FieldDays & FieldOps & FieldValues & FieldSort>

/** Undefined for properties. */
export const fixedFieldOf = (field: string): ViewField | undefined =>
  Object.hasOwn(viewFields, field) ? viewFields[field as keyof typeof viewFields] : undefined
