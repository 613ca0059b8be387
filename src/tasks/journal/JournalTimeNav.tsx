/*
 * Draws the calendar above a journal day: a bar with the month and the steps to other days, then
 * one row of links for each week. The mode, month or week, is a device preference, while the month
 * being looked at is component state that falls back to the day's own month. A click on a day or a
 * step runs through go, which notes the control for the focus, hands the event to the link handler
 * and may ask for the caret. The notes of the drawn days are sent as one question to
 * useDayContentIndicators, and its answer sets the dots.
 */
import { ChevronDown, ChevronLeft, ChevronRight, ChevronsLeft, ChevronsRight } from "lucide-react"
import { type MouseEvent, useLayoutEffect, useRef, useState } from "react"
import { handleJournalLinkClick } from "#core/navigation/links/linkClicks.tsx"
import {
  journalDayHref,
  journalNotes,
  periodsWithNote,
} from "#core/navigation/notes/journalDays.ts"
import { devicePref, livePref, setPref, textCodec } from "#data/prefs/preference.ts"
import { monthLabel, weekdayLabel } from "#model/dates/dayLabels.ts"
import {
  addDays,
  addMonths,
  monthOf,
  monthWeeks,
  weekDays,
  weekNumber,
} from "#model/dates/dayMath.ts"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { expectDay } from "#objects/page/pageCaret.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { isInRightPanel } from "#shared/lib/domAttributes.ts"
import { useDayContentIndicators } from "./dayContentIndicators.ts"
import "./journal.css"
import { hashLink } from "#core/navigation/links/linkForms.ts"
import { openPeriodNote } from "#objects/properties/PeriodButtons.tsx"

interface JournalWeekRowProps {
  /** The seven days, Monday first. */
  readonly week: readonly string[]
  /** Whether there is a note for the week. */
  readonly exists: boolean
  /**
   * The day that the page is about. Its link gets aria-current, independently of the mark for
   * today.
   */
  readonly viewed: string
  readonly today: string
  /** The month that is shown. Days of other months are paler. Null while only one week is shown. */
  readonly month: string | null
  /**
   * Null for a day without a note. The link is then built from the date alone, so such days can be
   * opened too.
   */
  readonly noteOf: (day: string) => string | null
  /**
   * Also false while the answer is on its way, so a missing dot doesn't yet mean an empty note.
   */
  readonly hasContent: (day: string) => boolean
  readonly go: (event: MouseEvent<HTMLElement>, day: string) => void
}

/**
 * The label is both the text on the button and the name under which openPeriodNote finds the note,
 * so it can't be changed for looks alone. Whether the note exists changes only the tooltip and the
 * data-exists mark; the click is the same.
 */
const WeekButton = ({ label, exists }: { readonly label: string; readonly exists: boolean }) => (
  <HintTooltip
    label={translate(exists ? "journal.openPeriodNote" : "journal.createPeriodNote", {
      name: label,
    })}
  >
    <button
      type="button"
      data-exists={exists ? "" : undefined}
      onClick={event => void openPeriodNote(label, event.currentTarget)}
      className="calendar-week"
    >
      <span className="calendar-chip">{label}</span>
    </button>
  </HintTooltip>
)

/**
 * The first day stands for the whole week when its number is worked out, so the week must not be
 * empty. A day is outside the month if it lacks the month as a prefix: with "2024-05",
 * "2024-05-31" is inside and "2024-06-01" is outside. With a null month no day is marked.
 */
const JournalWeekRow = ({
  week,
  exists,
  viewed,
  today,
  month,
  noteOf,
  hasContent,
  go,
}: JournalWeekRowProps) => (
  <div className="calendar-row">
    <WeekButton label={weekNumber(week[0]!).label} exists={exists} />
    {week.map(day => {
      const isFilled = hasContent(day)
      return (
        <HintTooltip
          key={day}
          label={isFilled ? `${day} · ${translate("journal.hasContent")}` : day}
        >
          <a
            href={hashLink(journalDayHref(day, today, noteOf(day)))}
            aria-label={day}
            data-go={day}
            aria-current={day === viewed ? "date" : undefined}
            data-today={day === today ? "" : undefined}
            data-outside={month && !day.startsWith(month) ? "" : undefined}
            onClick={event => go(event, day)}
            onAuxClick={event => {
              // The middle button causes auxclick instead of click. The right button causes it
              // too, with button 2, and must not open the day.
              if (event.button === 1) go(event, day)
            }}
            className="calendar-day"
          >
            {/* The style sheet draws the number, so that the link's name is only the full date. */}
            <span data-number={Number(day.slice(8))} className="calendar-pill">
              <i data-on={isFilled ? "" : undefined} />
            </span>
          </a>
        </HintTooltip>
      )
    })}
  </div>
)

/** Whether the calendar shows a whole month or one week. */
const monthModePref = devicePref<boolean>(
  "plenk-os:journal-month",
  textCodec({ parse: raw => raw === "1", serialize: on => (on ? "1" : "0") }),
)

/** Steps from the first of the month, since the 31st would skip short months. */
const stepMonth = (month: string, step: number): string => monthOf(addMonths(`${month}-01`, step))

/**
 * A year is twelve months, so all four buttons share stepMonth: "2024-05" with -12 becomes
 * "2023-05". The labels are translation keys, and "as const" keeps their literal types.
 */
const monthSteps = [
  { step: -12, label: "journal.previousYear", Icon: ChevronsLeft },
  { step: -1, label: "journal.previousMonth", Icon: ChevronLeft },
  { step: 1, label: "journal.nextMonth", Icon: ChevronRight },
  { step: 12, label: "journal.nextYear", Icon: ChevronsRight },
] as const

/**
 * The control by which the keyboard last went to another day. The new day has a new calendar, in which
 * the same control should have the focus.
 */
let usedControl: { readonly name: string; readonly at: number } | null = null

/** If a day takes longer than this to open, it no longer gets the focus. */
const longestOpening = 3000

/**
 * Gives the focus back after the keyboard has opened another day. It works through usedControl,
 * which lives outside the component because the calendar that was left and the new one may be
 * separate instances.
 */
const useFocusTakeover = (date: string) => {
  const nav = useRef<HTMLElement>(null)
  // A layout effect runs before the browser paints, so no frame shows the new calendar without its
  // focus.
  useLayoutEffect(() => {
    // The browser falls back to the body when the focused element is removed. If anything else has
    // the focus, it must not be taken away.
    const isLost = () => document.activeElement === document.body
    if (usedControl && isLost() && Date.now() - usedControl.at < longestOpening) {
      // The name is "previous", "today", "next" or a date, as written to data-go. If no such
      // control is found, nothing gets the focus, and the memory stays until it is too old.
      nav.current?.querySelector<HTMLElement>(`[data-go="${usedControl.name}"]`)?.focus()
    }
    // The old page may still be there, and can't be focused. Then the control is
    // remembered for the next try.
    if (!isLost()) usedControl = null
  }, [date])
  return nav
}

/** The calendar above a day. It shows the day's week, or a month in which other days can be found. */
export const JournalTimeNav = ({ date }: { readonly date: string }) => {
  const language = useLanguage()
  const today = useToday()
  const nav = useFocusTakeover(date)
  // The mode comes from the preference store and not from local state, so pressing the month
  // button only writes the preference, and the change arrives here.
  const isMonthMode = useStateStore(livePref(monthModePref), ({ value }) => value)
  // What the calendar shows before anyone steps to another month. It is built anew on each render
  // and serves as the value to go back to.
  const viewed = { date, isMonthMode, month: monthOf(date) }
  // The date and mode are kept beside the month to tell for which day and mode the month was
  // chosen. Setting state during the render makes React start over at once, so the old month is
  // never painted for a new day.
  const [shown, setShown] = useState(viewed)
  // Another day, or another mode, shows the day's own month again.
  if (shown.date !== date || shown.isMonthMode !== isMonthMode) setShown(viewed)
  const { month } = shown
  // Takes the current date and mode along. With older ones, the comparison above would throw the
  // chosen month away on the next render.
  const showMonth = (next: string) => setShown({ ...viewed, month: next })

  // In week mode the row follows the date itself and not the shown month.
  const weeks = isMonthMode ? monthWeeks(month) : [weekDays(date)]
  const notes = useOutlineStore(journalNotes)
  const periods = useOutlineStore(({ objects }) => periodsWithNote(objects))
  // While the store is loading, the notes of the days may be incomplete, so the question about
  // their content waits.
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const noteOf = (day: string) => notes.get(day) ?? null
  // Days without a note drop out here, since flatMap removes the empty arrays. A week with notes
  // on two days gives two ids.
  const noteIds = weeks.flat().flatMap(day => noteOf(day) ?? [])
  // Sorting makes the same set of notes the same string, whatever the order of the days. The
  // string is the key of the stored answer and is compared by value, where a new array would count
  // as a change on each render.
  const content = useDayContentIndicators(JSON.stringify(noteIds.sort()), dataVersion, !isLoading)

  // The one way by which days, arrows and the today button open a day. The focus is noted before
  // the link handler runs, because that may already replace the page.
  const go = (event: MouseEvent<HTMLElement>, day: string) => {
    // The element that carries data-go. The target of the event could be the number or the icon
    // inside it.
    const { currentTarget: control } = event
    const name = control.dataset.go ?? ""
    // If the control has no visible focus, an older memory is cleared too, so that the next
    // calendar doesn't take the focus after a press with the mouse.
    usedControl = control.matches(":focus-visible") ? { name, at: Date.now() } : null
    handleJournalLinkClick(event, day, today, noteOf(day))
    const { ctrlKey, metaKey, shiftKey, altKey, detail, button } = event
    // The detail of a click counts pointer presses and is 0 when Enter caused it. So a plain mouse
    // click gives true, while Enter, the middle button and a click with Ctrl give false.
    const isPlainPress = detail > 0 && !(button || ctrlKey || metaKey || shiftKey || altKey)
    // Only a plain press asks for the caret in the day. After Enter the focus stays with the
    // calendar, and a control in the right panel doesn't move the caret either.
    if (isPlainPress && !isInRightPanel(control)) expectDay(day)
  }
  // The props for the buttons that aren't day links. Their names stay the same from day to day, so
  // after "next" the same arrow is found in the next calendar and can be pressed again.
  const goTo = (name: string, day: string) => ({
    "data-go": name,
    onClick: (event: MouseEvent<HTMLElement>) => go(event, day),
    onAuxClick: (event: MouseEvent<HTMLElement>) => {
      if (event.button === 1) go(event, day)
    },
  })

  // The weekday letters come from the week of the viewed date even while another month is shown,
  // because they are alike for every week; the same row marks the column of that date. If the dots
  // can't be loaded, the calendar stays usable and a message with a retry button appears below it.
  return (
    <nav
      ref={nav}
      aria-label={translate("journal.timeNavigation")}
      data-note-visualization=""
      data-app-hide=""
      data-mode={isMonthMode ? "month" : "week"}
      className="calendar"
    >
      <div className="calendar-bar">
        <HintTooltip label={translate(isMonthMode ? "journal.showWeek" : "journal.showMonth")}>
          <button
            type="button"
            aria-expanded={isMonthMode}
            className="calendar-month"
            onClick={() => setPref(monthModePref, !isMonthMode)}
          >
            {monthLabel(month, language)}
            <ChevronDown aria-hidden />
          </button>
        </HintTooltip>
        {isMonthMode && (
          <div className="calendar-steps">
            {monthSteps.map(({ step, label, Icon }) => (
              <IconButton
                key={step}
                size="sm"
                label={translate(label)}
                onClick={() => showMonth(stepMonth(month, step))}
              >
                <Icon />
              </IconButton>
            ))}
          </div>
        )}
        <div className="calendar-days">
          {isMonthMode && (
            <span aria-hidden className="me-1.5">
              {translate("journal.day")}
            </span>
          )}
          <IconButton
            size="sm"
            label={translate("journal.previousDay")}
            {...goTo("previous", addDays(date, -1))}
          >
            <ChevronLeft />
          </IconButton>
          <HintTooltip label={translate("journal.backToToday")}>
            <button
              type="button"
              className="calendar-today"
              data-dimmed={date === today ? "" : undefined}
              {...goTo("today", today)}
            >
              {translate("dataMenu.today")}
            </button>
          </HintTooltip>
          <IconButton
            size="sm"
            label={translate("journal.nextDay")}
            {...goTo("next", addDays(date, 1))}
          >
            <ChevronRight />
          </IconButton>
        </div>
      </div>
      <div className="calendar-row calendar-weekdays" aria-hidden>
        <span />
        {weekDays(date).map(day => (
          <span key={day} data-viewed={day === date ? "" : undefined}>
            {weekdayLabel(day, "narrow", language)}
          </span>
        ))}
      </div>
      <div className="calendar-weeks">
        {weeks.map(week => (
          <JournalWeekRow
            key={week[0]}
            {...{ week, today, noteOf, go }}
            exists={periods.has(weekNumber(week[0]!).label)}
            viewed={date}
            month={isMonthMode ? month : null}
            hasContent={day => content.ids?.has(noteOf(day) ?? "") ?? false}
          />
        ))}
      </div>
      {content.error !== undefined && (
        <p role="alert" className="calendar-failure">
          {translate("journal.couldNotLoadIndicators")}
          <button type="button" onClick={content.retry}>
            {translate("common.retry")}
          </button>
        </p>
      )}
    </nav>
  )
}
