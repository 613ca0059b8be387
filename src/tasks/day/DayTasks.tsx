/** The tasks of a day at the top of its daily note. */
import { useToday } from "#model/dates/useToday.ts"
import "./dayTasks.css"
import { ArrowUpRight, CalendarCheck, CalendarX, ChevronRight, SquareCheck } from "lucide-react"
import { type ReactNode, type RefObject, useMemo, useRef, useState } from "react"
import { RouteLink } from "#core/navigation/links/linkClicks.tsx"
import { devicePref, setPref, textCodec, usePref } from "#data/prefs/preference.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isLate } from "#model/tasks/taskModel.ts"
import {
  dayPlan,
  type LateWindow,
  lateWindowFilter,
  type TodayBuckets,
  todayBuckets,
  todayCount,
} from "#model/tasks/taskSections.ts"
import { Button } from "#shared/controls/Button.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { bulkSetTaskDate } from "../actions/taskWrites.ts"
import { TaskGroup } from "../rows/TaskGroup.tsx"
import type { TaskMetaOptions } from "../rows/TaskMeta.tsx"
import { TaskRow } from "../rows/TaskRow.tsx"
import { useTaskLog } from "../taskLog.ts"
import { useLiveTasks, useSteadyTasks } from "../useLiveTasks.ts"
import { lateRangePref } from "./TodayCount.tsx"

type Tasks = readonly ObjectRecord[]

/**
 * One setting for the cards of all days, kept per device. Any stored text other than "closed"
 * reads as open, so an unknown value shows the tasks rather than hiding them.
 */
const openPref = devicePref<boolean>(
  "plenk-os:day-tasks-open",
  textCodec({
    parse: text => text !== "closed",
    serialize: isOpen => (isOpen ? "open" : "closed"),
  }),
)

interface LateBulkActionsProps {
  readonly tasks: Tasks
  readonly today: string
  /** Shows icons instead of words, where a range stands beside the buttons. */
  readonly small?: boolean
}

/**
 * The mode goes to bulkSetTaskDate as it stands and also serves as the React key. "as const" keeps
 * the modes and labels as literal types instead of plain strings.
 */
const lateActions = [
  { mode: "today", label: "tasks.bulkToday", Icon: CalendarCheck },
  { mode: "none", label: "tasks.bulkClear", Icon: CalendarX },
] as const

/** Without those that were just ticked, whose rows are still there. */
const stillLate = (tasks: Tasks, today: string): Tasks => {
  // Reads the store at the moment of the click. The tasks passed in come from the steadied list
  // and may be older than what the store holds.
  const { objects } = outlineStore.getState()
  // An id that is gone from the store yields an empty array, which flatMap drops. With three rows
  // on screen of which one has just been ticked, two tasks are left to change.
  return tasks.flatMap(({ id }) => objects.get(id) ?? []).filter(task => isLate(task, today))
}

export const LateBulkActions = ({ tasks, today, small = false }: LateBulkActionsProps) =>
  lateActions.map(({ mode, label, Icon }) => {
    // The filter runs inside the handler and not during rendering, so that ticks made since the
    // last render count. A rejected write ends in a toast.
    const set = () => void bulkSetTaskDate(stillLate(tasks, today), mode, today).catch(toastFailure)
    return small ? (
      <IconButton key={mode} size="sm" label={translate(label)} onClick={set}>
        <Icon aria-hidden />
      </IconButton>
    ) : (
      <Button key={mode} look="quiet" size="sm" className="px-1! text-xs!" onClick={set}>
        {translate(label)}
      </Button>
    )
  })

/**
 * A function and not a constant, so that the labels are translated at each render instead of once
 * when the module loads.
 */
const lateRanges = (): { value: LateWindow; label: string }[] => [
  { value: "3", label: translate("tasks.lastDays", { days: 3 }) },
  { value: "7", label: translate("tasks.lastDays", { days: 7 }) },
  { value: "all", label: translate("tasks.lateAll") },
]

/** More late tasks than these are folded, so that today's tasks and the day's text are in sight. */
const mostLateRows = 3

interface GroupsProps {
  readonly buckets: TodayBuckets
  /**
   * The late bucket split by the chosen range: the tasks within it, and the number of earlier
   * ones, which the footer mentions.
   */
  readonly late: ReturnType<typeof lateWindowFilter>
  readonly range: LateWindow
  readonly today: string
}

/**
 * Takes what is the same for a whole group and returns the function that draws one task. The key
 * is set here because the done tasks are mapped straight to rows, without a TaskGroup.
 */
const row = (today: string, options?: TaskMetaOptions) => (task: ObjectRecord) => (
  <TaskRow key={task.id} short task={task} today={today} day={today} {...options} />
)

/**
 * The late group depends on all late tasks and not on those within the range. If the one late task
 * is older than the range, the group stays with no rows and no bulk buttons, but with the range
 * control. Otherwise nobody could widen the range from here.
 */
const TodayGroups = ({ buckets, late, range, today }: GroupsProps) => {
  // The bucket named today is renamed because the prop today holds the date. Its title is left out
  // when no group stands above it; that sum counts buckets.late, the same condition under which
  // the late group is drawn.
  const { overdue, doing, today: planned, done } = buckets
  const { shown, earlier } = late
  // Not stored, unlike the state of the card. Closing the card unmounts these groups, so the done
  // tasks are folded again when it reopens.
  const [showsDone, setShowsDone] = useState(false)
  const isPhone = useIsPhoneWidth()
  // Three late tasks stay unfolded, four are folded. Tasks outside the range don't count. On a
  // phone, folding also adds bulk buttons with words to the footer.
  const folds = shown.length > mostLateRows
  return (
    <>
      <TaskGroup
        name="overdue"
        title={translate("tasks.overdueGroup")}
        tone="danger"
        tasks={overdue}
        row={row(today)}
      />
      {buckets.late.length > 0 && (
        <TaskGroup
          keepEmpty
          name="late"
          folds={folds}
          title={translate("tasks.lateGroup")}
          tasks={shown}
          row={row(today)}
          actions={shown.length > 0 && <LateBulkActions small tasks={shown} today={today} />}
          extra={
            <SegmentedControl
              label={translate("tasks.lateRange")}
              value={range}
              options={lateRanges()}
              onChange={next => setPref(lateRangePref, next)}
            />
          }
          footer={
            <>
              {folds && isPhone && (
                <span className="task-group-actions ps-8">
                  <LateBulkActions tasks={shown} today={today} />
                </span>
              )}
              {earlier > 0 && (
                <p className="task-late-rest">
                  {translate("tasks.lateEarlier", { count: earlier })}
                  {" · "}
                  <RouteLink to="/tasks?s=today" className="font-medium hover:underline">
                    {translate("tasks.lateHandle")}
                  </RouteLink>
                </p>
              )}
            </>
          }
        />
      )}
      <TaskGroup
        name="doing"
        title={translate("objects.status_doing")}
        tone="warning"
        tasks={doing}
        row={row(today, { hideStatus: true })}
      />
      <TaskGroup
        name="today"
        title={translate("dates.today")}
        hideTitle={overdue.length + buckets.late.length + doing.length === 0}
        tasks={planned}
        row={row(today, { hideDay: today })}
      />
      {done.length > 0 && (
        <button
          type="button"
          aria-expanded={showsDone}
          className="task-fold"
          onClick={() => setShowsDone(!showsDone)}
        >
          <ChevronRight aria-hidden />
          {translate("tasks.doneTodayCount", { count: done.length })}
        </button>
      )}
      {showsDone && done.map(row(today))}
    </>
  )
}

interface CardProps {
  readonly date: string
  readonly title: string
  readonly summary: string
  /** The section of the tasks page to which the list leads. */
  readonly section: "today" | "upcoming"
  /**
   * Created by the caller, which gives the same ref to useSteadyTasks. The card has to attach it
   * to the element around the rows, or the hook has no list to refer to.
   */
  readonly list: RefObject<HTMLElement | null>
  readonly children: ReactNode
}

const Card = ({ date, title, summary, section, list, children }: CardProps) => {
  // The read function itself is passed, so React calls it once on mounting. A card that is already
  // mounted doesn't follow later writes to the setting.
  const [isOpen, setOpen] = useState(openPref.read)
  // The state redraws this card, and the setting decides how the next one starts. Closing the card
  // on one day thus means that the card of another day opens closed.
  const toggle = () => {
    setOpen(!isOpen)
    openPref.write(!isOpen)
  }
  // Serves as the tooltip and as the name of the link, whose icon is hidden from screen readers.
  const toPage = translate("tasks.toTasksPage")
  return (
    <section
      ref={list}
      aria-label={translate("tasks.dayTasks")}
      data-day-tasks={date}
      className="day-tasks task-list"
    >
      <header className="day-tasks-head">
        <button type="button" aria-expanded={isOpen} className="day-tasks-toggle" onClick={toggle}>
          <SquareCheck aria-hidden />
          {title}
          <span className="day-tasks-summary">{summary}</span>
        </button>
        <HintTooltip label={toPage}>
          <RouteLink to={`/tasks?s=${section}`} aria-label={toPage} className="day-tasks-link">
            <ArrowUpRight aria-hidden />
          </RouteLink>
        </HintTooltip>
      </header>
      {isOpen && children}
    </section>
  )
}

/**
 * Sorts the tasks twice. The summary counts the live ones, so it changes as soon as a task is
 * ticked, while the rows come from the steadied ones, so that a ticked row can stay in place for a
 * while.
 */
const TodayTasks = ({ today }: { readonly today: string }) => {
  const tasks = useLiveTasks()
  const log = useTaskLog()
  const range = usePref(lateRangePref)
  const list = useRef<HTMLElement>(null)
  const steady = useSteadyTasks(tasks, today, list)
  const buckets = useMemo(() => todayBuckets(tasks, today, log), [tasks, today, log])
  // The steadied tasks are paired with the steadied log. Mixing them with the live log could put a
  // task into a bucket that doesn't match its row.
  const shown = useMemo(() => todayBuckets(steady.tasks, today, steady.log), [steady, today])
  // The range goes into the count too, so the number in the head follows the range control.
  const count = todayCount(buckets, today, range)
  // Tests the steadied buckets, so the card stays while a row is still held in them. Done tasks
  // alone, or late ones outside the range, also keep it. The hooks all stand above this return
  // because their order must not change between renders.
  if (Object.values(shown).every(({ length }) => !length)) return null
  return (
    <Card
      list={list}
      date={today}
      title={translate("tasks.todayTasks")}
      summary={translate("tasks.todaySummary", { count, done: buckets.done.length })}
      section="today"
    >
      <TodayGroups
        buckets={shown}
        late={lateWindowFilter(shown.late, today, range)}
        range={range}
        today={today}
      />
    </Card>
  )
}

/**
 * Needs no log and no range: a coming day has one group without a title. Here the summary counts
 * the steadied tasks, the same ones as the rows.
 */
const ComingTasks = ({ date, today }: { readonly date: string; readonly today: string }) => {
  const tasks = useLiveTasks()
  const list = useRef<HTMLElement>(null)
  // Steadied for the day of the page, not for today. The ref is still null on the first render,
  // and stays so while the card is left out.
  const steady = useSteadyTasks(tasks, date, list)
  const { planned } = useMemo(() => dayPlan(steady.tasks, date), [steady, date])
  if (!planned.length) return null
  return (
    <Card
      list={list}
      date={date}
      title={translate("tasks.dayTasks")}
      summary={translate("tasks.daySummary", { count: planned.length })}
      section="upcoming"
    >
      <TaskGroup
        hideTitle
        name={date}
        title={translate("tasks.dayTasks")}
        tasks={planned}
        row={task => (
          <TaskRow key={task.id} short task={task} today={today} day={date} hideDay={date} />
        )}
      />
    </Card>
  )
}

/** The tasks planned for a day. Late tasks are shown only on today's page. */
export const DayTasks = ({ date }: { readonly date: string }) => {
  // Days are compared as text, which works for the form 2026-03-09 because its parts are padded
  // and run from year to day. When today moves on, an open page for the next day changes from
  // ComingTasks to TodayTasks, which mounts a new card, and the page of the day before shows
  // nothing here.
  const today = useToday()
  if (date < today) return null
  return date === today ? <TodayTasks today={today} /> : <ComingTasks date={date} today={today} />
}
