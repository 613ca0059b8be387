/*
 * Lets the user pick a day at the caret and inserts a link to that day's daily note. The `date`
 * entry in the store of the suggestion menu is the whole state: the popup is drawn while it is
 * set, and keys and clicks both work on it. The focus stays in the editor, so the calendar's keys
 * arrive through an editor plugin and not through the popup.
 */
import type { EditorView } from "prosemirror-view"
import { useRef } from "react"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { dailyNoteIdNow } from "#data/objects/datedNotes.ts"
import { addDays, addMonths, monthOf } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { keyPlugin } from "../keys/keyPress.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { belowCaret, EditorPopup, useOutsideClose } from "./EditorPopup.tsx"
import { caretAnchorAt, insertObjectLink, withCreatedFlag } from "./linkInsertion.ts"
import { closeSuggestions, type DatePick, suggestMenuState } from "./suggestState.ts"

/**
 * A null date stays null, so a late change can't reopen a closed calendar. Turning the page
 * changes only `month`; Enter still takes the selected day, even if it is out of sight.
 */
const changePick = (change: Partial<DatePick>): void =>
  suggestMenuState.setState(({ date }) => ({ date: date && { ...date, ...change } }))

export const openDatePick = (view: EditorView, from: number): void => {
  const selected = todayString()
  const date = { ...caretAnchorAt(view, from), selected, month: monthOf(selected) }
  suggestMenuState.setState({ date })
  // The keys below are handled only while the editor has the focus.
  view.focus()
}

/** Inserts a link to a daily note, by default to that of the selected day. */
const insertDayLink = (view: EditorView, day?: string): void => {
  const { date } = suggestMenuState.getState()
  // Once the calendar is closed, a further pick inserts nothing.
  if (!date) return
  closeSuggestions()
  const note = withCreatedFlag(() => dailyNoteIdNow(day ?? date.selected))
  // Uses the caret as it is now, not the position at which the calendar was opened.
  insertObjectLink(view, view.state.selection.from, note)
}

// Keys

const modifierKeys = new Set(["Shift", "Control", "Alt", "Meta", "CapsLock", "AltGraph"])

/**
 * Up and down move by a week, so ArrowUp on the 15th selects the 8th. Keys that aren't listed
 * select nothing.
 */
const dayMoves: Readonly<Record<string, (day: string) => string>> = {
  ArrowLeft: day => addDays(day, -1),
  ArrowRight: day => addDays(day, 1),
  ArrowUp: day => addDays(day, -7),
  ArrowDown: day => addDays(day, 7),
  PageUp: day => addMonths(day, -1),
  PageDown: day => addMonths(day, 1),
}

/** Keys of the calendar. Any other key closes it and then goes to the text. */
export const datePickKeys = keyPlugin((view, event) => {
  const { date } = suggestMenuState.getState()
  // A modifier pressed alone keeps the calendar open; the key that follows it decides.
  if (!date || modifierKeys.has(event.key)) return false
  // With a modifier held, even an arrow isn't a move: the calendar closes and the text gets the
  // key.
  if (!event.metaKey && !event.ctrlKey && !event.altKey && !event.shiftKey) {
    const selected = dayMoves[event.key]?.(date.selected)
    // The month follows the day, so ArrowRight on the last day of a month turns the page.
    if (selected) return changePick({ selected, month: monthOf(selected) })
    if (event.key === "Enter") return insertDayLink(view)
    if (event.key === "Escape" || event.key === "Tab") return closeSuggestions()
  }
  closeSuggestions()
  return false
})

// The popup

const Calendar = lazyComponent(
  async () => (await import("#shared/controls/DayCalendars.tsx")).DatePickCalendar,
  <div className="h-74 w-53" />,
)

const DatePicker = ({ date }: { readonly date: DatePick }) => {
  useLanguage()
  const popup = useRef<HTMLDivElement>(null)
  useOutsideClose(popup, closeSuggestions)
  const isPhone = useIsPhoneWidth()
  const { selected, month } = date
  return (
    <EditorPopup
      shielded
      ref={popup}
      role="dialog"
      aria-label={translate("suggestPopup.pickDate")}
      data-date-pick={selected}
      focus="editor"
      className={isPhone ? "p-2" : undefined}
      style={isPhone ? belowCaret(date, 304, 332) : belowCaret(date, 212, 308)}
    >
      <Calendar
        selected={selected}
        month={month}
        fill={isPhone}
        large={isPhone}
        onPick={day => activeEditor && insertDayLink(activeEditor.view, day)}
        onMonth={next => changePick({ month: next })}
      />
    </EditorPopup>
  )
}

/**
 * Mounts the picker only while a date is set, so its handling of clicks outside ends with it.
 */
export const DatePickPopup = () => {
  const date = useStateStore(suggestMenuState, state => state.date)
  return date && <DatePicker date={date} />
}
