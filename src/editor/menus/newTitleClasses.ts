/** The types that a new object can have, depending on its title. */
import { isDayString, parsePeriodKey } from "#model/dates/dayMath.ts"
import { classesInCreateMenu, classIds } from "#model/objects/builtinClasses.ts"

interface TitleClasses {
  /** The trimmed title. Weeks, months and quarters are written as in stored titles. */
  readonly title: string
  /** The types that are offered at once. */
  readonly direct: readonly string[]
  /** Whether `createMenuClasses` has further types. */
  readonly more: boolean
}

export const classifyNewTitle = (title: string): TitleClasses => {
  const text = title.trim()
  if (isDayString(text)) return { title: text, direct: [classIds.dailyNote], more: false }
  const period = parsePeriodKey(text)
  if (period) return { title: period.key, direct: [classIds.period], more: false }
  return { title: text, direct: classesInCreateMenu("direct"), more: true }
}

/** The types for a new object. Null if the title is empty or taken. */
export const newObjectCandidate = (
  title: string,
  exists: (title: string) => boolean,
): TitleClasses | null => {
  const classes = classifyNewTitle(title)
  return classes.title && !exists(classes.title) ? classes : null
}

/** Whether the title names a day or a period. Their notes are found or created without waiting. */
export const createsInstantly = (title: string, classId: string): boolean =>
  isDayString(title.trim()) || parsePeriodKey(title, { year: classId === classIds.period }) !== null

export const createMenuClasses = (
  title: string,
  customClassIds: readonly string[],
): readonly string[] => [
  ...classesInCreateMenu("more"),
  ...(parsePeriodKey(title, { year: true })?.unit === "year"
    ? classesInCreateMenu("moreIfYear")
    : []),
  ...customClassIds,
]
