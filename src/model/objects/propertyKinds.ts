/** The definition of a property, and what each kind of property allows. */
import type { MessageKey } from "../i18n/messages.ts"

export type PropertyVisibility = "always" | "hideEmpty" | "hidden"

/** In the order in which they are offered; `hideEmpty` shows a property only while it has a value. */
export const visibilities: readonly PropertyVisibility[] = ["always", "hideEmpty", "hidden"]

export interface PropertyOption {
  readonly id: string
  readonly name: string
  /** A name of the palette. */
  readonly color: string
}

export interface PropertyDefinition {
  /** The key of the value in an object's `properties`; for a system property the name of its kind. */
  readonly id: string
  readonly kind: PropertyKind
  /** Empty for system properties, which are called by their kind. */
  readonly name: string
  readonly visibility: PropertyVisibility
  /** The class editor cannot edit it. */
  readonly locked?: boolean
  readonly multiple?: boolean
  readonly options?: readonly PropertyOption[]
  /** Preselected on new objects. */
  readonly defaultOption?: string
  readonly targetClassId?: string
  /** Wins over `targetClassId` when it is not empty. */
  readonly targetClassIds?: readonly string[]
  /** May point at objects of any class with a place among the task contexts. */
  readonly anyClass?: boolean
}

/** The shape of a stored value; `objectField` stands for none. */
type ValueShape =
  | "text"
  /** A text that `parseDateValue` reads. */
  | "date"
  | "number"
  | "boolean"
  | "options"
  | "objects"
  | "list"
  | "iteration"
  | "objectField"

interface PropertyKindInfo {
  /** The name of the kind, which is also the name of a system property. */
  readonly label: MessageKey
  /** The name for properties that may hold several values. */
  readonly severalLabel?: MessageKey
  readonly value: ValueShape
  /** Users may create properties of the kind; the other kinds are the system's own. */
  readonly custom: boolean
  readonly changeTo: readonly PropertyKind[]
  /** Whether collection views can sort by the kind. The next members say the same of other uses. */
  readonly sort: boolean
  /** Whether views first sort by the property in descending order: the newest or the highest on top. */
  readonly sortDesc: boolean
  /** What is compared, by which menus name the directions: "newest first", "A to Z". */
  readonly order: "numbers" | "days" | "letters"
  /** Whether views filter by chosen values or by typed words. */
  readonly filter: false | "values" | "words"
  readonly group: boolean
  readonly board: boolean
  /** The first width of a column, in pixels. Columns of options fit their options instead. */
  readonly width: number
}

export type PropertyKind =
  | "label"
  | "text"
  | "url"
  | "checkbox"
  | "date"
  | "number"
  | "object"
  | "description"
  | "aliases"
  | "tags"
  | "createdAt"
  | "lastUpdated"
  | "iteration"

const kind = (
  label: MessageKey,
  value: ValueShape,
  differences: Partial<PropertyKindInfo> = {},
): PropertyKindInfo => ({
  label,
  value,
  custom: false,
  changeTo: [],
  sort: false,
  sortDesc: false,
  order: "numbers",
  filter: false,
  group: false,
  board: false,
  width: 180,
  ...differences,
})

/**
 * What each kind is and allows, in the order in which they are offered. How its values look and are
 * edited stands in the table of `propertyKindViews.tsx`.
 */
const propertyKinds: Readonly<Record<PropertyKind, PropertyKindInfo>> = {
  text: kind("objectTypes.kindText", "text", {
    custom: true,
    changeTo: ["url"],
  }),
  number: kind("objectTypes.kindNumber", "number", {
    custom: true,
    changeTo: ["text"],
    sort: true,
    sortDesc: true,
    width: 100,
  }),
  label: kind("objectTypes.kindSingle", "options", {
    severalLabel: "objectTypes.kindMulti",
    custom: true,
    sort: true,
    sortDesc: true,
    filter: "values",
    group: true,
    board: true,
  }),
  date: kind("objectTypes.kindDate", "date", {
    custom: true,
    changeTo: ["text"],
    sort: true,
    sortDesc: true,
    order: "days",
    width: 124,
  }),
  checkbox: kind("objectTypes.kindCheckbox", "boolean", {
    custom: true,
    sort: true,
    filter: "values",
    width: 84,
  }),
  url: kind("objectTypes.kindUrl", "text", {
    custom: true,
    changeTo: ["text"],
    sort: true,
    order: "letters",
    filter: "words",
  }),
  object: kind("objectTypes.kindObject", "objects", {
    severalLabel: "objectTypes.kindObjects",
    custom: true,
    filter: "values",
  }),
  description: kind("objectHeader.description", "text"),
  aliases: kind("objectHeader.aliases", "list"),
  tags: kind("objectHeader.tags", "list"),
  createdAt: kind("objects.createdAt", "objectField"),
  lastUpdated: kind("objects.lastUpdated", "objectField"),
  iteration: kind("objects.iteration", "iteration"),
}

const unknownKind = kind("objectTypes.kindBuiltin", "text")

const isPropertyKind = (name: string): name is PropertyKind => Object.hasOwn(propertyKinds, name)

/** What a kind allows. Stored definitions may name a kind that doesn't exist. */
export const kindInfo = (name: string): PropertyKindInfo =>
  isPropertyKind(name) ? propertyKinds[name] : unknownKind

export const customKinds = (Object.keys(propertyKinds) as PropertyKind[]).filter(
  name => propertyKinds[name].custom,
)

/** A property with options to choose from. */
export interface LabelProperty extends PropertyDefinition {
  readonly multiple: boolean
  readonly options: readonly PropertyOption[]
}

/** A property that links to other objects. */
export interface ObjectProperty extends PropertyDefinition {
  readonly multiple: boolean
  readonly targetClassId: string
}

export const isLabelProperty = (property: PropertyDefinition): property is LabelProperty =>
  kindInfo(property.kind).value === "options"

export const isObjectProperty = (property: PropertyDefinition): property is ObjectProperty =>
  kindInfo(property.kind).value === "objects"

export const isSystemProperty = (property: PropertyDefinition): boolean =>
  !kindInfo(property.kind).custom
