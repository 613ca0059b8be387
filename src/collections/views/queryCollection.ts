/** Evaluates a view in memory: it selects objects, sorts them and puts them into groups. */

import { plainKey, plainTextFinder } from "#model/find/searchTerms.ts"
import type { Language } from "#model/i18n/languages.ts"
import { currentLanguage } from "#model/i18n/translate.ts"
import { notesPageOf } from "#model/objects/builtinClasses.ts"
import { customProperties, installedClasses } from "#model/objects/classRegistry.ts"
import { cacheLast } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { nameMatcher } from "#model/titles/nameMatching.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import type { ViewFilter, ViewSort } from "#model/views/viewDefinitions.ts"
import { previewCountOf, type ViewLayout, viewLayouts } from "#model/views/viewLayouts.ts"
import { propertyValueText } from "#shared/objectDisplay/propertyText.ts"
import { matchesFilter, type QueryContext } from "./matchesFilter.ts"
import { type CollectionScope, isFilterGone, namesClasses, scopeProperties } from "./scopeFields.ts"
import { compareBySorts } from "./sortObjects.ts"
import {
  defaultGroupOf,
  type GroupSurroundings,
  type ViewGroup,
  viewGroupsOf,
} from "./viewGroups.ts"

export interface QueryOptions {
  readonly filters: readonly ViewFilter[]
  readonly sorts: readonly ViewSort[]
  /** Absent for the scope's usual groups. */
  readonly group?: string
  readonly search?: string
  /** Keeps groups of options that no object has. Boards show these as empty columns. */
  readonly keepEmpty?: boolean
}

interface QuerySurroundings extends GroupSurroundings {
  readonly context: QueryContext
}

/**
 * Whether a scope without a class shows the object. Tasks are shown only if a filter names them;
 * tags and templates never are.
 */
const isListedInNotes = (
  { objectClassId }: Pick<ObjectRecord, "objectClassId">,
  filters: readonly ViewFilter[],
): boolean => {
  const listed = notesPageOf(objectClassId)
  if (listed !== "whenFiltered") return listed === "listed"
  return filters.some(filter => namesClasses(filter) && filter.values.includes(objectClassId))
}

type TitleOf = QuerySurroundings["titleOf"]

/** What the cells of its row say, except what each note has by itself, as its type and last change. */
const textToSearch = (object: ObjectRecord, language: Language, titleOf: TitleOf): string => {
  const { title, properties, objectClassId } = object
  const own = customProperties(objectClassId).map(property =>
    propertyValueText(object, property, language, titleOf),
  )
  const tags = tagsOf(object).map(titleOf)
  return plainKey(
    [title, ...aliasesOf(object), properties.description ?? "", ...own, ...tags].join("\n"),
  )
}

/**
 * Caches the text of each object, since a search reads all of them at every letter. The cache is
 * cleared when a class, the language or the name of an object changes.
 */
const searchedTexts = cacheLast((language: Language) =>
  cacheLast((_classes: unknown) =>
    cacheLast((titleOf: TitleOf) => {
      const texts = new WeakMap<ObjectRecord, string>()
      return (object: ObjectRecord): string => {
        const text = texts.get(object) ?? textToSearch(object, language, titleOf)
        texts.set(object, text)
        return text
      }
    }),
  ),
)

type Selector = (object: ObjectRecord) => boolean

/** A function that says whether a search finds an object. */
export const searchSelector = (search = "", titleOf: TitleOf): Selector => {
  if (!search.trim()) return () => true
  const textOf = searchedTexts(currentLanguage())(installedClasses())(titleOf)
  const holdsTerms = plainTextFinder(search)
  const matchOf = nameMatcher(search)
  return object => holdsTerms(textOf(object)) || matchOf(object) !== null
}

/** A function that says whether a view shows an object, without a search. */
export const viewSelector = (
  scope: CollectionScope,
  { filters }: Pick<QueryOptions, "filters">,
  { today, context }: Pick<QuerySurroundings, "today" | "context">,
): Selector => {
  const properties = scopeProperties(scope, filters)
  const present = filters.filter(filter => !isFilterGone(filter))
  const tags = scope.tag ? (scope.tags ?? [scope.tag]) : null
  return object => {
    if (!isLive(object)) return false
    if (scope.classId) {
      if (object.objectClassId !== scope.classId) return false
    } else if (!isListedInNotes(object, filters)) return false
    if (tags && !tagsOf(object).some(tag => tags.includes(tag))) return false
    return present.every(each => matchesFilter(object, each, properties, today, context))
  }
}

/** The objects that a view shows without a search, in its order. */
export const sortedObjects = (
  objects: Iterable<ObjectRecord>,
  scope: CollectionScope,
  options: Pick<QueryOptions, "filters" | "sorts">,
  surroundings: Pick<QuerySurroundings, "today" | "context" | "labels">,
): ObjectRecord[] =>
  [...objects]
    .filter(viewSelector(scope, options, surroundings))
    .sort(
      compareBySorts(
        options.sorts,
        scopeProperties(scope, options.filters),
        surroundings.labels.locale,
      ),
    )

/** Searches the objects of `sortedObjects`, and puts them into groups. */
export const queryCollection = (
  sorted: readonly ObjectRecord[],
  scope: CollectionScope,
  options: QueryOptions,
  surroundings: QuerySurroundings,
): ViewGroup[] => {
  const { filters, sorts, group = defaultGroupOf(scope.classId), keepEmpty = false } = options
  const shown = sorted.filter(searchSelector(options.search, surroundings.titleOf))
  const properties = scopeProperties(scope, filters)
  return viewGroupsOf(shown, group, properties, surroundings, { sorts, keepEmpty })
}

// Shortens the groups of a view, for previews that show only the first objects

type Groups = readonly ViewGroup[]

const first = (group: ViewGroup, count: number): ViewGroup => ({
  ...group,
  objects: group.objects.slice(0, count),
  total: group.objects.length,
})

const countObjects = (groups: Groups): number =>
  new Set(groups.flatMap(group => group.objects.map(({ id }) => id))).size

/** Where groups are columns, the limit holds for each one. In other layouts all groups share it. */
export const capPreviewGroups = (
  groups: Groups,
  layout: ViewLayout,
  limit = previewCountOf(layout, null),
): { groups: Groups; shown: number; total: number } => {
  let remaining = limit
  const capped = groups.flatMap(group => {
    if (viewLayouts[layout].groupsAreColumns) return [first(group, limit)]
    const kept = first(group, remaining)
    remaining -= kept.objects.length
    return kept.objects.length ? [kept] : []
  })
  return { groups: capped, shown: countObjects(capped), total: countObjects(groups) }
}

/** Folded groups don't use up the limit, since only their heads are visible. */
export const cutPreviewGroups = (
  groups: Groups,
  limit: number,
  collapsed: readonly string[] = [],
): Groups => {
  let remaining = limit
  const shown: ViewGroup[] = []
  for (const group of groups) {
    if (remaining <= 0) break
    if (group.label && collapsed.includes(group.key)) {
      shown.push(group)
      continue
    }
    shown.push(group.objects.length > remaining ? first(group, remaining) : group)
    remaining -= group.objects.length
  }
  return shown
}
