/** What an object could be that gets the title that was just typed. */
import { isDayString, parsePeriodKey } from "#model/dates/dayMath.ts"
import { classesInCreateMenu, classIds } from "#model/objects/builtinClasses.ts"

interface TitleClasses {
  /** Trimmed, and for a week, month or quarter in its stored form. */
  readonly title: string
  /** The classes to offer at once. */
  readonly direct: readonly string[]
  /** Whether `createMenuClasses` has further ones. */
  readonly more: boolean
}

export const classifyNewTitle = (title: string): TitleClasses => {
  const text = title.trim()
  if (isDayString(text)) return { title: text, direct: [classIds.dailyNote], more: false }
  const period = parsePeriodKey(text)
  if (period) return { title: period.key, direct: [classIds.period], more: false }
  return { title: text, direct: classesInCreateMenu("direct"), more: true }
}

/** Null for a title that is empty or taken. */
export const newObjectCandidate = (
  title: string,
  exists: (title: string) => boolean,
): TitleClasses | null => {
  const classes = classifyNewTitle(title)
  return classes.title && !exists(classes.title) ? classes : null
}

/** The title names the note of a day or a period, which is found or made without waiting. */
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
