/** The names and icons of fields, directions, layouts and views. */

import {
  LayoutGrid,
  List,
  type LucideIcon,
  type LucideProps,
  SquareKanban,
  Table2,
  Type,
} from "lucide-react"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { DatabaseView, DateFilter, ViewSort } from "#model/views/viewDefinitions.ts"
import type { ViewLayout } from "#model/views/viewLayouts.ts"
import { kindIcon } from "#objects/properties/propertyKindViews.tsx"
import { sortOrderOf } from "./fieldChoices.ts"
import { propertyOfField } from "./scopeFields.ts"
import { fieldOfColumn, isFixedColumn, viewColumns } from "./viewColumns.ts"
import { fixedFieldOf } from "./viewFields.ts"

type Properties = readonly PropertyDefinition[]

/** The name of a field or a column. */
export const fieldLabel = (field: string, properties: Properties): string => {
  // The label of a column wins over that of its field. Properties come next, and a field that is
  // none of these, such as a deleted property, is shown by its id.
  const column = isFixedColumn(field) ? viewColumns[field].label : undefined
  const label = column ?? fixedFieldOf(fieldOfColumn(field))?.label
  if (label) return translate(label)
  const property = propertyOfField(field, properties)
  return property ? propertyLabel(property) : field
}

/**
 * Fixed fields win over properties, and `Type` stands in when the field is neither.
 */
const fieldIcon = (field: string, properties: Properties): LucideIcon => {
  const property = propertyOfField(field, properties)
  return fixedFieldOf(fieldOfColumn(field))?.icon ?? (property ? kindIcon(property.kind) : Type)
}

interface FieldIconProps extends LucideProps {
  readonly field: string
  readonly properties: Properties
}

export const FieldIcon = ({ field, properties, ...rest }: FieldIconProps) => {
  const Icon = fieldIcon(field, properties)
  // The caller's props come last, so a `className` given by the caller replaces the default size
  // instead of adding to it.
  return <Icon aria-hidden className="size-3.5 flex-none" {...rest} />
}

/**
 * Each pair has the ascending label first; `sortDirectionLabel` takes them apart by position.
 */
const orders = {
  numbers: ["notesDb.lowToHigh", "notesDb.highToLow"],
  days: ["notesDb.oldestFirst", "notesDb.newestFirst"],
  letters: ["notesDb.aToZ", "notesDb.zToA"],
} as const

export const sortDirectionLabel = (
  field: ViewSort["field"],
  desc: boolean,
  properties: Properties,
): string => {
  // A field without a known order is labelled like numbers. For a field of days, `desc` picks the
  // second label, newest first.
  const [ascending, descending] = orders[sortOrderOf(field, properties)?.order ?? "numbers"]
  return translate(desc ? descending : ascending)
}

/**
 * Keyed by the number of days in the filter. There is no entry for 90, because `dateFilterLabel`
 * uses that label for each number missing here.
 */
const withinLabels: Readonly<Record<number, MessageKey>> = {
  0: "notesDb.today",
  3: "query.last3",
  7: "notesDb.last7",
  30: "notesDb.last30",
}

const dayLabels = {
  yesterday: "query.yesterday",
  today: "notesDb.today",
  this: "query.thisDay",
} as const

/**
 * There is no default case: with strict null checks, TypeScript reports a new kind of filter that
 * has no label here.
 */
export const dateFilterLabel = (filter: DateFilter): string => {
  switch (filter.op) {
    case "within":
      return translate(withinLabels[filter.days] ?? "notesDb.last90")
    case "next":
      return translate("tasks.nextDays", { v0: filter.days })
    case "upTo":
      return translate("tasks.upToToday")
    case "week":
      return translate("tasks.thisWeek")
    case "on":
      return translate(dayLabels[filter.day])
  }
}

/**
 * Keyed by the ids of the views that `defaultScopeViews` creates, which are stored without names
 * so that their names follow the language.
 */
const defaultNames: Readonly<Record<string, MessageKey>> = {
  all: "notesDb.viewAll",
  recent: "notesDb.viewRecent",
  board: "notesDb.viewBoard",
}

/**
 * A given name wins, even an empty one, as only null and undefined fall through. `Object.hasOwn`
 * keeps an id such as `constructor` from finding an inherited member.
 */
export const viewDisplayName = ({ id, name }: Pick<DatabaseView, "id" | "name">): string =>
  name ?? translate((Object.hasOwn(defaultNames, id) && defaultNames[id]) || "notesDb.newViewName")

/**
 * The order of the keys matters, since `layouts` is read from them. The type demands an entry for
 * each layout.
 */
const layoutLooks: Readonly<Record<ViewLayout, readonly [MessageKey, LucideIcon]>> = {
  table: ["objectTable.table", Table2],
  list: ["objectTable.list", List],
  board: ["notesDb.board", SquareKanban],
  gallery: ["notesDb.gallery", LayoutGrid],
}

/** In the order in which they are offered. */
export const layouts = Object.keys(layoutLooks) as readonly ViewLayout[]

export const layoutLabel = (layout: ViewLayout): string => translate(layoutLooks[layout][0])

export const LayoutIcon = ({ layout, ...rest }: LucideProps & { readonly layout: ViewLayout }) => {
  const Icon = layoutLooks[layout][1]
  return <Icon aria-hidden {...rest} />
}
