/*
 * Draws the rows of a database as a plain table for paper, queried through the collection view
 * hooks rather than taken from the prepared print model. PrintDatabase settles the view, the
 * filters and the row limit; ViewTable then runs the query, caps the groups and writes the cells
 * as text. While links are still being read, the table carries a pending attribute, and
 * waitForPrintRender holds printing back until that attribute is gone.
 */
import { type CollectionScope, databaseScope } from "#collections/views/scopeFields.ts"
import {
  isReadingLinks,
  useQueryContext,
  useViewQuery,
} from "#collections/views/useDatabaseView.ts"
import { visibleColumns } from "#collections/views/viewColumns.ts"
import { groupWords } from "#collections/views/viewGroups.ts"
import { fieldLabel } from "#collections/views/viewLabels.tsx"
import { pickView } from "#collections/views/viewLists.ts"
import { viewCellText } from "#exports/databaseBlocks.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { type DatabaseView, databaseOf, type ViewFilter } from "#model/views/viewDefinitions.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { capPreviewGroups } from "../collections/views/queryCollection.ts"
import { usePrintContext } from "./printContext.ts"

const mostInNote = 20
/** More rows would take minutes to draw, and need too much paper. */
const mostOnPage = 1000
/**
 * The title has a column of its own, so a table is at most five columns wide.
 */
const mostColumns = 4

interface PrintDatabaseProps {
  readonly object: ObjectRecord
  readonly viewId: string | null
}

/**
 * The first rows of a database as a table, whatever its layout. A database that is printed by
 * itself shows more of them than one inside a note.
 */
export const PrintDatabase = ({ object, viewId }: PrintDatabaseProps) => {
  // The database is the page itself when its id is that of the printed note. Then the title above
  // the table is left out and the higher row limit holds.
  const isPage = object.id === usePrintContext().noteId
  const definition = databaseOf(object)
  // Stays empty without a definition, so the check below covers a missing definition and a missing
  // view alike.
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
      {!isPage && <strong>{object.title}</strong>}
      <ViewTable
        scope={scope}
        filters={[...fixed, ...view.filters]}
        view={view}
        most={isPage ? mostOnPage : mostInNote}
      />
    </div>
  )
}

interface ViewTableProps {
  readonly scope: CollectionScope
  readonly filters: readonly ViewFilter[]
  readonly view: DatabaseView
  readonly most: number
}

const ViewTable = ({ scope, filters, view, most }: ViewTableProps) => {
  // The query context belongs to the printed note, which isn't the database when that is drawn
  // inside another note.
  const context = useQueryContext(usePrintContext().noteId, filters)
  const { groups, properties, titleOf } = useViewQuery(scope, filters, view, context)
  // Capped as a table even if the view has another layout, because a table is what gets drawn
  // here.
  const { groups: shown, total } = capPreviewGroups(groups, "table", most)
  // Keeps the first four visible columns in the view's order; of seven, the last three are
  // dropped.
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
        {shown.map(group => (
          <tbody key={group.key}>
            {group.label && (
              <tr>
                <th colSpan={columns.length + 1}>{groupWords(group)}</th>
              </tr>
            )}
            {group.objects.map(item => (
              <tr key={item.id}>
                <td lang={textLanguageHint(item.title)}>{item.title}</td>
                {columns.map(column => (
                  <td key={column}>{viewCellText(item, column, properties, writing)}</td>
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
