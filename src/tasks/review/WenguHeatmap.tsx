/** The daily review in the sidebar, with today's counts, the streak and a heat map of the last weeks. */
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

/**
 * Indexed by the level of a cell, so the order matters: level 0 takes the first class and level 3
 * the last. The names are written out because Tailwind finds classes only as whole words in the
 * source.
 */
const shades = ["bg-heat-0", "bg-heat-1", "bg-heat-2", "bg-heat-3"] as const

/**
 * The day is passed along with the event, so one callback serves all cells of the map.
 */
type PickDay = (event: MouseEvent<HTMLElement>, day: string) => void

interface CellProps {
  readonly cell: HeatCell
  readonly today: string
  /**
   * May be passed as undefined, since the map hands on its own optional `onPick`. A cell without
   * it still shows its tip, but pressing it leads nowhere.
   */
  readonly onPick?: PickDay | undefined
}

const Cell = ({ cell: { day, count, level, future }, today, onPick }: CellProps) => {
  // A day still to come keeps an empty place in the grid, without a link, tip or shade.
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
    // Without a callback, the browser would follow the `href` by itself, so that is stopped here.
    if (onPick) onPick(event, day)
    else event.preventDefault()
  }
  // The cells are real links, but are left out of the tab order, as there is one for each day. A
  // middle click arrives as an auxiliary click with button 1 and is handled like a normal one;
  // other auxiliary buttons are left to the browser.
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
        "relative h-1.75 rounded-[2px] transition-opacity hover:opacity-75 touch:aspect-square touch:h-auto",
        // The cells are small, so the gaps around them can be pressed as well.
        "after:absolute after:-inset-px",
        shades[level],
        day === today && "outline-1 outline-offset-1 outline-sidebar-foreground/70",
      )}
    >
      <span className="sr-only">{tip}</span>
    </a>
  )
}

interface FigureProps {
  readonly value: number
  /**
   * Stands directly after the number, so it has to bring its own separator: "/" before a target,
   * or a space before a unit.
   */
  readonly suffix: ReactNode
  readonly children: ReactNode
}

/** With thousands there is only room for the number itself. */
const Figure = ({ value, suffix, children }: FigureProps) => (
  <div className="flex min-w-0 flex-col-reverse pe-1 last:pe-0">
    <dt className="truncate">{children}</dt>
    <dd className="truncate tabular-nums">
      <span className={value > 0 ? "font-semibold text-sidebar-foreground" : undefined}>
        {formatNumber(value)}
      </span>
      {value < 1000 && suffix}
    </dd>
  </div>
)

/**
 * Takes a year and month such as "2025-10" and formats the 15th. A day in the middle can't slip
 * into a neighbouring month if the time zone shifts it by some hours.
 */
const shortMonth = (month: string): string =>
  dateFormatter({ month: "short" }, currentLanguage()).format(parseDay(`${month}-15`))

interface WenguHeatmapProps {
  readonly summary: ReviewSummary
  readonly today: string
  readonly onPick?: PickDay
}

const WenguHeatmap = ({ summary, today, onPick }: WenguHeatmapProps) => {
  // Needed in here, although the parent renders too: `memo` skips this component while its props
  // are the same, and a new language changes none of them.
  useLanguage()
  const { iterated, created } = reviewTargets
  // `months` runs parallel to `columns`, with one entry for each week. The cells are laid out as
  // one flat list in rows of seven, so a column with fewer than seven entries would shift all that
  // follow. Future days therefore have to be in the list as well.
  const { columns, months, week } = summary
  // Shared by the map and the row of months, so that each label stands below its week. The minimum
  // of 0 keeps a long month name from widening its column.
  const grid = { gridTemplateColumns: `repeat(${columns.length}, minmax(0, 1fr))` }
  const daysUnit = (count: number) => ` ${translate("wengu.daysUnit", { count })}`
  return (
    <section
      aria-label={translate("wengu.heatmap")}
      className="grid grid-cols-[1fr_6.625rem] grid-rows-[auto_1fr] gap-x-2.5 px-2 pt-px pb-2 text-xs text-muted-foreground touch:flex touch:flex-wrap touch:justify-between"
    >
      <h2 className="flex items-center gap-1.5">
        {translate("wengu.heatmap")}
        {summary.met && (
          <Check
            role="img"
            aria-label={translate("wengu.metToday")}
            className="size-3 text-callout-tip"
          />
        )}
      </h2>
      {/* The third figure stands below the first week of the map. */}
      <dl className="order-last col-span-2 -me-2 mt-1 grid grid-cols-[repeat(3,minmax(3.6875rem,max-content))_1fr] touch:me-0 touch:basis-full touch:grid-cols-[repeat(3,minmax(25%,max-content))_1fr]">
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
      {/* Hidden on a phone held sideways, where it would fill the whole sidebar. */}
      <div className="row-span-2 touch:order-1 touch:mt-1.5 touch:basis-full [@media(height<32rem)]:hidden">
        <fieldset
          aria-label={translate("wengu.heatAria", { weeks: columns.length, iterated, created })}
          className="grid grid-flow-col grid-rows-7 gap-0.5"
          style={grid}
        >
          {columns.flat().map(cell => (
            <Cell key={cell.day} cell={cell} today={today} onPick={onPick} />
          ))}
        </fieldset>
        <div aria-hidden className="grid h-4 gap-0.5" style={grid}>
          {months.map((month, column) => (
            <span
              key={columns[column]![0]!.day}
              // The outer labels stand a little farther out, clear of their neighbours: "10月" is long.
              className="whitespace-nowrap first:-ms-1 last:-me-2 last:justify-self-end touch:first:ms-0 touch:last:me-0"
            >
              {/* With one week left of it, the first month gives way to the next. */}
              {month && !months[column + 1] && shortMonth(month)}
            </span>
          ))}
        </div>
      </div>
      <p className="flex flex-col self-end tabular-nums touch:flex-row touch:flex-wrap touch:gap-x-2.5 [@media(height<32rem)]:hidden">
        {translate("wengu.week", {
          iterated: week.iterated,
          iteratedTarget: 7 * iterated,
          created: week.created,
          createdTarget: 7 * created,
        })
          .split("\n")
          .map(line => (
            <span key={line} className="whitespace-nowrap">
              {line}
            </span>
          ))}
      </p>
    </section>
  )
}

/**
 * `memo` compares props by identity, so this helps only while `ReviewCard` passes on the same
 * summary object and the same callback.
 */
const HeatmapUnlessSame = memo(WenguHeatmap)

/** `onPick` also closes the sidebar if that covers the page. */
export const ReviewCard = ({ onPick }: { readonly onPick: () => void }) => {
  const [today, zone] = [useToday(), useTimeZone()]
  const objects = useOutlineStore(state => state.objects)
  // `zone` isn't passed to the counting, but has to be in the list: notes may fall on other days
  // in another time zone, even if `objects` and `today` stay the same.
  const summary = useMemo(
    () => reviewSummary(reviewDayCounts(objects), today),
    [objects, today, zone],
  )
  // Notes change far more often than their numbers, so the map is drawn only for new numbers.
  const drawn = useRef(summary)
  // An edit that leaves the numbers alone gives a new summary with equal values. The ref then
  // keeps the old object, and the map isn't drawn again. Once a value differs, the new object
  // takes its place before it is passed on below.
  if (!sameValue(drawn.current, summary)) drawn.current = summary
  // Stays the same function between renders unless `today` or `onPick` changes. A parent that
  // passes a new `onPick` each time would have the whole map drawn each time.
  const pick = useCallback<PickDay>(
    (event, day) => {
      // The store is read at the moment of the press. Taking the notes from `objects` instead
      // would make them a dependency and renew the callback with each edit.
      handleJournalLinkClick(event, day, today, journalNotes(outlineStore.getState()).get(day))
      onPick()
    },
    [today, onPick],
  )
  // Passes the kept object and not `summary`, which is a new one after each change to the notes.
  return <HeatmapUnlessSame summary={drawn.current} today={today} onPick={pick} />
}
