/** The list of views that a place offers, and functions that change it. */

import { storedViews } from "#data/prefs/storedViews.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { DatabaseView, ViewSort } from "#model/views/viewDefinitions.ts"
import type { ViewLayout } from "#model/views/viewLayouts.ts"
import { reorderIds } from "#shared/lib/reorderIds.ts"
import type { CollectionScope } from "./scopeFields.ts"

type Views = readonly DatabaseView[]

const newestFirst: readonly ViewSort[] = [{ field: "updated", desc: true }]

/** All tags share one list of views. */
export const viewsScopeKey = ({ classId, tag }: CollectionScope): string =>
  tag ? "tag" : (classId ?? "notes")

/**
 * Has no name, so `viewDisplayName` picks one by the id. The null group leaves the choice to
 * `effectiveGroup`.
 */
const plainView = (id: string, layout: ViewLayout): DatabaseView => ({
  id,
  layout,
  filters: [],
  sorts: newestFirst,
  group: null,
})

/**
 * `all` comes first because `pickView` falls back to the first view. Only concepts also get a
 * board.
 */
const defaultScopeViews = (scopeKey: string): Views => [
  plainView("all", "table"),
  ...(scopeKey === classIds.concept ? [plainView("board", "board")] : []),
  { ...plainView("recent", "list"), group: "day" },
]

/**
 * An empty stored list counts like a missing one. The result thus has at least one view, which
 * `pickView` relies on.
 */
export const scopeViews = (stored: ReadonlyMap<string, Views>, scopeKey: string): Views => {
  const views = stored.get(scopeKey)
  return views?.length ? views : defaultScopeViews(scopeKey)
}

/**
 * Copies the stored map before changing it, so that the current value stays untouched and the
 * views of other scopes are kept.
 */
export const setScopeViews = (scopeKey: string, views: Views): Promise<void> =>
  storedViews.set(new Map(storedViews.get()).set(scopeKey, views))

/**
 * An unknown or missing id gives the first view; `views` must not be empty.
 */
export const pickView = (views: Views, id?: string | null): DatabaseView =>
  views.find(view => view.id === id) ?? views[0]!

// Edits

export const updateView = (views: Views, id: string, patch: Partial<DatabaseView>): Views =>
  views.map(view => (view.id === id ? { ...view, ...patch } : view))

export const addView = (views: Views, newId: string, layout: ViewLayout, name: string): Views => [
  ...views,
  { ...plainView(newId, layout), name },
]

/**
 * Puts the copy right after its original. An unknown id adds nothing.
 */
export const duplicateView = (views: Views, id: string, newId: string, name: string): Views =>
  views.flatMap(view => (view.id === id ? [view, { ...view, id: newId, name }] : [view]))

/** Removes a view, unless it is the last one. */
export const removeView = (views: Views, id: string): Views =>
  views.length > 1 ? views.filter(view => view.id !== id) : views

/** Puts a removed view back in its old place, unless it is in the list again. */
export const bringBackView = (views: Views, view: DatabaseView, at: number): Views =>
  views.some(({ id }) => id === view.id) ? views : views.toSpliced(at, 0, view)

export const moveView = (views: Views, id: string, targetId: string, after: boolean): Views =>
  reorderIds(views, view => view.id, id, targetId, after)
