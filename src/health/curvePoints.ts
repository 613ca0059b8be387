/*
 * Turns stored daily scores and today's total into points in a unit square, ready to be drawn as a
 * curve. The history is first cut to one rules version and to the window of days, and today's
 * total then replaces a stored one for the same day. Both axes are scaled from what is left.
 */
import { addDays } from "#model/dates/dayMath.ts"
import { clamp } from "#shared/lib/clamp.ts"
import type { HealthSnapshot } from "./healthReport.ts"

export const curveDays = 90

export interface CurvePoint {
  readonly date: string
  readonly total: number
  /** Both from 0 to 1; 0 is left, and at the top. */
  readonly x: number
  readonly y: number
}

export interface Curve {
  readonly points: readonly CurvePoint[]
  readonly low: number
  readonly high: number
}

const smallestRange = 4
const smallestSpan = 6

const dayNumber = (date: string): number => Math.round(Date.parse(`${date}T12:00Z`) / 86_400_000)

const rangeOf = (totals: readonly number[]): { low: number; high: number } => {
  const low = Math.floor(Math.min(...totals))
  const high = Math.ceil(Math.max(...totals))
  if (high - low >= smallestRange) return { low, high }
  // Centres a narrow range: totals 41.2 and 42 give 41 to 42, then 39 to 43.
  const middle = Math.floor((low + high) / 2 - smallestRange / 2)
  // Totals that are all 100 would give 98 to 102, so the range is moved to 96 to 100.
  const shifted = clamp(middle, 0, 100 - smallestRange)
  return { low: shifted, high: shifted + smallestRange }
}

/** Without two points there is no curve. */
export const curvePoints = (
  history: readonly HealthSnapshot[],
  today: string,
  version: number,
  total: number,
): Curve | null => {
  const first = addDays(today, 1 - curveDays)
  const totals = new Map(
    history
      .filter(entry => entry.version === version && entry.date >= first && entry.date <= today)
      .map(entry => [entry.date, entry.total]),
  )
  totals.set(today, total)
  if (totals.size < 2) return null
  const days = [...totals].sort(([a], [b]) => (a < b ? -1 : 1))
  const end = dayNumber(today)
  // The minimum span also keeps the division by end - start away from zero.
  const start = Math.min(dayNumber(days[0]![0]), end - smallestSpan)
  const { low, high } = rangeOf([...totals.values()])
  return {
    low,
    high,
    points: days.map(([date, value]) => ({
      date,
      total: value,
      x: (dayNumber(date) - start) / (end - start),
      y: (high - value) / (high - low),
    })),
  }
}
