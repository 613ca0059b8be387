/** Whether an object passes a filter of a view. */

import { addDays, weekDays } from "#model/dates/dayMath.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { linkedIdsOf, selectedOptions } from "#model/objects/propertyValues.ts"
import type { DateFilter, ValueFilter, ViewFilter } from "#model/views/viewDefinitions.ts"
import { isDateFilter, propertyOfField } from "./scopeFields.ts"
import { type DayRange, fixedFieldOf, viewFields } from "./viewFields.ts"

type Properties = readonly PropertyDefinition[]

/** What filters can ask about the place where the view is shown. */
export interface QueryContext {
  /** The object that holds the view. `@this` stands for it. */
  readonly thisId?: string
  /** The day of that object, if it is a daily note. */
  readonly thisDay?: string
  /** For each target of a `links` filter, the objects that link to it. */
  readonly linking: ReadonlyMap<string, ReadonlySet<string>>
}

/**
 * A fixed field such as the tag takes precedence over a property, and its accessor may yield
 * nothing. An unknown property gives an empty list too, so `matchesFilter` treats it like a
 * property without a value.
 */
const fieldValues = (
  object: ObjectRecord,
  field: ValueFilter["field"],
  properties: Properties,
): readonly string[] => {
  const fixed = fixedFieldOf(field)
  if (fixed) return fixed.values?.(object) ?? []
  const property = propertyOfField(field, properties)
  if (!property) return []
  const value = object.properties[property.id]
  switch (kindInfo(property.kind).value) {
    case "options":
      return selectedOptions(object.properties, property).map(({ id }) => id)
    case "objects":
      return linkedIdsOf(object.properties, property)
    case "boolean":
      return [value === true ? "yes" : "no"]
    case "text":
    case "date":
    case "number":
    case "list":
    case "iteration":
    case "objectField":
      // Null, undefined and the empty string count as no value, but a 0 stays and becomes "0".
      return value == null || value === "" ? [] : [String(value)]
  }
}

/**
 * Both ends are inclusive. Days are compared as strings, which works because year, month and day
 * stand in that order with fixed widths.
 */
const touches = (range: DayRange | undefined, from: string, to: string): boolean =>
  range !== undefined && range[0] <= to && range[1] >= from

/**
 * Only "on" looks at all ranges of the object; the other cases judge by the last one. With
 * iterations on 2026-03-04 and 2026-04-01 and today 2026-03-05, "on yesterday" passes, but "within
 * 3 days" fails, since the last range lies in the future.
 */
const matchesDate = (
  object: ObjectRecord,
  filter: DateFilter,
  today: string,
  { thisDay }: QueryContext,
): boolean => {
  const ranges = viewFields[filter.field].days(object)
  const last = ranges.at(-1)
  switch (filter.op) {
    case "within":
      // Today is counted in addition to the days: 0 means today alone, and 3 on 2026-03-05 reaches
      // back to 2026-03-02.
      return touches(last, addDays(today, -filter.days), today)
    case "next":
      return touches(last, today, addDays(today, filter.days))
    case "upTo":
      return last !== undefined && last[0] <= today
    case "week": {
      const week = weekDays(today)
      return touches(last, week[0]!, week[6]!)
    }
    case "on": {
      const days = { today, yesterday: addDays(today, -1), this: thisDay }
      const day = days[filter.day]
      // "this" has no day when the view isn't held by a daily note. The filter then lets every
      // object through.
      return !day || ranges.some(range => touches(range, day, day))
    }
  }
}

const matchesLinks = (
  { id }: ObjectRecord,
  { op, values }: ValueFilter,
  targets: readonly string[],
  { linking }: QueryContext,
): boolean => {
  if (!values.length || (op !== "is" && op !== "not")) return true
  return targets.some(target => linking.get(target)?.has(id)) === (op === "is")
}

export const matchesFilter = (
  object: ObjectRecord,
  filter: ViewFilter,
  properties: Properties,
  today: string,
  context: QueryContext,
): boolean => {
  if (isDateFilter(filter)) return matchesDate(object, filter, today, context)
  const { thisId } = context
  const wanted = filter.values.flatMap(value => (value === "@this" ? (thisId ?? []) : value))
  if (filter.field === "links") return matchesLinks(object, filter, wanted, context)
  const values = fieldValues(object, filter.field, properties)
  // A checkbox that isn't ticked counts as empty.
  const isEmpty = !values.length || (values.length === 1 && values[0] === "no")
  if (filter.op === "empty") return isEmpty
  if (filter.op === "notEmpty") return !isEmpty
  if (!filter.values.length) return true
  if (filter.op === "contains") {
    const searched = wanted.map(value => value.toLowerCase())
    return values.some(value => searched.some(part => value.toLowerCase().includes(part)))
  }
  // One common value is enough for "is". "not" demands that none is shared, so an object without
  // values passes it.
  return values.some(value => wanted.includes(value)) === (filter.op === "is")
}
