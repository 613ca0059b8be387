/** The objects that native shells list, and the form in which they get them. */
import {
  type ClassIconName,
  classColors,
  classIconName,
} from "#core/navigation/classLooks/classAppearance.tsx"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { readIcon } from "#model/links/iconsAndCovers.ts"
import { type BuiltinClassId, classIds } from "#model/objects/builtinClasses.ts"
import { maturityProperty, ratingLevelOf } from "#model/objects/builtinProperties.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { linkedIdsOf, tagsOf } from "#model/objects/propertyValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/** The objects that the shells list as notes. */
export const listedNotes = (objects: Iterable<ObjectRecord>): ObjectRecord[] =>
  [...objects].filter(object => isLive(object) && hasNotes(object.objectClassId))

/**
 * Puts the largest time first. Records with equal times keep the order they came in, since the
 * sort is stable.
 */
export const newestFirst = (a: ObjectRecord, b: ObjectRecord): number =>
  b.lastUpdated - a.lastUpdated

const recentDays = 14
const recentCount = 40
/**
 * Holds for all groups together. With 120 live favourites there is no room left for days, visits
 * or changed notes.
 */
const offlineLimit = 120

/** Notes that a phone should keep for offline use, most likely ones first. */
export const offlinePreloadIds = (
  objects: ReadonlyMap<string, ObjectRecord>,
  favorites: readonly string[],
  visited: readonly string[],
  today: string,
): string[] => {
  // The bound itself still counts: for 2026-03-10 it is 2026-02-24. There is no upper bound, so
  // notes of coming days are taken too.
  const firstDay = addDays(today, -recentDays)
  // Days are compared as text, which matches the order of time as long as they are written as
  // YYYY-MM-DD.
  const days = [...objects.values()].filter(object => (dailyNoteDay(object) ?? "") >= firstDay)
  // Daily notes stay out of this group, so one from before the window gets in only as a favourite
  // or a visit. The filters return a new array, so sorting it in place changes nothing for the
  // caller.
  const changed = listedNotes(objects.values())
    .filter(object => dailyNoteDay(object) === null)
    .sort(newestFirst)
  const ids = [
    ...favorites,
    ...days.map(({ id }) => id),
    ...visited.slice(0, recentCount),
    ...changed.slice(0, recentCount).map(({ id }) => id),
  ]
  const isThere = (id: string) => {
    const object = objects.get(id)
    return object !== undefined && isLive(object)
  }
  // The set keeps the first position of an id that several groups name. Missing and deleted ids go
  // before the cut, so they take none of the 120 places.
  return [...new Set(ids)].filter(isThere).slice(0, offlineLimit)
}

/** The names that the shells use for the built-in classes. */
const classKinds: ReadonlyMap<string, string> = new Map<BuiltinClassId, string>([
  [classIds.concept, "concept"],
  [classIds.idea, "idea"],
  [classIds.page, "page"],
  [classIds.book, "book"],
  [classIds.movie, "movie"],
  [classIds.person, "person"],
  [classIds.dailyNote, "daily"],
  [classIds.period, "time"],
  [classIds.okr, "okr"],
  [classIds.task, "task"],
  [classIds.database, "database"],
  [classIds.tag, "tag"],
  [classIds.template, "template"],
])

/**
 * Any id without an entry above is reported as "custom", so the shell gets a name in every case.
 */
export const classKind = (classId: string): string => classKinds.get(classId) ?? "custom"

interface ClassLook {
  readonly typeIcon: ClassIconName
  readonly typeColor: { readonly light: string; readonly dark: string }
}

const classLook = (classId: string): ClassLook => ({
  typeIcon: classIconName(classId),
  typeColor: classColors(classId),
})

export interface ClassChoice extends ClassLook {
  readonly id: string
  readonly label: string
}

export const classChoice = (id: string): ClassChoice => ({
  id,
  label: classLabel(id),
  ...classLook(id),
})

export interface ShellObjectSummary extends ClassLook {
  readonly id: string
  readonly title: string
  readonly icon: string | null
  readonly kind: string
  readonly className: string
  /** The titles of the tags. */
  readonly tags: readonly string[]
  readonly updatedAt: number
  /** A number from 1 to 5. */
  readonly maturity: number | null
}

/**
 * Only the first linked option counts. A level from another scale gives null, so it can't be
 * mistaken for a maturity.
 */
const maturityOf = ({ properties }: ObjectRecord): number | null => {
  const [option = ""] = linkedIdsOf(properties, maturityProperty)
  const rating = ratingLevelOf(option)
  return rating?.scale === "maturity" ? rating.level : null
}

export const shellObjectSummary = (object: ObjectRecord): ShellObjectSummary => {
  const { objects } = outlineStore.getState()
  const { id, title, objectClassId, lastUpdated } = object
  return {
    id,
    title,
    icon: readIcon(object) ?? null,
    kind: classKind(objectClassId),
    ...classLook(objectClassId),
    className: classLabel(objectClassId),
    tags: tagsOf(object).flatMap(tagId => {
      // A tag that is missing or in the trash yields an empty array, which flatMap drops, so the
      // titles have no gaps.
      const tag = objects.get(tagId)
      return tag && isLive(tag) ? [tag.title] : []
    }),
    updatedAt: lastUpdated,
    maturity: maturityOf(object),
  }
}
