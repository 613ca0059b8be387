/** Months to choose days from. Days are texts of the form YYYY-MM-DD and belong to no time zone. */
import { ChevronLeft, ChevronRight } from "lucide-react"
import { useState } from "react"
import { type ClassNames, DayPicker, type DayPickerProps, type Modifiers } from "react-day-picker"
import { enUS } from "react-day-picker/locale/en-US"
import { zhCN } from "react-day-picker/locale/zh-CN"
import { zhTW } from "react-day-picker/locale/zh-TW"
import { dayLabel, monthLabel } from "#model/dates/dayLabels.ts"
import { localDayString, monthOf, parseDay } from "#model/dates/dayMath.ts"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { toggleDay } from "#model/objects/propertyValues.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { Button } from "./Button.tsx"

/**
 * Looked up by the current language without a fallback, so a further language needs an entry here.
 */
const locales = { "zh-CN": zhCN, "zh-TW": zhTW, en: enUS } as const

/**
 * The arrows read the same `--button` variable as the day buttons. A calendar that sets it to 40px
 * enlarges both, otherwise they are 1.75rem.
 */
const navButton =
  "grid size-[var(--button,1.75rem)] place-items-center rounded-md text-muted-foreground hover:bg-accent hover:text-accent-foreground"

/** The width of a cell follows from that of the calendar. */
const looks: Partial<ClassNames> = {
  months: "relative",
  nav: "absolute end-0 top-0 flex h-8 items-center",
  button_previous: navButton,
  button_next: navButton,
  month_caption: "mb-1 flex h-8 items-center ps-1.5 font-medium",
  month_grid: "w-full table-fixed border-collapse",
  weekday: "h-7 p-0 text-xs font-normal text-muted-foreground",
  day: "h-(--cell) p-0 text-center",
  day_button:
    "size-[var(--button,1.75rem)] rounded-md text-[13px] tabular-nums outline-none hover:bg-accent focus-visible:ring-2 focus-visible:ring-ring",
  outside: "text-muted-foreground",
  today: "*:font-semibold *:text-primary",
  selected: "*:bg-primary! *:text-primary-foreground!",
}

/**
 * DayPicker draws both arrows with this one component and tells them apart by `orientation`;
 * whatever isn't left gets the right arrow.
 */
const Chevron: NonNullable<DayPickerProps["components"]>["Chevron"] = ({ orientation }) =>
  orientation === "left" ? <ChevronLeft aria-hidden /> : <ChevronRight aria-hidden />

/**
 * Props that both calendars share. It calls hooks, so it must run on every render of the calendar.
 * The calendars spread it first and add their mode, selection and month after it.
 */
const useCalendarProps = () => {
  const language = useLanguage()
  const today = useToday()
  // `ISOWeek` begins the weeks on Monday. `fixedWeeks` draws six rows for every month, so the
  // height doesn't jump while the user pages.
  return {
    ISOWeek: true,
    fixedWeeks: true,
    showOutsideDays: true,
    today: parseDay(today),
    locale: locales[language],
    formatters: {
      // DayPicker hands over a `Date`, which goes back to text before it is labelled: 1 March 2025
      // becomes 2025-03-01, then 2025-03, then the caption.
      formatCaption: (date: Date) => monthLabel(monthOf(localDayString(date)), language),
    },
    labels: {
      // Replaces the label that DayPicker would make, so the word for today has to be added here.
      labelDayButton: (date: Date, { today: isToday }: Modifiers) => {
        const { label, weekday } = dayLabel(localDayString(date), "", language)
        // The space belongs to the word for today, so the labels of other days don't begin with
        // one.
        return `${isToday ? `${translate("dates.today")} ` : ""}${label} ${weekday}`
      },
    },
    components: { Chevron },
    classNames: looks,
  } satisfies DayPickerProps
}

/**
 * The caller holds both the day and the month on view. Paging only calls `onMonth`, and the
 * calendar moves once the new `month` comes back. A month such as 2025-03 is completed to
 * 2025-03-01 before it is parsed.
 */
interface DatePickCalendarProps {
  readonly selected: string
  /** YYYY-MM */
  readonly month: string
  /**
   * As the calendar is `required`, a press on the selected day reports that day again instead of
   * clearing it.
   */
  readonly onPick: (day: string) => void
  readonly onMonth: (month: string) => void
  /** As wide as its container. */
  readonly fill?: boolean
  /** Larger days, for fingers. */
  readonly large?: boolean
}

/** One day out of a month. */
export const DatePickCalendar = ({
  selected,
  month,
  onPick,
  onMonth,
  fill = false,
  large = false,
}: DatePickCalendarProps) => (
  <DayPicker
    {...useCalendarProps()}
    mode="single"
    required
    selected={parseDay(selected)}
    month={parseDay(`${month}-01`)}
    onMonthChange={date => onMonth(monthOf(localDayString(date)))}
    // Without this answer the calendar would keep a choice of its own.
    onSelect={date => onPick(localDayString(date))}
    className={classNames(
      fill ? "w-full" : "w-53 p-2",
      large ? "[--button:40px] [--cell:40px]" : fill ? "[--cell:32px]" : "[--cell:36px]",
    )}
  />
)

interface IterationPickerProps {
  /** In ascending order. */
  readonly dates: readonly string[]
  /**
   * Gets the whole new list, not the change, and an empty one when the last day is cleared. Days
   * from the calendar are sorted as texts, which for this form is also their order in time:
   * 2025-02-10 comes before 2025-03-01.
   */
  readonly onChange: (dates: readonly string[]) => void
}

/** Any number of days. */
export const IterationPicker = ({ dates, onChange }: IterationPickerProps) => {
  // The button in the footer adds or removes this day, but doesn't turn the calendar to its month.
  const today = useToday()
  // Starts at the last date, the latest one in ascending order: 2025-01-30 and 2025-03-02 open
  // March. Without dates it is the month of today. Only the first render uses this value, so later
  // changes of `dates` don't move the calendar.
  const [month, setMonth] = useState(monthOf(dates.at(-1) ?? today))
  return (
    <div data-iteration-picker="" className="grid gap-2">
      <DayPicker
        {...useCalendarProps()}
        mode="multiple"
        selected={dates.map(parseDay)}
        month={parseDay(`${month}-01`)}
        onMonthChange={date => setMonth(monthOf(localDayString(date)))}
        onSelect={days => onChange((days ?? []).map(localDayString).sort())}
        className="w-full [--cell:32px] touch:[--button:40px] touch:[--cell:42px]"
      />
      <footer className="flex items-center gap-2 text-xs text-muted-foreground">
        <span className="flex-1">{translate("iteration.pickerHint")}</span>
        <Button
          size="sm"
          aria-pressed={dates.includes(today)}
          onClick={() => onChange(toggleDay(dates, today))}
          className="aria-pressed:bg-primary aria-pressed:text-primary-foreground"
        >
          {translate("dataMenu.today")}
        </Button>
      </footer>
    </div>
  )
}
