/** The columns of a table: which ones exist, which are visible, and how wide they are at first. */

import {
  importanceProperty,
  maturityProperty,
  ratingLevelOf,
} from "#model/objects/builtinProperties.ts"
import { optionLabel } from "#model/objects/classLabels.ts"
import { isLabelProperty, kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { DatabaseView, PropertyField } from "#model/views/viewDefinitions.ts"
import { clamp } from "#shared/lib/clamp.ts"
import {
  type CollectionScope,
  mayHaveIterations,
  mayHaveTags,
  mixesClasses,
  type OfferedFields,
  offeredFields,
  propertyOfField,
} from "./scopeFields.ts"
import { type FixedColumn, isFixedColumn, viewColumns } from "./viewFields.ts"

type Properties = readonly PropertyDefinition[]

const offeredColumns: OfferedFields<FixedColumn> = {
  class: mixesClasses,
  properties: true,
  iteration: mayHaveIterations,
  tags: mayHaveTags,
  created: true,
  updated: true,
}

/** The columns that can be shown. The title isn't among them, since it is always the first column. */
export const availableColumns = (
  scope: CollectionScope,
  properties: Properties,
): (FixedColumn | PropertyField)[] => {
  const own = properties.map(({ id }) => `p:${id}` as const)
  return offeredFields(offeredColumns, own, scope)
}

const defaultColumns = (scope: CollectionScope, properties: Properties): string[] => {
  if (scope.classId) {
    return availableColumns(scope, properties).filter(column => column !== "created")
  }
  const ratings = [maturityProperty, importanceProperty].filter(rating =>
    properties.some(({ id }) => id === rating.id),
  )
  return ["class", ...ratings.map(({ id }) => `p:${id}`), "tags", "updated"]
}

export const visibleColumns = (
  { columns }: Pick<DatabaseView, "columns">,
  scope: CollectionScope,
  properties: Properties,
): string[] => {
  const available = new Set<string>(availableColumns(scope, properties))
  return (columns ?? defaultColumns(scope, properties)).filter(column => available.has(column))
}

/** The width in letters. Chinese characters and the like count twice. */
const textWidth = (text: string): number =>
  [...text].reduce((width, character) => width + (character.codePointAt(0)! > 11903 ? 2 : 1), 0)

export const defaultColumnWidth = (column: string, properties: Properties): number => {
  const property = propertyOfField(column, properties)
  if (!property) return isFixedColumn(column) ? viewColumns[column].width : 140
  if (!isLabelProperty(property)) return kindInfo(property.kind).width
  const { options } = property
  if (options.some(option => ratingLevelOf(option.id))) return 120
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
