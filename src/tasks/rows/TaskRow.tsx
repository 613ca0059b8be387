/** A row for a task, or for one logged occurrence of a repeating task. */

import { useToday } from "#model/dates/useToday.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import "./taskRows.css"
import { Check, Repeat, X } from "lucide-react"
import { type CSSProperties, memo } from "react"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useCurrentObject } from "#model/store/useOutlineStore.ts"
import {
  isTaskClosed,
  type TaskLogEntry,
  taskCompletedOf,
  taskQuadrantOf,
  taskStatusOf,
} from "#model/tasks/taskModel.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { inAppShell } from "#shared/lib/platform.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { toggleTasksNow } from "../actions/ticking.ts"
import { useOccurrenceDone } from "../taskLog.ts"
import { quadrantColor } from "../taskLooks.ts"
import { useIsDrawn, useIsInLongList } from "./LongList.tsx"
import { TaskMenuButton } from "./TaskMenu.tsx"
import { TaskMeta, type TaskMetaOptions } from "./TaskMeta.tsx"

interface TaskCheckboxProps {
  readonly task: ObjectRecord
  /** The day for which a repeating task is ticked. By default that is today. */
  readonly day?: string | undefined
  readonly className?: string
  /** Whether the Tab key stops at the checkbox. It does in lists, but in a note Tab belongs to the text. */
  readonly isTabStop?: boolean
}

/** The checkbox of a task. Its edge has the colour of the quadrant. */
export const TaskCheckbox = ({ task, day, className, isTabStop = false }: TaskCheckboxProps) => {
  const occurrence = useOccurrenceDone(task, day)
  const status = taskStatusOf(task)
  const quadrant = taskQuadrantOf(task)
  const isTicked = status === "done" || occurrence !== null
  const label = occurrence
    ? "tasks.undoOccurrence"
    : isTaskClosed(task)
      ? "blockRow.markAsIncomplete"
      : "blockRow.markAsComplete"
  return (
    <button
      type="button"
      role="checkbox"
      aria-checked={isTicked}
      aria-label={labelled(translate(label), task.title)}
      tabIndex={isTabStop ? 0 : -1}
      data-task-checkbox={quadrant ?? "none"}
      data-task-occurrence={occurrence?.id}
      data-dropped={status === "dropped" ? "" : undefined}
      className={classNames("task-box touch-area", className)}
      style={{ "--edge": quadrantColor(quadrant) } as CSSProperties}
      onClick={event => {
        event.preventDefault()
        event.stopPropagation()
        // A double click ticks once.
        if (event.detail < 2) toggleTasksNow([task], day)
      }}
    >
      {isTicked && <Check aria-hidden />}
      {status === "dropped" && <X aria-hidden />}
    </button>
  )
}

/** The width of a Latin letter in ems. A Chinese character is one em wide. */
const latinWidth = 0.4

/** The least width of a title beside its chips: room for its first letters, but at most half of the row. */
export const titleMinWidth = (title: string): string => {
  const wide = title.match(/[\u2e80-\uffff]/g)?.length ?? 0
  const letters = wide + (title.length - wide) * latinWidth
  return `min(${clamp(letters, 1, 12)}em, 50%)`
}

interface TaskRowProps extends TaskMetaOptions {
  readonly task: ObjectRecord
  readonly today: string
  /** Shows the chips below the title. */
  readonly card?: boolean
  readonly className?: string
}

/** The row is drawn again only when the task or its day changes. */
export const TaskRow = memo((props: TaskRowProps) => {
  const { isDrawn, place } = useIsDrawn()
  const { task, hideContext } = props
  // One comes back to the row by its id, since the rows above it are higher once they are drawn. But
  // below the notes to which it belongs, a task may be listed several times.
  const listCard = useIsInLongList() && !hideContext ? task.id : undefined
  if (isDrawn) return <DrawnRow {...props} listCard={listCard} />
  return (
    <div
      ref={place}
      data-task-row={task.id}
      data-list-card={listCard}
      className="task-row task-sketch"
    >
      <span className="task-box" />
      {task.title}
    </div>
  )
})

interface DrawnRowProps extends TaskRowProps {
  readonly listCard: string | undefined
}

const DrawnRow = ({
  task: listed,
  listCard,
  today,
  card = false,
  className,
  ...meta
}: DrawnRowProps) => {
  const task = useCurrentObject(listed)
  useLanguage()
  // On a phone, all chips share one line.
  const isShort = useIsPhoneWidth() || meta.short
  const isDone = useOccurrenceDone(task, meta.day) !== null
  // A row that waits to leave the list keeps its chips. With or without the time of the tick it could have
  // another height, and the rows below would move while one goes on ticking.
  const isLeaving = isTaskClosed(task) !== isTaskClosed(listed)
  return (
    <div
      data-task-row={task.id}
      data-list-card={listCard}
      data-card={card || inAppShell() ? "" : undefined}
      data-state={isTaskClosed(task) ? "closed" : isDone ? "done" : undefined}
      className={classNames("task-row", className)}
    >
      <TaskCheckbox task={task} day={meta.day} isTabStop />
      <span className="task-line">
        <ObjectLink
          objectId={task.id}
          draggable={false}
          lang={textLanguageHint(task.title)}
          className="task-title"
          style={{ "--title": titleMinWidth(task.title) } as CSSProperties}
        >
          {task.title}
        </ObjectLink>
        <TaskMeta task={isLeaving ? listed : task} today={today} {...meta} short={isShort} />
      </span>
      <TaskMenuButton task={task} today={today} />
    </div>
  )
}

interface TaskLogRowProps {
  readonly item: { readonly task: ObjectRecord; readonly entry?: TaskLogEntry | undefined }
  /** What the place already names. By default that is the day on which the task was done. */
  readonly hideDay?: string | undefined
}

/** A logged occurrence, which can't be ticked any more, or else the task itself. */
export const TaskLogRow = ({
  item: { task, entry },
  hideDay = taskCompletedOf(task)?.day,
}: TaskLogRowProps) => {
  const today = useToday()
  if (!entry) return <TaskRow task={task} today={today} hideDay={hideDay} />
  const isDone = entry.action === "done"
  return (
    <div data-task-log={entry.id} data-state="done" className="task-row">
      <span
        aria-hidden
        className={classNames("task-box", !isDone && "opacity-50")}
        data-log={entry.action}
      >
        {isDone && <Check />}
      </span>
      <span className="task-line">
        <ObjectLink objectId={task.id} className="task-title">
          {task.title}
        </ObjectLink>
        <span className="task-meta">
          <span
            role="img"
            aria-label={translate("objects.taskRepeat")}
            className="task-date text-repeat"
          >
            <Repeat aria-hidden />
          </span>
          <span className="task-date">
            {isDone ? entry.at.slice(11, 16) : translate("tasks.skipped")}
          </span>
        </span>
      </span>
    </div>
  )
}
