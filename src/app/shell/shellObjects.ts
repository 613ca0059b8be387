/** Which objects the shells list, and how they are told of an object and of its class. */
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

/** What counts as a note in the lists of the shells. */
export const listedNotes = (objects: Iterable<ObjectRecord>): ObjectRecord[] =>
  [...objects].filter(object => isLive(object) && hasNotes(object.objectClassId))

export const newestFirst = (a: ObjectRecord, b: ObjectRecord): number =>
  b.lastUpdated - a.lastUpdated

const recentDays = 14
const recentCount = 40
const offlineLimit = 120

/** The notes that a phone should have at hand without a network, the likeliest first. */
export const offlinePreloadIds = (
  objects: ReadonlyMap<string, ObjectRecord>,
  favorites: readonly string[],
  visited: readonly string[],
  today: string,
): string[] => {
  const firstDay = addDays(today, -recentDays)
  const days = [...objects.values()].filter(object => (dailyNoteDay(object) ?? "") >= firstDay)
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
  return [...new Set(ids)].filter(isThere).slice(0, offlineLimit)
}

/** The words that the shells know classes by. */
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
  /** Titles. */
  readonly tags: readonly string[]
  readonly updatedAt: number
  /** From 1 to 5. */
  readonly maturity: number | null
}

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
      const tag = objects.get(tagId)
      return tag && isLive(tag) ? [tag.title] : []
    }),
    updatedAt: lastUpdated,
    maturity: maturityOf(object),
  }
}
