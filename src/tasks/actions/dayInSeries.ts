import { addDays, weekdayIndex } from "#model/dates/dayMath.ts"
import { nextOccurrence, type RepeatRule } from "#model/tasks/repeatRules.ts"

/**
 * The day in the series to which a task belongs that was put off, or comes earlier for once. A rule for
 * every few weeks counts from it, or a task that is put off to Monday would come back in the wrong weeks
 * from then on. `past` are the days of earlier occurrences.
 */
export const dayInSeries = (rule: RepeatRule, day: string, past: readonly string[]): string => {
  const { unit, every, weekdays } = rule
  const isInSeries = (other: string) => weekdays?.includes(weekdayIndex(other)) ?? true
  if (unit !== "week" || every === 1 || isInSeries(day)) return day
  const last = past.filter(isInSeries).sort().at(-1)
  const before = [1, 2, 3, 4, 5, 6].map(n => addDays(day, -n)).find(isInSeries)!
  let planned = last ? nextOccurrence(rule, last) : before
  for (let next = planned; next <= day; next = nextOccurrence(rule, next)) planned = next
  return planned
}
