/** Shortens the groups of a view where only the first objects are shown. */
import { defaultPreviewCount } from "#model/kinds/embedDisplay.ts"
import type { DatabaseView } from "#model/views/viewDefinitions.ts"
import type { ViewGroup } from "./queryCollection.ts"

type Groups = readonly ViewGroup[]

const first = (group: ViewGroup, count: number): ViewGroup => ({
  ...group,
  objects: group.objects.slice(0, count),
  total: group.objects.length,
})

const countObjects = (groups: Groups): number =>
  new Set(groups.flatMap(group => group.objects.map(({ id }) => id))).size

/** A board gives each column the limit; in other layouts all groups share it. */
export const capPreviewGroups = (
  groups: Groups,
  layout: DatabaseView["layout"],
  limit = defaultPreviewCount(layout, null),
): { groups: Groups; shown: number; total: number } => {
  let left = limit
  const capped = groups.flatMap(group => {
    if (layout === "board") return [first(group, limit)]
    const kept = first(group, left)
    left -= kept.objects.length
    return kept.objects.length ? [kept] : []
  })
  return { groups: capped, shown: countObjects(capped), total: countObjects(groups) }
}

/** Folded groups cost nothing of the limit, since one sees only their headings. */
export const cutPreviewGroups = (
  groups: Groups,
  limit: number,
  collapsed: readonly string[] = [],
): Groups => {
  let left = limit
  const shown: ViewGroup[] = []
  for (const group of groups) {
    if (left <= 0) break
    if (group.label && collapsed.includes(group.key)) {
      shown.push(group)
      continue
    }
    shown.push(group.objects.length > left ? first(group, left) : group)
    left -= group.objects.length
  }
  return shown
}
