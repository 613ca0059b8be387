/*
 * Draws one week of the calendar: a button for the note of the week, then a link for each day. It
 * keeps no state; the caller supplies the lookups for notes and content, and each press on a day
 * goes back to it through go. The links have real addresses as well, so the browser can treat them
 * as links.
 */
import type { MouseEvent } from "react"
import { hashLink } from "#core/navigation/links/linkForms.ts"
import { journalDayHref } from "#core/navigation/notes/journalDays.ts"
import { weekNumber } from "#model/dates/dayMath.ts"
import { translate } from "#model/i18n/translate.ts"
import { openPeriodNote } from "#objects/properties/PeriodButtons.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"

interface JournalWeekRowProps {
  /** Seven days, Monday first. */
  readonly week: readonly string[]
  /** Whether the week has a note. */
  readonly exists: boolean
  readonly viewed: string
  readonly today: string
  /** Days of other months step back; null where one week stands alone. */
  readonly month: string | null
  /**
   * Null if the day has no note; the address is then made without one.
   */
  readonly noteOf: (day: string) => string | null
  readonly hasContent: (day: string) => boolean
  /**
   * Gets the event along with the day, because the handler needs the pressed element, its keys and
   * its button.
   */
  readonly go: (event: MouseEvent<HTMLElement>, day: string) => void
}

/**
 * The label is shown and also tells openPeriodNote which note is meant. The button itself is
 * passed on as the second argument.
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
 * The days are compared as text, so they must have the form "2024-05-07". Its first seven
 * characters are checked against the month, and from the ninth on it gives the number: "07"
 * becomes 7.
 */
export const JournalWeekRow = ({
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
              // Other buttons than the middle one also arrive here, such as the right one, which
              // should only open the context menu.
              if (event.button === 1) go(event, day)
            }}
            className="calendar-day"
          >
            {/* Drawn by the style sheet: the name of the link is the whole day, and no other. */}
            <span data-number={Number(day.slice(8))} className="calendar-pill">
              <i data-on={isFilled ? "" : undefined} />
            </span>
          </a>
        </HintTooltip>
      )
    })}
  </div>
)
