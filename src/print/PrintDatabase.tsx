import {
  type CollectionScope,
  databaseScope,
  propertyOfField,
} from "#collections/views/scopeFields.ts"
import {
  isReadingLinks,
  useQueryContext,
  useViewQuery,
} from "#collections/views/useDatabaseView.ts"
import { visibleColumns } from "#collections/views/viewColumns.ts"
import { fieldLabel } from "#collections/views/viewLabels.tsx"
import { pickView } from "#collections/views/viewLists.ts"
import type { TextWriting } from "#exports/writtenNote.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { classLabel, optionWords } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  isLabelProperty,
  isObjectProperty,
  type PropertyDefinition,
} from "#model/objects/propertyKinds.ts"
import { iterationDays, linkedIdsOf, selectedOptions } from "#model/objects/propertyValues.ts"
import { type DatabaseView, databaseOf, type ViewFilter } from "#model/views/viewDefinitions.ts"
import { formatDateTime, propertyValueText } from "#objects/properties/propertyText.ts"
import { capPreviewGroups } from "../collections/views/queryCollection.ts"
import { usePrintContext } from "./printContext.ts"

const mostObjects = 20
const mostColumns = 4

const printCellText = (
  object: ObjectRecord,
  column: string,
  properties: readonly PropertyDefinition[],
  { language, titleOf }: TextWriting,
): string => {
  const titles = (field: { readonly id: string }) =>
    joinItems(linkedIdsOf(object.properties, field).map(titleOf), language)
  switch (column) {
    case "class":
      return classLabel(object.objectClassId, language)
    case "tags":
      return titles({ id: "tags" })
    case "iteration":
      return joinItems(iterationDays(object.properties), language)
    case "created":
      return formatDateTime(object.createdAt, language)
    case "updated":
      return formatDateTime(object.lastUpdated, language)
  }
  const property = propertyOfField(column, properties)
  if (!property) return ""
  if (isObjectProperty(property)) return titles(property)
  if (!isLabelProperty(property)) return propertyValueText(object, property, language)
  const options = selectedOptions(object.properties, property)
  return joinItems(
    options.map(option => optionWords(option, language)),
    language,
  )
}

interface PrintDatabaseProps {
  readonly object: ObjectRecord
  readonly viewId: string | null
}

/** The first objects of a database that stands in the note, as a table whatever its layout. */
export const PrintDatabase = ({ object, viewId }: PrintDatabaseProps) => {
  const definition = databaseOf(object)
  const view = definition && pickView(definition.views, viewId)
  if (!definition || !view) {
    return (
      <div className="print-database">
        <strong>{object.title}</strong>
        <p>{translate("database.missingSource")}</p>
      </div>
    )
  }
  const { scope, fixed } = databaseScope(definition)
  return (
    <div className="print-database">
      <strong>{object.title}</strong>
      <ViewTable scope={scope} filters={[...fixed, ...view.filters]} view={view} />
    </div>
  )
}

interface ViewTableProps {
  readonly scope: CollectionScope
  readonly filters: readonly ViewFilter[]
  readonly view: DatabaseView
}

const ViewTable = ({ scope, filters, view }: ViewTableProps) => {
  const context = useQueryContext(usePrintContext().noteId, filters)
  const { groups, properties, titleOf } = useViewQuery(scope, filters, view, context)
  const { groups: shown, total } = capPreviewGroups(groups, "table", mostObjects)
  const columns = visibleColumns(view, scope, properties).slice(0, mostColumns)
  const writing = { language: currentLanguage(), titleOf }
  return (
    <>
      <table data-print-pending={isReadingLinks(context, filters) ? "" : undefined}>
        <thead>
          <tr>
            <th>{translate("notesDb.titleField")}</th>
            {columns.map(column => (
              <th key={column}>{fieldLabel(column, properties)}</th>
            ))}
          </tr>
        </thead>
        {shown.map(({ key, label, objects }) => (
          <tbody key={key}>
            {label && (
              <tr>
                <th colSpan={columns.length + 1}>{label}</th>
              </tr>
            )}
            {objects.map(item => (
              <tr key={item.id}>
                <td>{item.title}</td>
                {columns.map(column => (
                  <td key={column}>{printCellText(item, column, properties, writing)}</td>
                ))}
              </tr>
            ))}
          </tbody>
        ))}
      </table>
      <p className="print-caption">{translate("print.total", { count: total })}</p>
    </>
  )
}
