/** The daily review in the sidebar: today's counts, the streak and a heat map of the last weeks. */
import { Check } from "lucide-react"
import { type MouseEvent, memo, type ReactNode, useCallback, useMemo, useRef } from "react"
import { handleJournalLinkClick } from "#core/navigation/links/linkClicks.tsx"
import { journalDayHref, journalNotes } from "#core/navigation/notes/journalDays.ts"
import { dateFormatter, weekdayLabel } from "#model/dates/dayLabels.ts"
import { parseDay } from "#model/dates/dayMath.ts"
import { useTimeZone, useToday } from "#model/dates/useToday.ts"
import { currentLanguage, formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import {
  type HeatCell,
  type ReviewSummary,
  reviewDayCounts,
  reviewSummary,
  reviewTargets,
} from "./reviewStats.ts"

const shades = ["bg-heat-0", "bg-heat-1", "bg-heat-2", "bg-heat-3"] as const

type PickDay = (event: MouseEvent<HTMLElement>, day: string) => void

interface CellProps {
  readonly cell: HeatCell
  readonly today: string
  readonly onPick?: PickDay | undefined
}

const Cell = ({ cell: { day, count, level, future }, today, onPick }: CellProps) => {
  if (future) return <span />
  const tip = translate("wengu.cellTip", {
    date: day,
    weekday: weekdayLabel(day, "short", currentLanguage()),
    iterated: count.iterated,
    iteratedTarget: reviewTargets.iterated,
    created: count.created,
    createdTarget: reviewTargets.created,
  })
  const pick = (event: MouseEvent<HTMLElement>) => {
    if (onPick) onPick(event, day)
    else event.preventDefault()
  }
  return (
    <a
      href={`#${journalDayHref(day, today)}`}
      tabIndex={-1}
      title={tip}
      data-level={level}
      data-wengu-day={day}
      onClick={pick}
      onAuxClick={event => event.button === 1 && pick(event)}
      className={classNames(
        "relative h-2.25 rounded-[2.5px] transition-opacity hover:opacity-75",
        shades[level],
        day === today && "outline-[1.5px] outline-offset-1 outline-sidebar-foreground/60",
      )}
    >
      <span className="sr-only">{tip}</span>
    </a>
  )
}

interface FigureProps {
  readonly value: number
  readonly suffix: ReactNode
  readonly children: ReactNode
}

const Figure = ({ value, suffix, children }: FigureProps) => (
  <div className="flex min-w-0 flex-col-reverse">
    <dt className="truncate text-[11px] leading-4 text-muted-foreground">{children}</dt>
    <dd className="truncate text-base/5 font-semibold tabular-nums">
      {formatNumber(value)}
      <span className="text-[11px] font-normal text-muted-foreground">{suffix}</span>
    </dd>
  </div>
)

const shortMonth = (month: string): string =>
  dateFormatter({ month: "short" }, currentLanguage()).format(parseDay(`${month}-15`))

interface WenguHeatmapProps {
  readonly summary: ReviewSummary
  readonly today: string
  readonly onPick?: PickDay
}

const WenguHeatmap = ({ summary, today, onPick }: WenguHeatmapProps) => {
  useLanguage()
  const { iterated, created } = reviewTargets
  const { columns, months, week } = summary
  const grid = { gridTemplateColumns: `repeat(${columns.length}, minmax(0, 1fr))` }
  const daysUnit = (count: number) => ` ${translate("wengu.daysUnit", { count })}`
  return (
    <section aria-label={translate("wengu.heatmap")} className="flex flex-col gap-1.5 px-2 text-xs">
      <h2 className="flex items-center gap-1.5 text-muted-foreground">
        {translate("wengu.heatmap")}
        {summary.met && (
          <Check
            role="img"
            aria-label={translate("wengu.metToday")}
            className="size-3.5 text-callout-tip"
          />
        )}
      </h2>
      <dl className="grid grid-cols-4 gap-1.5">
        <Figure value={summary.today.iterated} suffix={`/${formatNumber(iterated)}`}>
          {translate("wengu.todayIterated")}
        </Figure>
        <Figure value={summary.today.created} suffix={`/${formatNumber(created)}`}>
          {translate("wengu.todayCreated")}
        </Figure>
        <Figure value={summary.monthMet} suffix={daysUnit(summary.monthMet)}>
          {translate("wengu.monthMet")}
        </Figure>
        <Figure value={summary.streak} suffix={daysUnit(summary.streak)}>
          {translate("wengu.streak")}
        </Figure>
      </dl>
      {/* In the window of a phone on its side they would leave no place of the sidebar in sight. */}
      <div className="flex flex-col gap-1.5 [@media(height<32rem)]:hidden">
        <fieldset
          aria-label={translate("wengu.heatAria", { weeks: columns.length, iterated, created })}
          className="grid grid-flow-col grid-rows-7 gap-x-[3px] gap-y-0.5"
          style={grid}
        >
          {columns.flat().map(cell => (
            <Cell key={cell.day} cell={cell} today={today} onPick={onPick} />
          ))}
        </fieldset>
        <div aria-hidden className="-mt-1 grid h-3.5 gap-[3px]" style={grid}>
          {months.map((month, column) => (
            <span
              key={columns[column]![0]!.day}
              className="overflow-visible text-[10px] leading-3.5 whitespace-nowrap text-muted-foreground"
            >
              {month && shortMonth(month)}
            </span>
          ))}
        </div>
        <p className="text-[11px] leading-4 text-muted-foreground tabular-nums">
          {translate("wengu.week", {
            iterated: week.iterated,
            iteratedTarget: 7 * iterated,
            created: week.created,
            createdTarget: 7 * created,
          })}
        </p>
      </div>
    </section>
  )
}

const HeatmapUnlessSame = memo(WenguHeatmap)

/** `onPick` also closes the sidebar where it covers the page. */
export const ReviewCard = ({ onPick }: { readonly onPick: () => void }) => {
  const [today, zone] = [useToday(), useTimeZone()]
  const objects = useOutlineStore(state => state.objects)
  const summary = useMemo(
    () => reviewSummary(reviewDayCounts(objects), today),
    [objects, today, zone],
  )
  // Notes change far more often than their number.
  const drawn = useRef(summary)
  if (!sameValue(drawn.current, summary)) drawn.current = summary
  const pick = useCallback<PickDay>(
    (event, day) => {
      handleJournalLinkClick(event, day, today, journalNotes(outlineStore.getState()).get(day))
      onPick()
    },
    [today, onPick],
  )
  return <HeatmapUnlessSame summary={drawn.current} today={today} onPick={pick} />
}
