import "./taskRows.css"
import { type ReactNode, useState } from "react"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { classNames } from "#shared/lib/classNames.ts"

export const taskTones = { danger: "text-danger", warning: "text-warning" } as const

interface TaskGroupProps {
  readonly title: string
  /** Something above the group already says its title. */
  readonly hideTitle?: boolean
  readonly tone?: keyof typeof taskTones
  readonly tasks: readonly ObjectRecord[]
  readonly row: (task: ObjectRecord) => ReactNode
  /** Buttons that are shown while the pointer is over the head. */
  readonly actions?: ReactNode
  readonly extra?: ReactNode
  readonly footer?: ReactNode
  /** Shows the head even without tasks. */
  readonly keepEmpty?: boolean
  /** How many tasks are shown before the user asks for all. */
  readonly shownAtFirst?: number
}

/** Tasks under a head. Only the first ones are shown until the user asks for more. */
export const TaskGroup = ({
  title,
  hideTitle = false,
  tone,
  tasks,
  row,
  actions,
  extra,
  footer,
  keepEmpty = false,
  shownAtFirst = 10,
}: TaskGroupProps) => {
  const [isWhole, setWhole] = useState(false)
  if (!tasks.length && !keepEmpty) return null
  // A single further task is shown at once, since the row that asks for it would take the same space.
  const shown = isWhole || tasks.length <= shownAtFirst + 1 ? tasks : tasks.slice(0, shownAtFirst)
  const hiddenCount = tasks.length - shown.length
  return (
    <section data-day-group="" className="task-group" aria-label={title}>
      <header className={hideTitle ? "sr-only" : "task-group-head"}>
        <h3 className={classNames("font-medium", tone && taskTones[tone])}>{title}</h3>
        <span className="tabular-nums">{formatNumber(tasks.length)}</span>
        {actions && (
          <span data-day-actions="" className="task-group-actions">
            {actions}
          </span>
        )}
        {extra && <span className="ms-auto">{extra}</span>}
      </header>
      {shown.map(row)}
      {hiddenCount > 0 && (
        <button type="button" className="task-group-more" onClick={() => setWhole(true)}>
          {translate("tasks.showMoreRows", { count: hiddenCount })}
        </button>
      )}
      {footer}
    </section>
  )
}
