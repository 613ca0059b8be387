/** What a property is, and what its kind allows. */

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

export interface LabelProperty extends PropertyDefinition {
  readonly kind: "label"
  readonly multiple: boolean
  readonly options: readonly PropertyOption[]
}

export interface ObjectProperty extends PropertyDefinition {
  readonly kind: "object"
  readonly multiple: boolean
  readonly targetClassId: string
}

interface PropertyKindInfo {
  /** Users may create properties of the kind; the other kinds are the system's own. */
  readonly custom: boolean
  /** The shape of the stored value; `objectField` stores none. */
  readonly value:
    | "options"
    | "text"
    | "boolean"
    | "number"
    | "objects"
    | "list"
    | "objectField"
    | "iteration"
  readonly changeTo: readonly PropertyKind[]
  readonly multiple: boolean
  /** What collection views may do with the kind. */
  readonly sort: boolean
  readonly sortDesc: boolean
  readonly filter: boolean
  readonly group: boolean
  readonly board: boolean
  readonly quickSearch: boolean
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

const kind = (differences: Partial<PropertyKindInfo>): PropertyKindInfo => ({
  custom: false,
  value: "text",
  changeTo: [],
  multiple: false,
  sort: false,
  sortDesc: false,
  filter: false,
  group: false,
  board: false,
  quickSearch: false,
  ...differences,
})

const propertyKinds: Readonly<Record<PropertyKind, PropertyKindInfo>> = {
  label: kind({
    custom: true,
    value: "options",
    multiple: true,
    sort: true,
    sortDesc: true,
    filter: true,
    group: true,
    board: true,
  }),
  text: kind({ custom: true, value: "text", changeTo: ["url"], quickSearch: true }),
  url: kind({
    custom: true,
    value: "text",
    changeTo: ["text"],
    sort: true,
    filter: true,
    quickSearch: true,
  }),
  checkbox: kind({ custom: true, value: "boolean", sort: true, filter: true }),
  date: kind({ custom: true, value: "text", changeTo: ["text"], sort: true, sortDesc: true }),
  number: kind({ custom: true, value: "number", changeTo: ["text"], sort: true, sortDesc: true }),
  object: kind({ custom: true, value: "objects", multiple: true, filter: true }),
  description: kind({ value: "text" }),
  aliases: kind({ value: "list" }),
  tags: kind({ value: "list" }),
  createdAt: kind({ value: "objectField" }),
  lastUpdated: kind({ value: "objectField" }),
  iteration: kind({ value: "iteration" }),
}

const defaultKindInfo: PropertyKindInfo = kind({})

const isPropertyKind = (name: unknown): name is PropertyKind =>
  typeof name === "string" && Object.hasOwn(propertyKinds, name)

/** Stored definitions may name a kind that does not exist. */
export const kindInfo = (name: string): PropertyKindInfo =>
  isPropertyKind(name) ? propertyKinds[name] : defaultKindInfo

export const isLabelProperty = (property: PropertyDefinition): property is LabelProperty =>
  property.kind === "label"

export const isObjectProperty = (property: PropertyDefinition): property is ObjectProperty =>
  property.kind === "object"

export const isSystemProperty = (property: PropertyDefinition): boolean =>
  !kindInfo(property.kind).custom
