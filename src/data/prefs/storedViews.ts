/** The views of the notes page and of tags, which all devices share. */

import { outlineStore } from "#model/store/outlineStore.ts"
import type { DatabaseView } from "#model/views/viewDefinitions.ts"
import { databaseOf, parseStoredViews, type ViewFilter } from "#model/views/viewDefinitions.ts"
import { sharedSetting } from "./sharedSetting.ts"

/** By place. Places whose views were never changed have no entry. */
export const storedViews = sharedSetting<ReadonlyMap<string, readonly DatabaseView[]>>({
  key: "views",
  scope: "space",
  parse: parseStoredViews,
  serialize: views => JSON.stringify(Object.fromEntries(views)),
})

/** How many views of lists and databases filter by a property. */
export const countViewsFilteredBy = (propertyId: string): number => {
  const asks = ({ field }: ViewFilter) => field === `p:${propertyId}`
  const databases = [...outlineStore.getState().objects.values()].flatMap(
    object => databaseOf(object) ?? [],
  )
  const lists = [
    ...[...storedViews.get().values()].map(views => ({ filters: [], views })),
    ...databases,
  ]
  return lists.reduce(
    (count, { filters, views }) =>
      count + (filters.some(asks) ? views : views.filter(view => view.filters.some(asks))).length,
    0,
  )
}
