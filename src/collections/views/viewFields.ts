/** The fields of views, with one record for each. Properties are fields, too: their kinds describe them. */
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
import { dateValueLastDay } from "#model/dates/dateValue.ts"
import { dayOfTime } from "#model/dates/timeZone.ts"
import type { Language } from "#model/i18n/languages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { iterationDays, tagsOf } from "#model/objects/propertyValues.ts"
import { taskDateOf, taskDeadlineOf } from "#model/tasks/taskModel.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import type {
  DateField,
  PropertyField,
  ValueFilter,
  ViewFilter,
  ViewSort,
} from "#model/views/viewDefinitions.ts"
import { formatDateTime } from "#objects/properties/propertyText.ts"

export type DayRange = readonly [first: string, last: string]

/** The words for cells that are written to a file or printed. */
export interface CellWords {
  readonly language: Language
  readonly titleOf: (id: string) => string
}

interface ViewColumn {
  /** The name of the column, if it isn't that of the field. */
  readonly label?: MessageKey
  readonly width: number
  readonly text: (object: ObjectRecord, words: CellWords) => string
}

interface ViewField {
  readonly label: MessageKey
  readonly icon: LucideIcon
  /** The days that a date filter compares. */
  readonly days?: (object: ObjectRecord) => DayRange | null
  /** The values that other filters compare. */
  readonly values?: (object: ObjectRecord) => readonly string[]
  /** The number by which objects are sorted. `NaN` comes last. */
  readonly sort?: (object: ObjectRecord) => number
}

type Fixed<Field extends string> = Exclude<Field, PropertyField>

const dayAlone = (day: unknown): DayRange | null =>
  typeof day === "string" && day ? [day, day] : null

const lastIteration = ({ properties }: ObjectRecord) => iterationDays(properties).at(-1)

const fields = {
  class: {
    label: "notesDb.class",
    icon: Shapes,
    values: object => [object.objectClassId],
  },
  tag: { label: "notesDb.tags", icon: Tag, values: tagsOf },
  title: {
    label: "notesDb.titleField",
    icon: Type,
    values: object => [object.title, ...aliasesOf(object)],
  },
  // Filters on links need the links between notes, so they are evaluated elsewhere.
  links: { label: "query.links", icon: Waypoints },
  updated: {
    label: "notesDb.updated",
    icon: CalendarClock,
    days: ({ lastUpdated }) => dayAlone(dayOfTime(lastUpdated)),
    sort: ({ lastUpdated }) => lastUpdated,
  },
  created: {
    label: "notesDb.created",
    icon: CalendarPlus,
    days: ({ createdAt }) => dayAlone(dayOfTime(createdAt)),
    sort: ({ createdAt }) => createdAt,
  },
  iterated: {
    label: "notesDb.iterated",
    icon: RefreshCw,
    days: object => dayAlone(lastIteration(object)),
    sort: object => Date.parse(lastIteration(object) ?? ""),
  },
  journal: {
    label: "query.journalDate",
    icon: Calendar,
    days: ({ objectClassId, properties }) =>
      objectClassId === classIds.dailyNote ? dayAlone(properties.date) : null,
  },
  taskDate: {
    label: "tasks.fieldDate",
    icon: Calendar,
    days: object => {
      const date = taskDateOf(object)
      return date && [date.day, dateValueLastDay(date)]
    },
  },
  taskDeadline: {
    label: "tasks.fieldDeadline",
    icon: Flag,
    days: object => {
      const date = taskDeadlineOf(object)
      return date && [date.day, dateValueLastDay(date)]
    },
  },
} satisfies Record<Fixed<ViewFilter["field"]>, ViewField> &
  Record<DateField, Required<Pick<ViewField, "days">>> &
  Record<Exclude<Fixed<ValueFilter["field"]>, "links">, Required<Pick<ViewField, "values">>> &
  Record<Exclude<Fixed<ViewSort["field"]>, "title">, Required<Pick<ViewField, "sort">>>

export const viewFields: Readonly<Record<keyof typeof fields, ViewField>> = fields

/** The columns of stored views. Some have other names than their fields. */
export const columnFields = {
  class: "class",
  tags: "tag",
  iteration: "iterated",
  created: "created",
  updated: "updated",
} as const satisfies Record<string, keyof typeof fields>

export type FixedColumn = keyof typeof columnFields

export const isFixedColumn = (column: string): column is FixedColumn =>
  Object.hasOwn(columnFields, column)

export const viewColumns: Readonly<Record<FixedColumn, ViewColumn>> = {
  class: {
    width: 110,
    text: ({ objectClassId }, { language }) => classLabel(objectClassId, language),
  },
  tags: {
    width: 170,
    text: (object, { language, titleOf }) => joinItems(tagsOf(object).map(titleOf), language),
  },
  iteration: {
    label: "notesDb.iteration",
    width: 140,
    text: ({ properties }, { language }) => joinItems(iterationDays(properties), language),
  },
  created: {
    width: 124,
    text: ({ createdAt }, { language }) => formatDateTime(createdAt, language),
  },
  updated: {
    width: 124,
    text: ({ lastUpdated }, { language }) => formatDateTime(lastUpdated, language),
  },
}

/** The record of a field or column. Undefined for properties. */
export const fixedFieldOf = (name: string): ViewField | undefined => {
  const field = isFixedColumn(name) ? columnFields[name] : name
  return Object.hasOwn(fields, field) ? viewFields[field as keyof typeof fields] : undefined
}
