/** A database in an exported file: its current view as a table of notes. */

import { queryCollection, sortedObjects } from "#collections/views/queryCollection.ts"
import { databaseScope, propertyOfField, scopeProperties } from "#collections/views/scopeFields.ts"
import { shownViews } from "#collections/views/shownViews.ts"
import { linkTargets, readLinking } from "#collections/views/useDatabaseView.ts"
import { isFixedColumn, viewColumns, visibleColumns } from "#collections/views/viewColumns.ts"
import { effectiveGroup, groupWords } from "#collections/views/viewGroups.ts"
import { fieldLabel } from "#collections/views/viewLabels.tsx"
import { pickView } from "#collections/views/viewLists.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { textToContent } from "#model/content/contentText.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { tableText } from "#model/kinds/table.ts"
import { labelSet } from "#model/objects/classLabels.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { databaseOf } from "#model/views/viewDefinitions.ts"
import { propertyValueText } from "#shared/objectDisplay/propertyText.ts"
import type { TextWriting } from "./writtenNote.ts"

/**
 * A fixed column brings its own text function; any other name is looked up among `properties`. A
 * name that matches no property gives an empty string instead of failing, so the row keeps its
 * number of cells.
 */
export const viewCellText = (
  object: ObjectRecord,
  column: string,
  properties: readonly PropertyDefinition[],
  { language, titleOf }: TextWriting,
): string => {
  if (isFixedColumn(column)) return viewColumns[column].text(object, { language, titleOf })
  const property = propertyOfField(column, properties)
  return property ? propertyValueText(object, property, language, titleOf) : ""
}

/**
 * Gives one table for each group of the view, with an h2 before it when the group has words. The
 * result is empty when the object has no database definition or no view can be picked.
 */
export const databaseBlocks = async (
  object: ObjectRecord,
  writing: TextWriting,
): Promise<BlockSpec[]> => {
  const definition = databaseOf(object)
  const view = definition && pickView(definition.views, shownViews.get(object.id))
  if (!definition || !view) return []
  const { scope, fixed } = databaseScope(definition)
  const filters = [...fixed, ...view.filters]
  // Read before the query, since the functions that sort and group the notes get the links through
  // `surroundings` and are called without waiting.
  const linking = await readLinking(linkTargets(filters, object.id))
  // Taken after the await, so that the query sees the store as it is now and nothing can change
  // between sorting and grouping.
  const { objects } = outlineStore.getState()
  const surroundings = {
    today: todayString(),
    titleOf: writing.titleOf,
    // An id that the store doesn't have counts as no live tag.
    liveTag: (id: string) => {
      const tag = objects.get(id)
      return tag !== undefined && isLive(tag)
    },
    labels: labelSet(writing.language),
    context: { thisId: object.id, linking },
  }
  const properties = scopeProperties(scope, filters)
  const options = { filters, sorts: view.sorts, group: effectiveGroup(view, scope, properties) }
  const sorted = sortedObjects(objects.values(), scope, options, surroundings)
  const columns = visibleColumns(view, scope, properties)
  // The title comes first, like the link that begins each row below, and the rest follows the
  // order of `columns`. With two visible columns, the header and each note have three cells.
  const names = [
    translate("notesDb.titleField"),
    ...columns.map(column => fieldLabel(column, properties)),
  ]
  return queryCollection(sorted, scope, options, surroundings).flatMap(group => {
    const cells = [
      names.map(textToContent),
      ...group.objects.map(item => [
        [{ type: "wikiLink" as const, attrs: { id: item.id } }],
        ...columns.map(column => textToContent(viewCellText(item, column, properties, writing))),
      ]),
    ]
    // `content` and `props` are made from the same cells, so the two can't disagree.
    const table: BlockSpec = { kind: "table", content: tableText(cells), props: { cells } }
    const heading = groupWords(group, writing.language)
    return heading ? [{ kind: "h2", content: textToContent(heading) }, table] : [table]
  })
}
