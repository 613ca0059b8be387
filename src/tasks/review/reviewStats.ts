/**
 * Statistics of a habit: how many notes were worked on again and how many were made on each day. They
 * are compared with fixed targets, for a streak and a heat map.
 */
import { addDays, monthOf, weekDays, weekdayIndex } from "#model/dates/dayMath.ts"
import { groupIn, type Objects } from "#model/objects/objectGroups.ts"
import { notesByDay } from "../activity/daySummary.ts"

export interface DayCount {
  readonly iterated: number
  readonly created: number
}

export const reviewTargets: DayCount = { iterated: 5, created: 10 }

/** Days without an entry have no notes. */
type DayCounts = Pick<ReadonlyMap<string, DayCount>, "get">

const nothing: DayCount = { iterated: 0, created: 0 }

const countOn = (counts: DayCounts, day: string): DayCount => counts.get(day) ?? nothing

export const reviewDayCounts = (objects: Objects): DayCounts => {
  const groups = notesByDay(objects)
  return {
    get: day => ({
      iterated: groupIn(groups, `iterated ${day}`).size,
      created: groupIn(groups, `created ${day}`).size,
    }),
  }
}

/** From 0 for an empty day to 3 for one that met both targets. */
type ReviewLevel = 0 | 1 | 2 | 3

export const reviewLevel = ({ iterated, created }: DayCount): ReviewLevel => {
  const met = [iterated >= reviewTargets.iterated, created >= reviewTargets.created]
  if (met.every(Boolean)) return 3
  if (met.some(Boolean)) return 2
  return iterated + created > 0 ? 1 : 0
}

const isMet = (counts: DayCounts, day: string): boolean => reviewLevel(countOn(counts, day)) === 3

/** The number of days in a row that met the targets. Today doesn't end the streak before it is over. */
export const reviewStreak = (counts: DayCounts, today: string): number => {
  let day = isMet(counts, today) ? today : addDays(today, -1)
  let streak = 0
  for (; isMet(counts, day); day = addDays(day, -1)) streak++
  return streak
}

export const reviewMonthMet = (counts: DayCounts, today: string): number => {
  let met = 0
  for (let day = today; monthOf(day) === monthOf(today); day = addDays(day, -1)) {
    if (isMet(counts, day)) met++
  }
  return met
}

export const reviewWeekTotals = (counts: DayCounts, today: string): DayCount => {
  const days = weekDays(today).filter(day => day <= today)
  const sumOf = (kind: keyof DayCount) =>
    days.reduce((sum, day) => sum + countOn(counts, day)[kind], 0)
  return { iterated: sumOf("iterated"), created: sumOf("created") }
}

export interface HeatCell {
  readonly day: string
  readonly count: DayCount
  readonly level: ReviewLevel
  readonly future: boolean
}

interface ReviewGrid {
  /** One column for each week, from Monday to Sunday. The last one is the current week. */
  readonly columns: readonly (readonly HeatCell[])[]
  /** The month that begins in each column, as YYYY-MM. Null for columns without a label. */
  readonly months: readonly (string | null)[]
}

export const reviewGrid = (counts: DayCounts, today: string, weeks = 12): ReviewGrid => {
  const thisMonday = addDays(today, -weekdayIndex(today))
  const mondays = Array.from({ length: weeks }, (_, i) => addDays(thisMonday, 7 * (i + 1 - weeks)))
  const cellOf = (day: string): HeatCell => {
    const future = day > today
    const count = future ? nothing : countOn(counts, day)
    return { day, count, level: reviewLevel(count), future }
  }
  const starts = mondays.map(monthOf)
  return {
    columns: mondays.map(monday => weekDays(monday).map(cellOf)),
    months: starts.map((month, i) => {
      // A label in the first column needs two more weeks of the same month, or the
      // next label would cover it.
      const isLabelled = i === 0 ? weeks > 2 && starts[1] === starts[2] : month !== starts[i - 1]
      return isLabelled ? month : null
    }),
  }
}

/** The levels of all days up to today as a text of digits, for widgets outside of the application. */
export const reviewLevels = (
  counts: DayCounts,
  today: string,
  weeks = 53,
): { start: string; levels: string } => {
  const cells = reviewGrid(counts, today, weeks).columns.flat()
  const past = cells.filter(({ future }) => !future)
  return { start: past[0]?.day ?? today, levels: past.map(({ level }) => level).join("") }
}

export interface ReviewSummary extends ReviewGrid {
  readonly today: DayCount
  readonly met: boolean
  readonly monthMet: number
  readonly streak: number
  readonly week: DayCount
}

export const reviewSummary = (counts: DayCounts, today: string): ReviewSummary => ({
  today: countOn(counts, today),
  met: isMet(counts, today),
  monthMet: reviewMonthMet(counts, today),
  streak: reviewStreak(counts, today),
  week: reviewWeekTotals(counts, today),
  ...reviewGrid(counts, today),
})

export const foldLimit = 6

export const foldList = <Item>(
  list: readonly Item[],
  folded: boolean,
): { shown: readonly Item[]; rest: number; foldable: boolean } => {
  const foldable = list.length > foldLimit
  const shown = folded && foldable ? list.slice(0, foldLimit) : list
  return { shown, rest: list.length - shown.length, foldable }
}
