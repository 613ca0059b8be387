/*
 * Turns the stored daily scores into a small line chart of the last 90 days. curvePoints filters
 * the history, puts in the current score and scales everything to shares between 0 and 1, or
 * returns null when there is no line to draw. HealthCurve passes that result to Chart or shows a
 * placeholder. Chart maps the shares to SVG units for the line and to percentages for the marker,
 * and keeps the hovered point as its only state.
 */
import { useState } from "react"
import { addDays, dayNumber } from "#model/dates/dayMath.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { EmptyState } from "#shared/controls/Placeholders.tsx"
import { clamp } from "#shared/lib/clamp.ts"
import type { HealthSnapshot } from "./healthScores.ts"

const curveDays = 90

interface CurvePoint {
  readonly date: string
  readonly total: number
  /** From 0 to 1, measured from the top left. */
  readonly x: number
  /**
   * The highest value of the axis is 0 and the lowest 1, as screen coordinates grow downwards.
   */
  readonly y: number
}

interface Curve {
  readonly points: readonly CurvePoint[]
  readonly low: number
  readonly high: number
}

/**
 * In points of the score. It keeps tiny changes from looking dramatic, and keeps high - low above
 * zero, by which curvePoints divides.
 */
const smallestRange = 4
/**
 * In days. It keeps end - start above zero and stops two neighbouring days from filling the whole
 * width.
 */
const smallestSpan = 6

/**
 * Rounds outwards to whole numbers, then widens a narrow range around its middle. Totals from 71.2
 * to 72.6 give 71 and 73, which becomes 70 to 74. Near the top the range is shifted and not cut:
 * 99 to 100 becomes 96 to 100. The list must not be empty, or Math.min returns Infinity.
 */
const rangeOf = (totals: readonly number[]): { low: number; high: number } => {
  const low = Math.floor(Math.min(...totals))
  const high = Math.ceil(Math.max(...totals))
  if (high - low >= smallestRange) return { low, high }
  const middle = Math.floor((low + high) / 2 - smallestRange / 2)
  const shifted = clamp(middle, 0, 100 - smallestRange)
  return { low: shifted, high: shifted + smallestRange }
}

/** Returns nothing if there are fewer than two points. */
export const curvePoints = (
  history: readonly HealthSnapshot[],
  today: string,
  version: number,
  total: number,
): Curve | null => {
  // Today counts as one of the 90 days, so the first is 89 days back. The dates are compared as
  // strings, which needs a format that sorts by time.
  const first = addDays(today, 1 - curveDays)
  const totals = new Map(
    history
      .filter(entry => entry.version === version && entry.date >= first && entry.date <= today)
      .map(entry => [entry.date, entry.total]),
  )
  // Set after the history, so the current total replaces a score stored earlier today and today
  // has a point even before anything is saved.
  totals.set(today, total)
  if (totals.size < 2) return null
  const days = [...totals].sort(([a], [b]) => (a < b ? -1 : 1))
  const end = dayNumber(today)
  // If yesterday is the oldest day, the axis still begins six days back, which puts yesterday at
  // 5/6 and today at 1. With an oldest day ten days back, that day is at 0.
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

/**
 * Serves both as pixels of the box and as units of the viewBox, so one vertical unit is one pixel
 * while the width stretches freely.
 */
const height = 56

const percent = (share: number): string => `${share * 100}%`

/**
 * Needs at least one point, which curvePoints ensures by returning null below two. The marker is
 * an HTML element over the SVG, because the uneven stretching would turn a circle into an ellipse.
 */
const Chart = ({ points, low, high }: Curve) => {
  const [hovered, setHovered] = useState<CurvePoint | null>(null)
  // Without a pointer over the chart, label and marker show the last point, which is today's.
  const shown = hovered ?? points.at(-1)!
  const line = points.map(({ x, y }) => `${x * 100},${y * height}`).join(" ")
  return (
    <>
      <span className="absolute end-0 top-0 text-compact text-muted-foreground tabular-nums">
        {`${formatNumber(shown.total)} · ${shown.date.slice(5)}`}
      </span>
      <div className="mt-2.5 flex gap-2">
        <div
          className="relative flex-1"
          style={{ height }}
          onPointerMove={event => {
            const { left, width } = event.currentTarget.getBoundingClientRect()
            const at = (event.clientX - left) / width
            // Takes the point nearest in horizontal direction, whatever the height of the pointer.
            // With points at 0.83 and 1, a pointer at 0.9 picks the first. At equal distance the
            // earlier point stays.
            setHovered(
              points.reduce((best, point) =>
                Math.abs(point.x - at) < Math.abs(best.x - at) ? point : best,
              ),
            )
          }}
          onPointerLeave={() => setHovered(null)}
        >
          <svg
            aria-hidden
            viewBox={`0 0 100 ${height}`}
            preserveAspectRatio="none"
            className="absolute inset-0 size-full overflow-visible border-b border-border"
          >
            <polygon
              points={`${points[0]!.x * 100},${height} ${line} ${points.at(-1)!.x * 100},${height}`}
              fill="currentColor"
              opacity={0.05}
            />
            <polyline
              points={line}
              fill="none"
              stroke="currentColor"
              strokeWidth={1.5}
              strokeLinejoin="round"
              vectorEffect="non-scaling-stroke"
            />
          </svg>
          {hovered && (
            <span
              className="absolute inset-y-0 w-px bg-border"
              style={{ left: percent(hovered.x) }}
            />
          )}
          <span
            className="absolute size-1.75 -translate-1/2 rounded-full bg-foreground"
            style={{ left: percent(shown.x), top: percent(shown.y) }}
          />
        </div>
        <div className="flex flex-col justify-between text-xs text-muted-foreground tabular-nums">
          <span>{high}</span>
          <span>{low}</span>
        </div>
      </div>
    </>
  )
}

export const HealthCurve = ({ curve }: { readonly curve: Curve | null }) => {
  const title = translate("healthCheck.curveTitle", { days: curveDays })
  return (
    <section aria-label={title} className="relative mt-9">
      <h2 className="text-sm font-medium">{title}</h2>
      {curve ? (
        <Chart {...curve} />
      ) : (
        <EmptyState className="py-1.5 text-compact">
          {translate("healthCheck.curveEmpty")}
        </EmptyState>
      )}
    </section>
  )
}
