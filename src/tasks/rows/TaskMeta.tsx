/** The chips after the title of a task: what it belongs to, its status and its dates. */
import { Calendar, Clock, Flag, type LucideIcon, Repeat } from "lucide-react"
import { type ReactNode, useRef, useState } from "react"
import { chipClassOfOption } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { type DateValue, dateValueLastDay } from "#model/dates/dateValue.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { objectClassToken } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { describeRepeat } from "#model/tasks/repeatText.ts"
import {
  daysLate,
  daysOverdue,
  isTaskClosed,
  plannedDayOf,
  taskCompletedOf,
  taskDeadlineOf,
  taskDueDate,
  taskRelatedIds,
  taskStatusOf,
} from "#model/tasks/taskModel.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { doneOccurrenceCount, repeatRuleOf, useOccurrenceDone } from "../taskLog.ts"
import {
  statusLabel,
  statusOption,
  taskDateLabel,
  taskDueLabel,
  taskShortDayLabel,
  withTime,
} from "../taskLooks.ts"

/**
 * Builds the chips that follow the title of a task, or nothing if there are none. TaskMeta chooses
 * which record to show, reads its status, repeat rule, date and deadline, and turns them into
 * words with the small text functions, which DateMark then draws. A closed task takes its chips
 * from closedMarks instead of those for repeat, date and deadline. Related objects come from the
 * outline store and ticked occurrences from the task log, so the chips can change without new
 * props. Days are compared as strings, which works because they are written like 2026-03-05.
 */
export interface TaskMetaOptions {
  /** The day on whose page the row is shown. By default that is today. */
  readonly day?: string | undefined
  /** An object that the place already names. */
  readonly hideContext?: string | undefined
  /** A day that the place already names. */
  readonly hideDay?: string | undefined
  readonly hideStatus?: boolean | undefined
  /** Shows dates without weekday and end. The rest is in a tooltip. */
  readonly short?: boolean | undefined
}

interface TaskMetaProps extends TaskMetaOptions {
  readonly task: ObjectRecord
  readonly today: string
  /** Whether the chips have a line of their own. */
  readonly below?: boolean
  readonly className?: string
}

const RelatedChip = ({ object }: { readonly object: ObjectRecord }) => (
  <ObjectLink
    objectId={object.id}
    data-class={objectClassToken(object)}
    className="wiki-link task-related"
  >
    {object.title}
  </ObjectLink>
)

/**
 * The objects that a task belongs to. The list stays the same value until one of them changes, since
 * other notes change with every typed word.
 */
const useRelated = (task: ObjectRecord, hidden: string | undefined): readonly ObjectRecord[] => {
  const last = useRef<readonly ObjectRecord[]>([])
  return useOutlineStore(({ objects }) => {
    // The hidden object and ids without a live object drop out here, so the later "+n" counts only
    // objects that could be shown.
    const related = taskRelatedIds(task).flatMap(id => {
      const object = id === hidden ? undefined : objects.get(id)
      return object && isLive(object) ? [object] : []
    })
    // The flatMap makes a new array on each run. The old one is handed back if it holds the very
    // same records in the same order; a replaced record or a new order counts as a change.
    const isSame =
      related.length === last.current.length &&
      related.every((object, index) => object === last.current[index])
    if (!isSame) last.current = related
    return last.current
  })
}

interface DateMarkProps {
  readonly kind: "date" | "deadline"
  readonly icon: LucideIcon
  readonly text: string
  /** Shown instead of the text if there is little room. */
  readonly shortText: string | undefined
  readonly className?: string | undefined
}

const DateMark = ({ kind, icon: Icon, text, shortText, className }: DateMarkProps) => {
  const mark = (
    <span
      {...{ [`data-task-${kind}`]: "" }}
      className={classNames(
        "task-date",
        shortText && "justify-end @min-[48rem]:min-w-[5.5em]",
        className,
      )}
    >
      <Icon aria-hidden />
      {shortText ?? text}
    </span>
  )
  // The tooltip carries the full text only where the short one leaves something out. Without a
  // short text, or with an equal one, the mark stands alone.
  return shortText && shortText !== text ? <HintTooltip label={text}>{mark}</HintTooltip> : mark
}

const dateText = (
  task: ObjectRecord,
  date: DateValue,
  today: string,
  { isDone, saysDay }: { isDone: boolean; saysDay: boolean },
): string => {
  const full = taskDateLabel(date, today, saysDay)
  // Once the occurrence is ticked, the date is worded as the next one. This comes before the check
  // for lateness, so a ticked row is never called late.
  if (isDone) return translate("tasks.nextShort", { date: full })
  // A range is late only after its last day: 2026-03-03/2026-03-07 still reads as a plain range on
  // 2026-03-05. Where the day is left out, lateness isn't mentioned either.
  if (!saysDay || dateValueLastDay(date) >= today) return full
  return translate("tasks.lateBy", { date: full, days: formatNumber(daysLate(task, today)) })
}

/**
 * With the day, this keeps the short day and the start time. Without it, 09:00–10:30 shrinks to
 * 09:00, and a value with no time falls back to the full label: empty for a single day, both days
 * for a range.
 */
const shortDateText = (date: DateValue, today: string, saysDay: boolean): string =>
  saysDay
    ? [taskShortDayLabel(date, today), date.time].filter(Boolean).join(" ")
    : (date.time ?? taskDateLabel(date, today, false))

const deadlineText = (task: ObjectRecord, deadline: DateValue, today: string): string => {
  // Only days are compared, so a deadline today at 09:00 still reads as due in the evening and
  // becomes overdue tomorrow.
  if (deadline.day >= today) return taskDueLabel(deadline, today)
  const date = taskDateLabel(deadline, today)
  return translate("tasks.overdueBy", { date, days: formatNumber(daysOverdue(task, today)) })
}

/** The chips of a task that was done or dropped: how often it was done, and when. */
const closedMarks = (
  task: ObjectRecord,
  today: string,
  hideDay: string | undefined,
): ReactNode[] => {
  // A rule without a count gives no progress chip. The false entries in the returned list are
  // filtered out by TaskMeta.
  const count = repeatRuleOf(task)?.count
  const completed = taskCompletedOf(task)
  const saysDay = completed?.day !== today && completed?.day !== hideDay
  // A task completed today or on the hidden day shows just its time, such as 14:20. If no time is
  // known, the label with the day is used after all, so the chip isn't empty.
  const time = completed && ((!saysDay && completed.time) || taskDateLabel(completed, today))
  return [
    count && (
      <span key="progress" data-task-repeat-progress="" className="task-date">
        {translate("tasks.repeatProgress", { done: doneOccurrenceCount(task.id), total: count })}
      </span>
    ),
    time && (
      <span key="time" className="task-date">
        {time}
      </span>
    ),
  ]
}

export const TaskMeta = ({
  task: current,
  today,
  day,
  hideContext,
  hideDay,
  hideStatus = false,
  short = false,
  below = false,
  className,
}: TaskMetaProps) => {
  // In a line of their own, the chips of a ticked task stay until its note is opened again, or the lines
  // below would move and the next tick hit another task.
  const [wasDone] = useState(taskStatusOf(current) === "done")
  const kept = useRef(current)
  // The first value of useState is read once, so wasDone stays as it was when the row was mounted.
  // While the done state differs from it, a row with below keeps the last record; after unticking,
  // it follows the current one again. Dropping an open task isn't held back, since only done
  // counts here.
  if (!below || wasDone === (taskStatusOf(current) === "done")) kept.current = current
  const task = kept.current
  const isDone = useOccurrenceDone(task, day) !== null
  const related = useRelated(task, hideContext)
  const status = taskStatusOf(task)
  // A closed task gets null for rule, date and deadline, which switches off those three chips
  // together.
  const isClosed = isTaskClosed(task)
  const rule = isClosed ? null : repeatRuleOf(task)
  const date = isClosed ? null : taskDueDate(task)
  const deadline = isClosed ? null : taskDeadlineOf(task)
  // This chooses the colour, and in short rows the bare day as text. A deadline on the hidden day
  // takes precedence for the text: it shows the field name with the time.
  const isOverdue = deadline !== null && deadline.day < today
  // The day is left out if the place names it or if the deadline chip has the same day. With date
  // 2026-03-05T09:00 and deadline 2026-03-05, the date chip says 09:00; without a time its words
  // are empty and the chip disappears. After a tick the day is always said, since the date is then
  // worded as the next one.
  const saysDay = isDone || (date?.day !== hideDay && date?.day !== deadline?.day)
  const dateWords = date && dateText(task, date, today, { isDone, saysDay })
  const repeatText = rule && describeRepeat(rule, plannedDayOf(task, today))
  // At most two related objects get a chip of their own; with five, there are two chips and "+3".
  // The order of this list is the order on the screen.
  const marks = [
    ...related.slice(0, 2).map(object => <RelatedChip key={object.id} object={object} />),
    related.length > 2 && (
      <span key="more" className="task-date">
        +{formatNumber(related.length - 2)}
      </span>
    ),
    !hideStatus && status && status !== "done" && (
      <span
        key="status"
        data-task-status={status}
        className={classNames("task-status", chipClassOfOption(statusOption(status)))}
      >
        {statusLabel(status)}
      </span>
    ),
    repeatText && (
      <HintTooltip key="repeat" label={repeatText}>
        <span
          role="img"
          aria-label={repeatText}
          data-task-repeat=""
          className="task-date text-repeat"
        >
          <Repeat aria-hidden />
        </span>
      </HintTooltip>
    ),
    ...(isClosed ? closedMarks(task, today, hideDay) : []),
    dateWords && (
      <DateMark
        key="date"
        kind="date"
        icon={date.time ? Clock : Calendar}
        text={dateWords}
        shortText={short ? shortDateText(date, today, saysDay) : undefined}
      />
    ),
    deadline && (
      <DateMark
        key="deadline"
        kind="deadline"
        icon={Flag}
        text={deadlineText(task, deadline, today)}
        shortText={
          deadline.day === hideDay
            ? withTime(translate("tasks.fieldDeadline"), deadline.time)
            : short && isOverdue
              ? taskShortDayLabel(deadline, today)
              : undefined
        }
        className={isOverdue ? "text-danger" : "text-warning"}
      />
    ),
  ].filter(Boolean)
  // Without chips there is no wrapper either. This return has to stay below the hooks, which must
  // run on every render.
  if (!marks.length) return null
  return (
    <span data-task-meta="" className={classNames("task-meta", className)}>
      {marks}
    </span>
  )
}
