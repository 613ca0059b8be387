/** The query of a block: a view of all notes that lives in the note itself. */
import { notesPageOf } from "#model/objects/builtinClasses.ts"
import {
  type DatabaseDefinition,
  type DatabaseView,
  listedClassIds,
  parseView,
  type ViewFilter,
  type ViewSort,
} from "#model/views/viewDefinitions.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { namesClasses } from "../views/scopeFields.ts"

export interface QuerySpec {
  readonly filters: readonly ViewFilter[]
  readonly sorts: readonly ViewSort[]
  readonly layout: DatabaseView["layout"]
  readonly columns?: readonly string[]
}

const defaultSorts: readonly ViewSort[] = [{ field: "updated", desc: true }]

export const parseQuerySpec = (stored: unknown): QuerySpec => {
  const view = isRecord(stored) ? parseView({ ...stored, id: "query", group: "none" }) : null
  if (!view) return { filters: [], sorts: defaultSorts, layout: "table" }
  const { filters, sorts, layout, columns } = view
  return {
    filters,
    sorts: sorts.length ? sorts : defaultSorts,
    layout,
    ...(columns && { columns }),
  }
}

/** A view that evaluates the query; the filters are handed over beside it. */
export const viewOfQuery = ({ sorts, layout, columns }: QuerySpec): DatabaseView => ({
  id: "query",
  layout,
  filters: [],
  sorts,
  group: "none",
  ...(columns && { columns }),
})

/** The database that shows the same. */
export const querySpecToDatabase = (spec: QuerySpec): DatabaseDefinition => {
  const listed = listedClassIds()
  // Tasks show only in a query that names them.
  const unnamed = listed.filter(id => notesPageOf(id) === "listed")
  const named = spec.filters.find(namesClasses)
  const classIds = named?.values.filter(id => listed.includes(id)) ?? []
  return {
    classIds: classIds.length ? classIds : unnamed,
    filters: spec.filters.filter(filter => filter !== named),
    views: [{ ...viewOfQuery(spec), id: "all" }],
  }
}
