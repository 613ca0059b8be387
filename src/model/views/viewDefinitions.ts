/** How a collection of objects is shown: layout, filters, order, grouping and columns. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { textOf, textsIn } from "#shared/lib/textOf.ts"
import { classesOrderedBy, classIds } from "../objects/builtinClasses.ts"
import { customClassIds } from "../objects/classRegistry.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import { isViewLayout, type ViewLayout } from "./viewLayouts.ts"

export const dateFields = [
  "updated",
  "created",
  "iterated",
  "journal",
  "taskDate",
  "taskDeadline",
] as const
export type DateField = (typeof dateFields)[number]

const valueFields = ["class", "tag", "title", "links"] as const
const sortFields = ["updated", "created", "title", "iterated"] as const

/** A property as a field: `p:` and its id. */
export type PropertyField = `p:${string}`

const daysOfView = ["today", "yesterday", "this"] as const
const valueOps = ["is", "not", "contains", "empty", "notEmpty"] as const

export type DateFilter =
  | { readonly field: DateField; readonly op: "within" | "next"; readonly days: number }
  | {
      readonly field: DateField
      readonly op: "on"
      /** `this` is the day of the daily note that holds the view. */
      readonly day: (typeof daysOfView)[number]
    }
  | { readonly field: DateField; readonly op: "upTo" | "week" }

export interface ValueFilter {
  readonly field: (typeof valueFields)[number] | PropertyField
  readonly op: (typeof valueOps)[number]
  /** `@this` stands for the object that holds the view. */
  readonly values: readonly string[]
}

export type ViewFilter = DateFilter | ValueFilter

export interface ViewSort {
  readonly field: (typeof sortFields)[number] | PropertyField
  readonly desc: boolean
}

/** What objects are grouped by, apart from their properties. */
export type FixedGroup = "none" | "class" | "tag" | "day"

export interface DatabaseView {
  readonly id: string
  readonly name?: string
  readonly layout: ViewLayout
  /** An object is shown when all of them hold. */
  readonly filters: readonly ViewFilter[]
  readonly sorts: readonly ViewSort[]
  /** A `FixedGroup`, or the id of a label property. Null for the usual grouping. */
  readonly group: string | null
  readonly columns?: readonly string[]
  /** The widths of columns in pixels. */
  readonly widths?: Readonly<Record<string, number>>
  readonly collapsed?: readonly string[]
}

const columnWidths = { min: 40, max: 1200 }

const oneOf = <Value extends string>(values: readonly Value[], value: unknown): value is Value =>
  values.some(known => known === value)

const isProperty = (field: unknown): field is PropertyField =>
  typeof field === "string" && field.startsWith("p:")

// Invalid entries are skipped, so that one of them doesn't cost the others.

export const parseFilter = (raw: unknown): ViewFilter | null => {
  if (!isRecord(raw)) return null
  const { field, op, days, day, values } = raw
  if (oneOf(valueOps, op)) {
    const isKnown = oneOf(valueFields, field) || isProperty(field)
    return isKnown ? { field, op, values: textsIn(values) } : null
  }
  if (!oneOf(dateFields, field)) return null
  if (op === "within" || op === "next") {
    return typeof days === "number" && days >= 0 ? { field, op, days } : null
  }
  if (op === "on") return oneOf(daysOfView, day) ? { field, op, day } : null
  return op === "upTo" || op === "week" ? { field, op } : null
}

const parseFilters = (raw: unknown): ViewFilter[] =>
  Array.isArray(raw) ? raw.flatMap(entry => parseFilter(entry) ?? []) : []

const parseSort = (raw: unknown): ViewSort | null => {
  if (!isRecord(raw)) return null
  const { field, desc } = raw
  const isKnown = oneOf(sortFields, field) || isProperty(field)
  return isKnown ? { field, desc: desc === true } : null
}

const parseWidths = (raw: unknown): Record<string, number> | undefined => {
  if (!isRecord(raw)) return undefined
  const { min, max } = columnWidths
  const kept = Object.entries(raw).flatMap(([column, width]) =>
    typeof width === "number" && width >= min && width <= max ? [[column, Math.round(width)]] : [],
  )
  return kept.length ? Object.fromEntries(kept) : undefined
}

export const parseView = (raw: unknown): DatabaseView | null => {
  if (!isRecord(raw) || typeof raw.id !== "string" || !raw.id) return null
  const name = textOf(raw.name).trim()
  const widths = parseWidths(raw.widths)
  return {
    id: raw.id,
    ...(name && { name }),
    layout: isViewLayout(raw.layout) ? raw.layout : "table",
    filters: parseFilters(raw.filters),
    sorts: Array.isArray(raw.sorts) ? raw.sorts.flatMap(entry => parseSort(entry) ?? []) : [],
    group: typeof raw.group === "string" && raw.group ? raw.group : null,
    // An empty list is a choice too: no columns beside the title.
    ...(Array.isArray(raw.columns) && { columns: textsIn(raw.columns) }),
    ...(widths && { widths }),
    ...(Array.isArray(raw.collapsed) &&
      raw.collapsed.length > 0 && { collapsed: textsIn(raw.collapsed) }),
  }
}

const parseViews = (raw: readonly unknown[]): DatabaseView[] => {
  const views = new Map<string, DatabaseView>()
  for (const entry of raw) {
    const view = parseView(entry)
    if (view && !views.has(view.id)) views.set(view.id, view)
  }
  return [...views.values()]
}

/** The views that are kept for each place, by its key. */
export const parseStoredViews = (text: string | null): Map<string, readonly DatabaseView[]> => {
  const raw = parseJsonText(text)
  const stored = new Map<string, readonly DatabaseView[]>()
  if (!isRecord(raw)) return stored
  for (const [key, value] of Object.entries(raw)) {
    const views = Array.isArray(value) ? parseViews(value) : []
    if (views.length) stored.set(key, views)
  }
  return stored
}

/** What a database object shows, as it is kept in its `database` property. */
export interface DatabaseDefinition {
  readonly classIds: readonly string[]
  /** Filters that hold under every view. */
  readonly filters: readonly ViewFilter[]
  readonly views: readonly DatabaseView[]
}

export const defaultDatabaseViews: readonly DatabaseView[] = [
  {
    id: "all",
    layout: "table",
    filters: [],
    sorts: [{ field: "updated", desc: true }],
    group: null,
  },
]

/** The classes whose objects can be listed, in the order in which they are offered. */
export const listedClassIds = (): readonly string[] => [
  ...classesOrderedBy("listed"),
  ...customClassIds(),
]

/** Null when none of its classes is there (any more). */
export const parseDatabaseDefinition = (raw: unknown): DatabaseDefinition | null => {
  if (!isRecord(raw) || !Array.isArray(raw.classIds)) return null
  const listed = new Set<unknown>(listedClassIds())
  const shown = [...new Set<string>(raw.classIds.filter(id => listed.has(id)))]
  if (!shown.length) return null
  const views = Array.isArray(raw.views) ? parseViews(raw.views) : []
  return {
    classIds: shown,
    filters: parseFilters(raw.filters),
    views: views.length ? views : defaultDatabaseViews,
  }
}

export const databaseOf = ({
  objectClassId,
  properties,
}: Pick<ObjectRecord, "objectClassId" | "properties">): DatabaseDefinition | null =>
  objectClassId === classIds.database ? parseDatabaseDefinition(properties.database) : null

/** The databases that list the class. Those in the trash count too, since they can come back. */
export const databasesUsingClass = (
  classId: string,
  objects: Iterable<ObjectRecord>,
): ObjectRecord[] =>
  [...objects].filter(({ objectClassId, properties }) => {
    if (objectClassId !== classIds.database || !isRecord(properties.database)) return false
    const listed = properties.database.classIds
    return Array.isArray(listed) && listed.includes(classId)
  })
