/** The dates on the page of a task, with a picker for days, ranges, times and the repeat rule. */
import { ChevronLeft, ChevronRight, Repeat } from "lucide-react"
import { useEffect, useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import {
  type DateValue,
  dateValueLastDay,
  formatDateValue,
  parseDateValue,
} from "#model/dates/dateValue.ts"
import { monthOf } from "#model/dates/dayMath.ts"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { taskDateProperty, taskRepeatProperty } from "#model/objects/builtinProperties.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { describeRepeat } from "#model/tasks/repeatText.ts"
import { plannedDayOf, taskCompletedOf } from "#model/tasks/taskModel.ts"
import { closeProperty, useOpenedProperty } from "#objects/properties/openedProperty.ts"
import { EmptyValue, valueClass } from "#objects/properties/PropertyGrid.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogTrigger } from "#shared/controls/Dialog.tsx"
import { Field } from "#shared/controls/Field.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { SheetContent } from "#shared/controls/Sheet.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { setTaskProperty } from "../actions/taskWrites.ts"
import { repeatRuleOf } from "../taskLog.ts"
import { taskDateLabel } from "../taskLooks.ts"
import { DraftInput } from "./DraftInput.tsx"
import { endingAt, endingOn, onDay, quickDays, startingAt, startingOn } from "./dateEdits.ts"

// The repeat rule, both as a field of its own and inside the date picker

const RepeatEditor = lazyComponentKeepLoaded(
  async () => (await import("./RepeatEditor.tsx")).RepeatEditor,
  <div className="h-40" />,
)

interface TaskProps {
  readonly task: ObjectRecord
}

/**
 * The row only reports the click. The date picker holds the state that decides whether the rule is
 * shown.
 */
interface TaskRepeatRowProps extends TaskProps {
  readonly onOpen: () => void
}

/** The row of the date picker that opens the repeat rule. */
const TaskRepeatRow = ({ task, onOpen }: TaskRepeatRowProps) => {
  const today = useToday()
  const rule = repeatRuleOf(task)
  return (
    <button
      type="button"
      data-task-repeat-row=""
      className="menu-row w-full hover:bg-accent"
      onClick={onOpen}
    >
      <Repeat aria-hidden />
      {translate("objects.taskRepeat")}
      <span className={classNames("ms-auto truncate", !rule && "text-muted-foreground")}>
        {rule ? describeRepeat(rule, plannedDayOf(task, today)) : translate("tasks.noRepeat")}
      </span>
      <ChevronRight aria-hidden />
    </button>
  )
}

interface TaskRepeatPaneProps extends TaskProps {
  /** The name of the view to which the button leads back. */
  readonly label: string
  readonly onBack: () => void
}

/**
 * Takes the place of the date picker's content inside the same popover or sheet, so the way back
 * has to be a button of its own.
 */
const TaskRepeatPane = ({ task, label, onBack }: TaskRepeatPaneProps) => (
  <div className="grid gap-1">
    <button type="button" className="menu-row w-full font-medium hover:bg-accent" onClick={onBack}>
      <ChevronLeft aria-hidden />
      {label}
    </button>
    <RepeatEditor task={task} />
  </div>
)

/**
 * Can be opened in two ways: by a click, held in local state, or from elsewhere through the opened
 * property. The popover shows if either says so.
 */
export const TaskRepeatField = ({ object }: { readonly object: ObjectRecord }) => {
  const today = useToday()
  const rule = repeatRuleOf(object)
  // Null without a rule, which also selects the empty look and the shorter label below.
  const text = rule && describeRepeat(rule, plannedDayOf(object, today))
  const label = translate("objects.taskRepeat")
  const [isOpen, setOpen] = useState(false)
  const isOpened = useOpenedProperty(object.id) === taskRepeatProperty.id
  // Does nothing on mount. The cleanup runs when the field goes away or shows another object, and
  // then clears the request for the old id, so that it can't open the popover again later.
  useEffect(() => () => closeProperty(object.id), [object.id])
  // Closing must reset both sources. If only the local state were cleared, a popover opened
  // through the opened property would stay open.
  const onOpenChange = (next: boolean) => {
    setOpen(next)
    if (!next) closeProperty(object.id)
  }
  return (
    <Popover open={isOpen || isOpened} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>
        <button
          type="button"
          aria-label={text ? `${label} ${text}` : label}
          data-repeat-field=""
          data-empty={rule ? undefined : ""}
          className={`${valueClass} hover:bg-accent`}
        >
          {text ? (
            <>
              <Repeat aria-hidden className="text-repeat" />
              {text}
            </>
          ) : (
            <EmptyValue hint={translate("tasks.repeatCustom").replace("…", "")} />
          )}
        </button>
      </PopoverTrigger>
      <PopoverContent label={label} isWhole className="w-75 p-2">
        <RepeatEditor task={object} />
      </PopoverContent>
    </Popover>
  )
}

// Date and deadline

const DatePickCalendar = lazyComponentKeepLoaded(
  async () => (await import("#shared/controls/DayCalendars.tsx")).DatePickCalendar,
  () => <div className="h-67.5 max-md:h-82.5" />,
)

/**
 * Date and deadline share the field and the picker. The property decides where the value is read
 * and saved, and only the date gets the row for the repeat rule.
 */
interface TaskDateProps {
  readonly object: ObjectRecord
  /** The date or the deadline. */
  readonly property: PropertyDefinition
}

interface TimeInputProps {
  readonly label: string
  readonly value: string | undefined
  readonly disabled?: boolean
  /**
   * Says whether a time may be saved during typing. A time that is refused here isn't lost, but
   * waits until the focus leaves the field.
   */
  readonly isSettled: (time: string) => boolean
  /**
   * Must cope with text that isSettled has refused, including an empty one, because leaving the
   * field saves that too.
   */
  readonly onSave: (time: string) => void
}

/**
 * A missing time becomes an empty string, so the input always gets text. The caller's props are
 * spread after those of the field, so its disabled state wins.
 */
const TimeInput = ({ label, value = "", ...props }: TimeInputProps) => (
  <Field label={<span className="text-xs text-muted-foreground">{label}</span>} className="flex-1">
    {control => <DraftInput type="time" value={value} savesOnLeave {...control} {...props} />}
  </Field>
)

/** The picker for a date. It stays open, and saves every change at once. */
const TaskDatePicker = ({ object, property }: TaskDateProps) => {
  const today = useToday()
  // Parsed anew from the record at each render. The picker has no draft of the date, so what it
  // shows follows what was saved.
  const value = parseDateValue(object.properties[property.id])
  const [edge, setEdge] = useState<"start" | "end">("start")
  // The saved day sets the month only at first. Afterwards the month changes through the
  // calendar's own navigation or the quick days, not because another value was saved.
  const [month, setMonth] = useState(monthOf(value?.day ?? today))
  const [showsRepeat, setShowsRepeat] = useState(false)
  const isLarge = useIsPhoneWidth()
  // Null passes through unformatted and clears the property; any other value is stored as text.
  const save = (next: DateValue | null) =>
    void setTaskProperty(object, property.id, next && formatDateValue(next))
  const label = propertyLabel(property)
  // The edge may still be "end" after the date was cleared, when the switch is hidden. Without the
  // null check, the next pick would try to set the end of a date that doesn't exist; with it, the
  // pick becomes a new start.
  const isEnd = edge === "end" && value !== null

  // This return must come after all the hooks, as React needs them in the same order at each
  // render. The picker stays mounted meanwhile, so going back finds the same month and edge.
  if (showsRepeat) {
    return <TaskRepeatPane task={object} label={label} onBack={() => setShowsRepeat(false)} />
  }
  // Times compare as text, since inputs report them as 24 hours with leading zeros. With a start
  // of 17:00, an end of "18:00" is saved while typing, but "01:00" waits until the field is left.
  // If the value has an endDay, the start time waits in the same way. Without a date, the calendar
  // marks today, but nothing is saved until a day is picked.
  return (
    <div className="grid gap-2.5" data-task-date-picker={property.id}>
      <div className="flex gap-1.5">
        {quickDays(today).map(([name, day]) => (
          <Button
            key={name}
            size="sm"
            className="flex-1"
            onClick={() => {
              // The calendar shows the month held in state, so saving alone wouldn't move it. If
              // it shows March and the quick day is in April, this turns the page.
              setMonth(monthOf(day))
              // Gets the present value too, not just the day, and that is null if there is no date
              // yet.
              save(onDay(value, day))
            }}
          >
            {translate(name)}
          </Button>
        ))}
      </div>
      {value && (
        <SegmentedControl
          label={label}
          value={edge}
          options={[
            { value: "start", label: translate("tasks.start") },
            { value: "end", label: translate("tasks.end") },
          ]}
          onChange={setEdge}
          className="w-full"
        />
      )}
      <DatePickCalendar
        fill
        large={isLarge}
        selected={value ? (isEnd ? dateValueLastDay(value) : value.day) : today}
        month={month}
        onMonth={setMonth}
        onPick={day => save(isEnd ? endingOn(value, day) : startingOn(value, day))}
      />
      {value && (
        <div className="flex gap-2.5">
          <TimeInput
            label={translate("tasks.startTime")}
            value={value.time}
            isSettled={() => !value.endDay}
            onSave={time => save(startingAt(value, time))}
          />
          <TimeInput
            label={translate("tasks.endTime")}
            value={value.endTime}
            disabled={!value.time}
            isSettled={time => time > (value.time ?? "")}
            onSave={time => save(endingAt(value, time))}
          />
        </div>
      )}
      <Button look="quiet" className="w-full" disabled={!value} onClick={() => save(null)}>
        {translate("propertyList.clear")}
      </Button>
      {property.id === taskDateProperty.id && (
        <TaskRepeatRow task={object} onOpen={() => setShowsRepeat(true)} />
      )}
    </div>
  )
}

/** The field for the date or the deadline on the page of a task. */
export const TaskDateField = ({ object, property }: TaskDateProps) => {
  const today = useToday()
  const isNarrow = useIsPhoneWidth()
  const value = parseDateValue(object.properties[property.id])
  const label = propertyLabel(property)
  // Null without a date, so the trigger falls back to the hint and is labelled with the property's
  // name alone.
  const text = value && taskDateLabel(value, today)
  // The label names both property and date, because an aria-label replaces the button's text for
  // screen readers.
  const trigger = (
    <button
      type="button"
      aria-label={text ? `${label} ${text}` : label}
      data-task-date-field={property.id}
      data-empty={value ? undefined : ""}
      className={`${valueClass} hover:bg-accent`}
    >
      {text ?? <EmptyValue hint={translate("tasks.pickDate")} />}
    </button>
  )
  // One element serves both layouts, so the picker itself needn't know whether it sits in a sheet
  // or a popover.
  const picker = <TaskDatePicker object={object} property={property} />
  // The two layouts have different root components, so crossing the width limit mounts the picker
  // afresh, and its month, edge and open repeat view start over.
  if (isNarrow) {
    return (
      <Dialog>
        <DialogTrigger asChild>{trigger}</DialogTrigger>
        <SheetContent
          side="bottom"
          label={label}
          className="p-4 pb-[max(1.5rem,env(safe-area-inset-bottom))]"
        >
          <h2 className="mb-3 font-medium">{label}</h2>
          {picker}
        </SheetContent>
      </Dialog>
    )
  }
  return (
    <Popover>
      <PopoverTrigger asChild>{trigger}</PopoverTrigger>
      <PopoverContent label={label} isWhole className="w-75 p-3">
        {picker}
      </PopoverContent>
    </Popover>
  )
}

/** The time of completion. It can't be edited, since the status sets it. */
export const TaskCompletedValue = ({ object }: TaskDateProps) => {
  const today = useToday()
  // Read through taskCompletedOf, not by the id of the property as in the editable field. Without
  // a completion, the empty value appears with no hint, as there is nothing to pick.
  const completed = taskCompletedOf(object)
  return (
    <span data-value="" className={valueClass}>
      {completed ? taskDateLabel(completed, today) : <EmptyValue />}
    </span>
  )
}
