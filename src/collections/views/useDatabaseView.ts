/** Evaluates a view for components, and only again when something has changed that it depends on. */

import { useCallback, useEffect, useMemo, useState } from "react"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { useTimeZone, useToday } from "#model/dates/useToday.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { labelSet } from "#model/objects/classLabels.ts"
import { derivedFromObjects, type Objects } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import type { DatabaseView, ViewFilter } from "#model/views/viewDefinitions.ts"
import { viewLayouts } from "#model/views/viewLayouts.ts"
import type { QueryContext } from "./matchesFilter.ts"
import {
  capPreviewGroups,
  type QueryOptions,
  queryCollection,
  searchSelector,
  sortedObjects,
  viewSelector,
} from "./queryCollection.ts"
import {
  allNotesScope,
  type CollectionScope,
  isDateFilter,
  scopeProperties,
} from "./scopeFields.ts"
import { columnWidth, visibleColumns } from "./viewColumns.ts"
import { effectiveGroup, type ViewGroup } from "./viewGroups.ts"

type Links = ReadonlyMap<string, ReadonlySet<string>>

const noLinks: Links = new Map()

export const linkTargets = (
  filters: readonly ViewFilter[],
  holderId: string | undefined,
): string[] => {
  const values = filters.flatMap(filter =>
    !isDateFilter(filter) && filter.field === "links" ? filter.values : [],
  )
  return [...new Set(values.flatMap(id => (id === "@this" ? (holderId ?? []) : id)))].sort()
}

export const readLinking = async (targets: readonly string[]): Promise<Links> => {
  if (targets.length === 0) return noLinks
  const { pairs } = await dataStore.linkingObjects({ targets })
  const linking = new Map<string, Set<string>>()
  for (const { target_id, object_id } of pairs) {
    const sources = linking.get(target_id) ?? new Set()
    linking.set(target_id, sources.add(object_id))
  }
  return linking
}

/** What filters ask about the note that holds the view, and about links between notes. */
export const useQueryContext = (
  holderId: string | undefined,
  filters: readonly ViewFilter[],
): QueryContext => {
  const holder = useOutlineStore(({ objects }) => objects.get(holderId ?? ""))
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const thisDay = dailyNoteDay(holder) ?? undefined
  const key = linkTargets(filters, holderId).join()
  const [found, setFound] = useState<{ key: string; linking: Links }>({ key: "", linking: noLinks })
  useEffect(() => {
    if (!key) return
    let isWanted = true
    const read = async () => {
      const linking = await readLinking(key.split(","))
      if (isWanted) setFound({ key, linking })
    }
    read().catch(() => {})
    return () => {
      isWanted = false
    }
  }, [key, dataVersion])
  const linking = found.key === key ? found.linking : noLinks
  return useMemo(
    () => ({ ...(holderId && { thisId: holderId }), ...(thisDay && { thisDay }), linking }),
    [holderId, thisDay, linking],
  )
}

/** Whether links are still being read. Until then, filters on links find nothing. */
export const isReadingLinks = (
  { thisId, linking }: QueryContext,
  filters: readonly ViewFilter[],
): boolean => linking === noLinks && linkTargets(filters, thisId).length > 0

interface QueriedView {
  readonly groups: readonly ViewGroup[]
  readonly properties: readonly PropertyDefinition[]
  readonly group: string
  readonly titleOf: (id: string) => string
  /** Whether rows show the tag. Those of a list of one tag leave that tag out. */
  readonly liveTag: (id: string) => boolean
  /** Whether the view would show this object now. */
  readonly isListed: (object: ObjectRecord) => boolean
}

/**
 * Names of objects. The record stays the same value until a name changes, or every typed word
 * would draw all rows again.
 */
const lookupsIn = derivedFromObjects(
  objects => ({
    titleOf: (id: string) => objects.get(id)?.title ?? id,
    liveTag: (id: string) => {
      const tag = objects.get(id)
      return tag !== undefined && isLive(tag)
    },
  }),
  (old, now) => old?.title !== now?.title || old?.deletedAt !== now?.deletedAt,
)

/** The tag that all objects of a view have, if the view is about one. */
const commonTag = (
  { tag }: CollectionScope,
  filters: readonly ViewFilter[],
): string | null | undefined =>
  tag ??
  filters
    .filter(filter => !isDateFilter(filter))
    .find(({ field, op, values }) => field === "tag" && op === "is" && values.length === 1)
    ?.values[0]

/** The visible columns. The list stays the same value until these change. */
export const useVisibleColumns = (
  view: Pick<DatabaseView, "columns" | "layout" | "group">,
  scope: CollectionScope,
  properties: readonly PropertyDefinition[],
): readonly string[] =>
  useMemo(
    () => visibleColumns(view, scope, properties),
    [view.columns?.join(), view.layout, view.group, scope.classId, properties],
  )

/**
 * All groups of a view. `scope` and `filters` may be new records at every call. `pressed` has rows that
 * keep their places.
 */
export const useViewQuery = (
  scope: CollectionScope,
  filters: readonly ViewFilter[],
  view: Pick<DatabaseView, "layout" | "sorts" | "group">,
  context: QueryContext,
  search?: string,
  pressed?: ReadonlyMap<string, Objects>,
): QueriedView => {
  const objects = useOutlineStore(state => state.objects)
  const classes = useStoredClasses()
  const language = useLanguage()
  const timeZone = useTimeZone()
  const today = useToday()
  const question = JSON.stringify([scope, filters, view.layout, view.sorts, view.group])
  const properties = useMemo(() => scopeProperties(scope, filters), [question, classes])
  const group = effectiveGroup(view, scope, properties)
  const { titleOf, liveTag } = lookupsIn(objects)
  const sorts = { filters, sorts: view.sorts }
  // A search runs at every letter, but only over the objects that the view shows anyway.
  const sortedIn = useMemo(() => {
    const surroundings = { today, labels: labelSet(language), context }
    const isShown = viewSelector(scope, sorts, surroundings)
    return derivedFromObjects(
      all => sortedObjects(all.values(), scope, sorts, surroundings),
      (old, now) => Boolean((old && isShown(old)) || (now && isShown(now))),
    )
  }, [question, classes, today, timeZone, language, context])
  const [groupsIn, isListed] = useMemo(() => {
    const options: QueryOptions = {
      ...sorts,
      group,
      keepEmpty: viewLayouts[view.layout].groupsAreColumns,
      ...(search && { search }),
    }
    const surroundings = { today, titleOf, liveTag, labels: labelSet(language), context }
    const isShown = viewSelector(scope, options, surroundings)
    const isFound = searchSelector(search, titleOf)
    const isListed = (object: ObjectRecord | undefined): boolean =>
      object !== undefined && isShown(object) && isFound(object)
    const groupsIn = derivedFromObjects(
      all => queryCollection(sortedIn(all), scope, options, surroundings),
      (old, now) => isListed(old) || isListed(now),
    )
    return [groupsIn, isListed]
  }, [sortedIn, group, search, titleOf])
  const common = commonTag(scope, filters)
  const showsTag = useCallback((id: string) => id !== common && liveTag(id), [common, liveTag])
  const listed = useMemo(() => {
    const next = objects.edit()
    for (const [id, then] of pressed ?? []) {
      const [old, now] = [then.get(id), objects.get(id)]
      if (old && now && isLive(now)) next.set(id, old)
    }
    return next.finish()
  }, [objects, pressed])
  return { groups: groupsIn(listed), properties, group, titleOf, liveTag: showsTag, isListed }
}

const noView: DatabaseView = {
  id: "",
  layout: "table",
  filters: [],
  sorts: [],
  group: "none",
}

/** The first objects of a view, for embeds and query blocks. */
export const useDatabaseView = (
  scope: CollectionScope | null,
  filters: readonly ViewFilter[],
  view: DatabaseView | null,
  context: QueryContext,
  limit: number,
) => {
  const isShown = scope !== null && view !== null
  const { groups, properties, group, titleOf, liveTag } = useViewQuery(
    scope ?? allNotesScope,
    filters,
    view ?? noView,
    context,
  )
  const preview = useMemo(
    () => capPreviewGroups(isShown ? groups : [], view?.layout ?? "table", limit),
    [isShown, groups, view?.layout, limit],
  )
  const visible = useVisibleColumns(view ?? noView, scope ?? allNotesScope, properties)
  const columns = isShown ? visible : []
  const widths = Object.fromEntries(
    columns.map(column => [column, columnWidth(column, view?.widths, properties)]),
  )
  return {
    preview,
    props: isShown ? properties : [],
    group: isShown ? group : "none",
    columns,
    widths,
    titleOf,
    liveTag,
  }
}

/** The objects of all groups. An object in several groups is listed once, at its first place. */
export const distinctObjects = (groups: readonly ViewGroup[]): ObjectRecord[] => [
  ...new Map(groups.flatMap(({ objects }) => objects.map(object => [object.id, object]))).values(),
]
