/** The lists of tasks under a note: tasks that belong to it, and tasks that were done in its period. */
import "../rows/taskRows.css"
import { ChevronRight } from "lucide-react"
import { useRef, useState } from "react"
import { monthLabel } from "#model/dates/dayLabels.ts"
import { useToday } from "#model/dates/useToday.ts"
import { currentLanguage, formatNumber, translate } from "#model/i18n/translate.ts"
import { taskRelatedProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isTaskClosed, sortTasks, taskStatusOf } from "#model/tasks/taskModel.ts"
import { useSteadyRows } from "#shared/controls/useSteadyRows.ts"
import { LongList } from "../rows/LongList.tsx"
import { NewTaskRow } from "../rows/NewTaskRow.tsx"
import { TaskLogRow, TaskRow } from "../rows/TaskRow.tsx"
import { statusLabel, taskDayLabel } from "../taskLooks.ts"
import { useSteadyTasks } from "../useLiveTasks.ts"
import type { PeriodTasks } from "./daySummary.ts"

/**
 * Null stands for open tasks without a status, which appear under the inbox heading. An open task
 * whose status is missing from this list would not be drawn at all.
 */
const groupOrder = ["doing", "next", null, "waiting", "someday"] as const

interface RelatedTasksProps {
  readonly objectId: string
  readonly tasks: readonly ObjectRecord[]
}

/** The tasks that belong to an object. Open ones are grouped by status, and done ones are folded. */
export const RelatedTasks = ({ objectId, tasks: related }: RelatedTasksProps) => {
  const today = useToday()
  const list = useRef<HTMLDivElement>(null)
  // The groups and the fold below are built from the returned tasks and not from the prop, so a
  // row that is held back stays in its place. The ref has to sit on the element around all rows.
  const { tasks } = useSteadyTasks(related, objectId, list)
  const [showsClosed, setShowsClosed] = useState(false)
  // Sorting once is enough, because the filter for each status keeps the order.
  const open = sortTasks(tasks.filter(task => !isTaskClosed(task)))
  // The filter makes a new array, so sorting in place leaves the hook's list alone. The order
  // follows the last change and not the completion: editing an old closed task brings it to the
  // top.
  const closed = tasks.filter(isTaskClosed).sort((a, b) => b.lastUpdated - a.lastUpdated)
  // A task added through the row for new ones gets this object as its related one, which is what
  // makes it belong to this list. Open rows leave out their status because the heading names it,
  // while closed rows have no such heading.
  return (
    <div ref={list} data-related-tasks={objectId} className="task-list">
      {groupOrder.map(status => {
        // Compares with null as well, so tasks without a status are found in the same way as the
        // others.
        const group = open.filter(task => taskStatusOf(task) === status)
        if (!group.length) return null
        return (
          <section key={status} className="task-group">
            <h3 className="task-group-head font-medium">
              {status ? statusLabel(status) : translate("tasks.section_inbox")}
            </h3>
            {group.map(task => (
              <TaskRow key={task.id} task={task} today={today} hideContext={objectId} hideStatus />
            ))}
          </section>
        )
      })}
      <NewTaskRow
        defaults={{ [taskRelatedProperty.id]: [objectId] }}
        label={translate("tasks.newLinked")}
      />
      {closed.length > 0 && (
        <button
          type="button"
          aria-expanded={showsClosed}
          className="task-fold"
          onClick={() => setShowsClosed(!showsClosed)}
        >
          <ChevronRight aria-hidden />
          {translate("tasks.section_done")}
          <span className="tabular-nums">{formatNumber(closed.length)}</span>
        </button>
      )}
      {showsClosed &&
        closed.map(task => (
          <TaskRow key={task.id} task={task} today={today} hideContext={objectId} />
        ))}
    </div>
  )
}

/** The tasks that were done in a period, by days. For a year, by months. */
export const PeriodTaskList = (props: { readonly groups: readonly PeriodTasks[] }) => {
  const today = useToday()
  const list = useRef<HTMLDivElement>(null)
  // Tasks that one opens again leave. The key of this component names the period.
  const [groups = props.groups] = useSteadyRows(props.groups, "", list).values()
  // The length tells the keys apart: "2026-03" has 7 characters and is a month, "2026-03-10" has
  // 10 and is a day.
  const isMonth = (key: string) => key.length === "2026-01".length
  // Rows are keyed by the log entry where there is one, since a repeating task can occur several
  // times in one group and its own id would then be a duplicate key. Tasks without an entry fall
  // back to their id.
  return (
    <div ref={list} data-period-tasks="" className="task-list">
      <p className="mb-2 text-xs text-muted-foreground">{translate("tasks.periodDoneHint")}</p>
      <LongList>
        {groups.map(({ key, items }) => (
          <section key={key} className="task-group">
            <h3 className="task-group-head font-medium">
              {isMonth(key) ? monthLabel(key, currentLanguage()) : taskDayLabel(key, today)}
            </h3>
            {items.map(item => (
              <TaskLogRow key={item.entry?.id ?? item.task.id} item={item} hideDay={key} />
            ))}
          </section>
        ))}
      </LongList>
    </div>
  )
}
