/** What a database object shows, as it is kept in its `database` property. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { classesOrderedBy, classIds } from "../objects/builtinClasses.ts"
import { customClassIds } from "../objects/classRegistry.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import { type DatabaseView, parseFilters, parseViews, type ViewFilter } from "./viewDefinitions.ts"

export interface DatabaseDefinition {
  readonly classIds: readonly string[]
  /** They hold under every view. */
  readonly filters: readonly ViewFilter[]
  readonly views: readonly DatabaseView[]
}

export const defaultDatabaseViews: readonly DatabaseView[] = [
  {
    id: "all",
    layout: "table",
    filters: [],
    sorts: [{ field: "updated", desc: true }],
    group: null,
  },
]

/** The classes whose objects can be listed, in the order in which they are offered. */
export const listedClassIds = (): readonly string[] => [
  ...classesOrderedBy("listed"),
  ...customClassIds(),
]

/** Null when none of its classes is there (any more). */
export const parseDatabaseDefinition = (raw: unknown): DatabaseDefinition | null => {
  if (!isRecord(raw) || !Array.isArray(raw.classIds)) return null
  const listed = new Set<unknown>(listedClassIds())
  const shown = [...new Set<string>(raw.classIds.filter(id => listed.has(id)))]
  if (!shown.length) return null
  const views = Array.isArray(raw.views) ? parseViews(raw.views) : []
  return {
    classIds: shown,
    filters: parseFilters(raw.filters),
    views: views.length ? views : defaultDatabaseViews,
  }
}

export const databaseOf = ({
  objectClassId,
  properties,
}: Pick<ObjectRecord, "objectClassId" | "properties">): DatabaseDefinition | null =>
  objectClassId === classIds.database ? parseDatabaseDefinition(properties.database) : null

/** Those in the trash count too, since they can come back. */
export const databasesUsingClass = (
  classId: string,
  objects: Iterable<ObjectRecord>,
): ObjectRecord[] =>
  [...objects].filter(({ objectClassId, properties }) => {
    if (objectClassId !== classIds.database || !isRecord(properties.database)) return false
    const listed = properties.database.classIds
    return Array.isArray(listed) && listed.includes(classId)
  })
