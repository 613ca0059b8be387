/** Which classes the sidebar lists, and in which order. */
import { classesOrderedBy } from "#model/objects/builtinClasses.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { liveByClass, madeOfObjects } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"

/** As many are shown before the user asks for more. */
const shownAtFirst = 4

export const sidebarTypes = (): readonly string[] => [
  ...classesOrderedBy("sidebar"),
  ...customClassIds(),
]

const countedClass = (object: ObjectRecord | undefined): string | null =>
  object && isLive(object) ? object.objectClassId : null

/** The same map until a count changes. */
export const countByClass = madeOfObjects(
  (objects): ReadonlyMap<string, number> =>
    new Map(Array.from(liveByClass(objects), ([classId, { size }]) => [classId, size])),
  (old, now) => countedClass(old) !== countedClass(now),
)

/** The pinned classes, then the fullest. */
export const sidebarTypeOrder = (
  classIds: readonly string[],
  counts: ReadonlyMap<string, number>,
  pinned: readonly string[],
): string[] => {
  const countOf = (id: string) => counts.get(id) ?? 0
  return [
    ...pinned.filter(id => classIds.includes(id)),
    ...classIds.filter(id => !pinned.includes(id)).toSorted((a, b) => countOf(b) - countOf(a)),
  ]
}

/** The class that the notes page is showing is always there. */
export const sidebarTypesShown = (
  ordered: readonly string[],
  showsAll: boolean,
  current: string | null,
): { readonly shown: readonly string[]; readonly hidden: number } => {
  const shown = ordered.filter((id, index) => showsAll || index < shownAtFirst || id === current)
  return { shown, hidden: ordered.length - shown.length }
}
