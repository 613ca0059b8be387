/** Chooses how a task repeats: not at all, by one of the usual rules, or by the user's own rule. */
import { Check, ChevronLeft, ChevronRight } from "lucide-react"
import { type ReactNode, useState } from "react"
import { lastDay } from "#model/dates/dateValue.ts"
import { isDayString, weekdayIndex } from "#model/dates/dayMath.ts"
import { useToday } from "#model/dates/useToday.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  type RepeatRule,
  type RepeatUnit,
  repeatPresets,
  repeatPreview,
  repeatUnits,
  sameInterval,
} from "#model/tasks/repeatRules.ts"
import { describeRepeat, repeatUnitKeys, weekdayNames } from "#model/tasks/repeatText.ts"
import { plannedDayOf } from "#model/tasks/taskModel.ts"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { setTaskRepeat } from "../actions/taskWrites.ts"
import { repeatRuleOf } from "../taskLog.ts"
import { taskDayLabel } from "../taskLooks.ts"
import { DraftInput } from "./DraftInput.tsx"

/** The members of a rule that say when the series ends. */
const endOf = ({ until, count }: RepeatRule): Partial<RepeatRule> => ({
  ...(until !== undefined && { until }),
  ...(count !== undefined && { count }),
})

/**
 * Leaves both keys out of a copy, instead of setting them to undefined, and doesn't touch the rule
 * passed in. Callers spread a new end onto the result, so changing the end leaves at most one of
 * until and count.
 */
const withoutEnd = ({ until: _until, count: _count, ...rule }: RepeatRule): RepeatRule => rule

/**
 * What the parts of the editor share. They draw themselves from the rule, and save takes a whole
 * new rule, not just the members that changed.
 */
interface RuleProps {
  readonly rule: RepeatRule
  /** The date of the task, or today. */
  readonly day: string
  readonly save: (rule: RepeatRule) => void
}

/** The text as a whole number. Null if it is none, or out of bounds. */
const wholeNumber = (text: string, max = Number.POSITIVE_INFINITY): number | null => {
  // Fractions are cut off: "2.7" gives 2, while "0.5" gives 0 and is rejected. An empty field also
  // counts as 0, and text that is no number becomes NaN, which fails the comparisons, so both end
  // as null.
  const number = Math.trunc(Number(text))
  return number >= 1 && number <= max ? number : null
}

interface NumberInputProps {
  readonly label: string
  readonly value: number
  /**
   * If left out, the default in wholeNumber applies and there is no upper bound.
   */
  readonly max?: number
  readonly onSave: (value: number) => void
}

/**
 * The assertion in onSave holds because DraftInput, without savesOnLeave, passes on only text that
 * isSettled has just accepted with the same max. Rejected text, such as an emptied field, is
 * dropped on blur, and the saved value shows again.
 */
const NumberInput = ({ label, value, max, onSave }: NumberInputProps) => (
  <DraftInput
    type="number"
    aria-label={label}
    min={1}
    max={max}
    value={String(value)}
    isSettled={text => wholeNumber(text, max) !== null}
    onSave={text => onSave(wholeNumber(text, max)!)}
    className="w-18! tabular-nums"
  />
)

const Heading = ({ children }: { readonly children: ReactNode }) => (
  <h4 className="text-xs font-medium text-muted-foreground">{children}</h4>
)

const RuleEnd = ({ rule, day, save }: RuleProps) => {
  // Derived from the members present, since the rule stores no separate kind of end. If both were
  // set, until would win.
  const end = rule.until ? "until" : rule.count ? "count" : "never"
  const changeEnd = (next: typeof end) => {
    // The old end is taken off first, so that the last day proposed below is worked out from the
    // open series.
    const open = withoutEnd(rule)
    // Both kinds of end need a value at once, because their fields appear only when the member is
    // set. The proposals are the last day of a preview asked for 5 days, and 10 times. The
    // assertion relies on that preview not being empty.
    if (next === "until") save({ ...open, until: repeatPreview(open, day, 5).at(-1)! })
    else save(next === "count" ? { ...open, count: 10 } : open)
  }
  // The check of the last day compares text, which works because days written like 2026-05-01 sort
  // by time. While the year is being typed the browser may report 0002-05-01; that sorts before
  // the first day allowed, so it isn't saved yet.
  return (
    <>
      <Heading>{translate("tasks.repeatEnd")}</Heading>
      <SegmentedControl
        label={translate("tasks.repeatEnd")}
        value={end}
        options={[
          { value: "never", label: translate("tasks.endNever") },
          { value: "until", label: translate("tasks.endUntil") },
          { value: "count", label: translate("tasks.endCount") },
        ]}
        onChange={changeEnd}
        className="w-full"
      />
      {rule.until && (
        <DraftInput
          type="date"
          aria-label={translate("tasks.endUntil")}
          min={day}
          max={lastDay}
          value={rule.until}
          isSettled={text => isDayString(text) && text >= day}
          onSave={until => save({ ...withoutEnd(rule), until })}
        />
      )}
      {rule.count && (
        <span className="flex items-center gap-2">
          <NumberInput
            label={translate("tasks.endCount")}
            value={rule.count}
            onSave={count => save({ ...withoutEnd(rule), count })}
          />
          {translate("tasks.repeatTimes")}
        </span>
      )}
    </>
  )
}

const RuleOptions = ({ rule, day, save }: RuleProps) => {
  // Needed only to word the labels of the coming days. The rule itself is reckoned from the day
  // passed in, which may be another one.
  const today = useToday()
  // The coming days are listed for the calendar basis only. With "completion", the preview box
  // keeps just the sentence that describes the rule.
  const isByCalendar = rule.basis === "calendar"
  return (
    <div className="mt-1 grid gap-2 px-2 pb-1">
      <Heading>{translate("tasks.repeatHow")}</Heading>
      <SegmentedControl
        label={translate("tasks.repeatHow")}
        value={rule.basis}
        options={[
          { value: "calendar", label: translate("tasks.basisCalendar") },
          { value: "completion", label: translate("tasks.basisCompletion") },
        ]}
        onChange={basis => save({ ...rule, basis })}
        className="w-full"
      />
      <p className="text-xs text-muted-foreground">
        {translate(isByCalendar ? "tasks.basisCalendarHint" : "tasks.basisCompletionHint")}
      </p>
      <RuleEnd rule={rule} day={day} save={save} />
      <div data-repeat-preview="" className="rounded-md bg-muted px-2.5 py-2 text-xs">
        <p className="font-medium">{describeRepeat(rule, day)}</p>
        {isByCalendar && (
          <p className="mt-0.5 text-muted-foreground">
            {translate("tasks.repeatNext3", {
              days: joinItems(repeatPreview(rule, day).map(next => taskDayLabel(next, today))),
            })}
          </p>
        )}
      </div>
    </div>
  )
}

/**
 * A weekday is its position in weekdayNames. That numbering must agree with weekdayIndex, which
 * supplies the weekday of a newly proposed rule.
 */
const Weekdays = ({ rule, save }: Omit<RuleProps, "day">) => {
  const chosen = rule.weekdays ?? []
  const toggle = (weekday: number) => {
    // Both branches make a new array, so the sort doesn't alter the saved rule. With [0, 3],
    // toggling 1 gives [0, 1, 3], and toggling 3 gives [0].
    const weekdays = chosen.includes(weekday)
      ? chosen.filter(other => other !== weekday)
      : [...chosen, weekday].sort((a, b) => a - b)
    // When the last weekday is switched off, the key is left out, so this never saves an empty
    // list.
    const { weekdays: _weekdays, ...others } = rule
    save(weekdays.length ? { ...others, weekdays } : others)
  }
  return (
    <fieldset aria-label={translate("tasks.unitWeek")} className="flex gap-1">
      {weekdayNames().map((name, weekday) => (
        <button
          key={name}
          type="button"
          aria-pressed={chosen.includes(weekday)}
          className="h-7.5 flex-1 rounded-md bg-muted text-xs text-muted-foreground aria-pressed:bg-primary aria-pressed:text-primary-foreground touch:h-11"
          onClick={() => toggle(weekday)}
        >
          {name}
        </button>
      ))}
    </fieldset>
  )
}

const OwnRule = ({ rule, day, save, onBack }: RuleProps & { readonly onBack: () => void }) => {
  // Built from named members instead of a spread, so that weekdays don't survive a change to
  // another unit. Interval, basis and end carry over: every 2 weeks, 10 times, becomes every 2
  // months, 10 times.
  const changeUnit = (unit: RepeatUnit) =>
    save({ unit, every: rule.every, basis: rule.basis, ...endOf(rule) })
  // The title reuses the label of the button that leads here, without its ellipsis.
  return (
    <div data-repeat-custom="" className="grid gap-1">
      <button
        type="button"
        className="menu-row w-full font-medium hover:bg-accent"
        onClick={onBack}
      >
        <ChevronLeft aria-hidden />
        {translate("tasks.repeatCustom").replace("…", "")}
      </button>
      <div className="grid gap-2 px-2">
        <span className="flex items-center gap-2">
          {translate("tasks.repeatEvery")}
          <NumberInput
            label={translate("tasks.repeatEvery")}
            value={rule.every}
            max={999}
            onSave={every => save({ ...rule, every })}
          />
        </span>
        <SegmentedControl
          label={translate("tasks.repeatEvery")}
          value={rule.unit}
          options={repeatUnits.map(unit => ({
            value: unit,
            label: translate(repeatUnitKeys[unit], { count: rule.every }),
          }))}
          onChange={changeUnit}
          className="w-full"
        />
        {rule.unit === "week" && <Weekdays rule={rule} save={save} />}
      </div>
      <RuleOptions rule={rule} day={day} save={save} />
    </div>
  )
}

interface ChoiceProps {
  readonly isChosen: boolean
  readonly onChoose: () => void
  /**
   * Ends up as a data attribute only. The choice for no repeat has none.
   */
  readonly preset?: string
  /**
   * False is allowed so that a caller can write a condition followed by && and the text.
   */
  readonly hint?: string | false
  readonly children: ReactNode
}

const Choice = ({ isChosen, onChoose, preset, hint, children }: ChoiceProps) => (
  <button
    type="button"
    aria-pressed={isChosen}
    data-repeat-preset={preset}
    className="menu-row w-full hover:bg-accent"
    onClick={onChoose}
  >
    {children}
    {hint && <span className="text-xs text-muted-foreground">{hint}</span>}
    {isChosen && <Check aria-hidden className="ms-auto" />}
  </button>
)

/**
 * Switches between two views of the same rule: the list of presets and the form for an own rule.
 * Neither keeps the rule in state; both save through setTaskRepeat and show what the task record
 * then holds.
 */
export const RepeatEditor = ({ task }: { readonly task: ObjectRecord }) => {
  const today = useToday()
  const day = plannedDayOf(task, today)
  const rule = repeatRuleOf(task)
  const presets = repeatPresets(day)
  // Stays null without a rule, and is undefined if no preset has the same interval. The list below
  // compares by identity, which works because chosen comes from the same array.
  const chosen = rule && presets.find(preset => sameInterval(preset.rule, rule))
  // Only the first render decides this. A rule that fits no preset opens the own form, and later
  // edits that happen to match a preset don't throw the user back to the list.
  const [isOwn, setOwn] = useState(rule !== null && !chosen)
  const save = (next: RepeatRule | null) => void setTaskRepeat(task, next, today)
  if (isOwn) {
    // Merely a proposal for a task without a rule: weekly, on the weekday of its day. Opening the
    // form saves nothing; the first change to a control stores the proposal with that change
    // applied.
    const first: RepeatRule = {
      unit: "week",
      every: 1,
      basis: "calendar",
      weekdays: [weekdayIndex(day)],
    }
    return <OwnRule rule={rule ?? first} day={day} save={save} onBack={() => setOwn(false)} />
  }
  // Choosing a preset replaces the interval but keeps the basis and end of the present rule, since
  // they are spread last. A rule that counts from completion and stops after 10 times still does
  // so under the new preset.
  return (
    <div data-repeat-editor="">
      <Choice isChosen={!rule} onChoose={() => save(null)}>
        {translate("tasks.noRepeat")}
      </Choice>
      {presets.map(preset => (
        <Choice
          key={preset.id}
          preset={preset.id}
          isChosen={preset === chosen}
          hint={preset.id === "workdays" && translate("tasks.repeatWorkdaysHint")}
          onChoose={() =>
            save({ ...preset.rule, ...(rule && { basis: rule.basis, ...endOf(rule) }) })
          }
        >
          {describeRepeat(preset.rule, day, false)}
        </Choice>
      ))}
      <button
        type="button"
        className="menu-row w-full hover:bg-accent"
        onClick={() => setOwn(true)}
      >
        {translate("tasks.repeatCustom")}
        <ChevronRight aria-hidden className="ms-auto" />
      </button>
      {rule && <RuleOptions rule={rule} day={day} save={save} />}
    </div>
  )
}
