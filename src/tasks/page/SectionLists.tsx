/** The lists of tasks in the sections of the tasks page. */
import { ChevronRight, CircleCheck } from "lucide-react"
import { type ReactNode, useMemo, useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import type { TaskLogEntry } from "#model/tasks/taskModel.ts"
import {
  contextGroups,
  type TaskSection,
  tasksForView,
  todayBuckets,
  upcomingGroups,
} from "#model/tasks/taskSections.ts"
import { EmptyState } from "#shared/controls/Placeholders.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { LateBulkActions } from "../day/DayTasks.tsx"
import { LongRows, useHeadRoom } from "../rows/LongList.tsx"
import { taskTones } from "../rows/TaskGroup.tsx"
import type { TaskMetaOptions } from "../rows/TaskMeta.tsx"
import { TaskRow } from "../rows/TaskRow.tsx"
import { taskDayLabel } from "../taskLooks.ts"

export interface SectionProps {
  readonly tasks: readonly ObjectRecord[]
  readonly today: string
  /**
   * Of the sections below, only TodaySection reads the log, to fill its buckets.
   */
  readonly log: readonly TaskLogEntry[]
  /**
   * Needed by FlatSection, which serves several sections and chooses its tasks by this.
   */
  readonly section: TaskSection
}

type Tasks = readonly ObjectRecord[]

const EmptyNote = ({ children }: { readonly children: ReactNode }) => (
  <EmptyState icon={CircleCheck} className="px-2.5">
    {children}
  </EmptyState>
)

interface FoldGroupProps {
  readonly title: string
  /** Replaces the title, if the group leads to a page. */
  readonly link?: ReactNode
  /**
   * The number in the head, given by the caller because the children may be only a part of the
   * tasks. At zero the whole group disappears.
   */
  readonly count: number
  readonly tone?: keyof typeof taskTones
  /**
   * Counts only when the group first appears. After that the user's own choice holds.
   */
  readonly startsFolded?: boolean
  /**
   * Shown only while the group is open.
   */
  readonly actions?: ReactNode
  readonly children: ReactNode
}

/** Tasks under a head that folds them. Without tasks it shows nothing. */
const FoldGroup = ({
  title,
  link,
  count,
  tone,
  startsFolded = false,
  actions,
  children,
}: FoldGroupProps) => {
  // Stays alive while the group is empty, since the component is still mounted when it returns
  // null. A group that was opened, emptied and filled again is still open.
  const [isOpen, setOpen] = useState(!startsFolded)
  // Must stand before the return below, because React needs the same hooks on every render. An
  // empty group has no head, so it passes false.
  useHeadRoom(count > 0)
  if (!count) return null
  // The fold button has only an icon and takes its name from the title, even where a link replaces
  // the visible title. Folding removes the rows instead of hiding them, so state inside them is
  // lost.
  return (
    <section aria-label={title} className="task-group">
      <header className="fold-head">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-label={title}
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight aria-hidden />
        </button>
        <h2 className={classNames("truncate font-medium", tone && taskTones[tone])}>
          {link ?? title}
        </h2>
        <span className="text-muted-foreground tabular-nums">{formatNumber(count)}</span>
        {isOpen && actions && <span className="task-group-actions ms-auto">{actions}</span>}
      </header>
      {isOpen && children}
    </section>
  )
}

interface RowsProps extends TaskMetaOptions {
  readonly tasks: Tasks
  readonly today: string
}

/**
 * Everything but the tasks goes to each row unchanged, so a new option of TaskRow needs no change
 * here.
 */
const Rows = ({ tasks, ...row }: RowsProps) => (
  <LongRows rows={tasks}>{task => <TaskRow key={task.id} task={task} {...row} />}</LongRows>
)

const More = ({ children, onClick }: { children: ReactNode; onClick: () => void }) => (
  <button type="button" className="task-group-more" onClick={onClick}>
    {children}
  </button>
)

const lateAtFirst = 10

const LateGroup = ({ tasks, today }: RowsProps) => {
  // Kept outside FoldGroup, so folding the group doesn't shorten the list again.
  const [isWhole, setWhole] = useState(false)
  // With 14 late tasks, 10 are shown and the button offers the other 4; one press shows them all.
  // The bulk actions get the same shortened list, so tasks that are still hidden aren't handed to
  // them.
  const shown = isWhole ? tasks : tasks.slice(0, lateAtFirst)
  const hiddenCount = tasks.length - shown.length
  return (
    <FoldGroup
      title={translate("tasks.lateGroup")}
      count={tasks.length}
      actions={<LateBulkActions tasks={shown} today={today} />}
    >
      <Rows short tasks={shown} today={today} />
      {hiddenCount > 0 && (
        <More onClick={() => setWhole(true)}>
          {translate("tasks.showMoreRows", { count: hiddenCount })}
        </More>
      )}
    </FoldGroup>
  )
}

export const TodaySection = ({ tasks, today, log }: SectionProps) => {
  const buckets = useMemo(() => todayBuckets(tasks, today, log), [tasks, today, log])
  // The bucket is renamed because "today" is already the date in this function.
  const { overdue, late, doing, today: planned, done } = buckets
  // Finished tasks count as well: if only they are left, their folded group is shown and not the
  // empty note.
  if (Object.values(buckets).every(bucket => !bucket.length)) {
    return <EmptyNote>{translate("tasks.emptyToday")}</EmptyNote>
  }
  return (
    <>
      <FoldGroup title={translate("tasks.overdueGroup")} tone="danger" count={overdue.length}>
        <Rows short tasks={overdue} today={today} />
      </FoldGroup>
      <LateGroup tasks={late} today={today} />
      <FoldGroup title={translate("objects.status_doing")} count={doing.length}>
        <Rows hideStatus tasks={doing} today={today} />
      </FoldGroup>
      <FoldGroup title={translate("dates.today")} count={planned.length}>
        <Rows tasks={planned} today={today} hideDay={today} />
      </FoldGroup>
      <FoldGroup startsFolded title={translate("tasks.doneToday")} count={done.length}>
        <Rows tasks={done} today={today} />
      </FoldGroup>
    </>
  )
}

export const UpcomingSection = ({ tasks, today }: SectionProps) => {
  const groups = useMemo(() => upcomingGroups(tasks, today), [tasks, today])
  if (!groups.length) return <EmptyNote>{translate("tasks.emptyUpcoming")}</EmptyNote>
  // The day is the key, so each group keeps its fold when earlier days drop out of the list. It is
  // also passed to the rows, since the head already names it.
  return groups.map(group => (
    <FoldGroup key={group.day} title={taskDayLabel(group.day, today)} count={group.tasks.length}>
      <Rows tasks={group.tasks} today={today} day={group.day} hideDay={group.day} />
    </FoldGroup>
  ))
}

const pageSize = 200

export const FlatSection = ({ tasks, today, section }: SectionProps) => {
  // Grows by one page with each press. Of 450 rows, 200 are shown and 250 are left, then 400 and
  // 50; at a limit of 600 all are shown and the button goes.
  const [limit, setLimit] = useState(pageSize)
  // Filters before the cut, so the limit counts only tasks of this section.
  const rows = useMemo(() => tasksForView(tasks, section), [tasks, section])
  if (!rows.length) return <EmptyNote>{translate("tasks.emptySection")}</EmptyNote>
  return (
    <>
      <Rows tasks={rows.slice(0, limit)} today={today} />
      {rows.length > limit && (
        <More onClick={() => setLimit(limit + pageSize)}>
          {translate("tasks.showMore", { count: rows.length - limit })}
        </More>
      )}
    </>
  )
}

const ContextLink = ({ object }: { readonly object: ObjectRecord }) => (
  <ObjectLink
    objectId={object.id}
    className="relative flex items-center gap-1.5 hover:underline touch:py-2"
  >
    <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
    <span className="truncate">{object.title}</span>
  </ObjectLink>
)

/**
 * Groups the tasks by the object they belong to. The head links to that object, and its id goes to
 * the rows as hideContext, so that they needn't repeat it.
 */
export const ContextSection = ({ tasks, today }: SectionProps) => {
  const objects = useOutlineStore(state => state.objects)
  // Depends on the objects too, because a change to them can alter the groups while the tasks stay
  // the same.
  const groups = useMemo(() => contextGroups(tasks, objects), [tasks, objects])
  if (!groups.length) return <EmptyNote>{translate("tasks.emptySection")}</EmptyNote>
  return groups.map(({ id, tasks: related }) => {
    // Tasks without a context form a group without an id. That group, and one whose object isn't
    // in the store, gets the general title and no link.
    const object = id ? objects.get(id) : undefined
    return (
      <FoldGroup
        key={id}
        title={object?.title ?? translate("tasks.noContext")}
        link={object && <ContextLink object={object} />}
        count={related.length}
      >
        <Rows tasks={related} today={today} hideContext={object?.id} />
      </FoldGroup>
    )
  })
}
