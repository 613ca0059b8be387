/** The columns of a table: which ones exist, which are visible, and how wide they are at first. */

import type { Language } from "#model/i18n/languages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import {
  importanceProperty,
  maturityProperty,
  ratingLevelOf,
} from "#model/objects/builtinProperties.ts"
import { classLabel, optionLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isLabelProperty, kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { iterationDays, tagsOf } from "#model/objects/propertyValues.ts"
import type { DatabaseView, PropertyField } from "#model/views/viewDefinitions.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { formatDateTime } from "#shared/objectDisplay/propertyText.ts"
import {
  type CollectionScope,
  mayHaveIterations,
  mayHaveTags,
  mixesClasses,
  type OfferedFields,
  offeredFields,
  propertyOfField,
} from "./scopeFields.ts"
import type { viewFields } from "./viewFields.ts"
import { effectiveGroup } from "./viewGroups.ts"

type Properties = readonly PropertyDefinition[]

/** The words for cells that are written to a file or printed. */
interface CellWords {
  readonly language: Language
  readonly titleOf: (id: string) => string
}

interface ViewColumn {
  /** The field by which the column sorts and filters. */
  readonly field: keyof typeof viewFields
  /** The name of the column, if it isn't that of the field. */
  readonly label?: MessageKey
  readonly width: number
  /** Where tables show it until columns are chosen: always, only for objects of one class, or never. */
  readonly atFirst: "always" | "inClass" | "never"
  readonly text: (object: ObjectRecord, words: CellWords) => string
}

/** The columns by their names in stored views. */
const fixedColumns = {
  class: {
    field: "class",
    width: 110,
    atFirst: "always",
    text: ({ objectClassId }, { language }) => classLabel(objectClassId, language),
  },
  tags: {
    field: "tag",
    width: 170,
    atFirst: "always",
    text: (object, { language, titleOf }) => joinItems(tagsOf(object).map(titleOf), language),
  },
  iteration: {
    field: "iterated",
    label: "notesDb.iteration",
    width: 140,
    atFirst: "inClass",
    text: ({ properties }, { language }) => joinItems(iterationDays(properties), language),
  },
  created: {
    field: "created",
    width: 124,
    atFirst: "never",
    text: ({ createdAt }, { language }) => formatDateTime(createdAt, language),
  },
  updated: {
    field: "updated",
    width: 124,
    atFirst: "always",
    text: ({ lastUpdated }, { language }) => formatDateTime(lastUpdated, language),
  },
} satisfies Record<string, ViewColumn>

export type FixedColumn = keyof typeof fixedColumns

export const viewColumns: Readonly<Record<FixedColumn, ViewColumn>> = fixedColumns

const offeredColumns: OfferedFields<FixedColumn> = {
  class: mixesClasses,
  properties: true,
  iteration: mayHaveIterations,
  tags: mayHaveTags,
  created: true,
  updated: true,
}

export const isFixedColumn = (column: string): column is FixedColumn =>
  Object.hasOwn(viewColumns, column)

/** The field by which a column sorts and filters. */
export const fieldOfColumn = (column: string): string =>
  isFixedColumn(column) ? viewColumns[column].field : column

/** The columns that can be shown. The title isn't among them, since it is always the first column. */
export const availableColumns = (
  scope: CollectionScope,
  properties: Properties,
): (FixedColumn | PropertyField)[] => {
  const own = properties.map(({ id }) => `p:${id}` as const)
  return offeredFields(offeredColumns, own, scope)
}

const ratings = [maturityProperty, importanceProperty]

const defaultColumns = (
  scope: CollectionScope,
  properties: Properties,
  group: string,
): string[] => {
  const isOneClass = !mixesClasses(scope)
  const shown = isOneClass
    ? properties
    : ratings.filter(rating => properties.some(({ id }) => id === rating.id))
  return availableColumns(scope, shown).filter(column => {
    // The heads of the groups already name the class.
    if (column === "class" && group === "class") return false
    const atFirst = isFixedColumn(column) ? viewColumns[column].atFirst : "always"
    return atFirst === "always" || (atFirst === "inClass" && isOneClass)
  })
}

export const visibleColumns = (
  view: Pick<DatabaseView, "columns" | "layout" | "group">,
  scope: CollectionScope,
  properties: Properties,
): string[] => {
  const available = new Set<string>(availableColumns(scope, properties))
  const group = effectiveGroup(view, scope, properties)
  const columns = view.columns ?? defaultColumns(scope, properties, group)
  return columns.filter(column => available.has(column))
}

/** The width in letters. Chinese characters and the like count twice. */
export const textWidth = (text: string): number =>
  [...text].reduce((width, character) => width + (character.codePointAt(0)! > 11903 ? 2 : 1), 0)

export const defaultColumnWidth = (column: string, properties: Properties): number => {
  const property = propertyOfField(column, properties)
  if (!property) return isFixedColumn(column) ? viewColumns[column].width : 140
  if (!isLabelProperty(property)) return kindInfo(property.kind).width
  const { options } = property
  // Wide enough for five stars or the longest word, and for the heading.
  const rating = options.map(option => ratingLevelOf(option.id)).find(Boolean)
  if (rating) return rating.scale === "importance" ? 108 : 104
  const longest = Math.max(4, ...options.map(option => textWidth(optionLabel(option))))
  return clamp(Math.round(longest * 6.5) + 44, 96, 200)
}

/** The width that the user has set, or else the first width. */
export const columnWidth = (
  column: string,
  widths: DatabaseView["widths"],
  properties: Properties,
): number =>
  widths && Object.hasOwn(widths, column) ? widths[column]! : defaultColumnWidth(column, properties)
