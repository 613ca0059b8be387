import "./taskRows.css"
import { Check, X } from "lucide-react"
import type { CSSProperties } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isTaskClosed, taskQuadrantOf, taskStatusOf } from "#model/tasks/taskModel.ts"
import { keepFocus } from "#shared/controls/useFocusReturn.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { toggleTasksNow } from "../actions/toggleTasks.ts"
import { useOccurrenceDone } from "../log/taskLog.ts"
import { quadrantColor } from "./taskLooks.ts"

interface TaskCheckboxProps {
  readonly task: ObjectRecord
  /** The day for which a repeating task is ticked; today, unless given. */
  readonly day?: string | undefined
  readonly className?: string
}

/** Its edge has the colour of the task's quadrant. */
export const TaskCheckbox = ({ task, day, className }: TaskCheckboxProps) => {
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
      aria-label={translate(label)}
      tabIndex={-1}
      data-task-checkbox={quadrant ?? "none"}
      data-task-occurrence={occurrence?.id}
      data-dropped={status === "dropped" ? "" : undefined}
      className={classNames("task-box touch-area", className)}
      style={{ "--edge": quadrantColor(quadrant) } as CSSProperties}
      onMouseDown={keepFocus}
      onClick={event => {
        event.preventDefault()
        event.stopPropagation()
        // A ticked task may leave the list: the second press of a double click would tick the next one.
        if (event.detail < 2) toggleTasksNow([task], day)
      }}
    >
      {isTicked && <Check aria-hidden />}
      {status === "dropped" && <X aria-hidden />}
    </button>
  )
}
