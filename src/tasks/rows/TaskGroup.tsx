import "./taskRows.css"
import { ChevronRight } from "lucide-react"
import type { ReactNode } from "react"
import { useUnfolded } from "#core/navigation/tabs/unfolded.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { classNames } from "#shared/lib/classNames.ts"

export const taskTones = { danger: "text-danger", warning: "text-warning" } as const

const shownAtFirst = 10

interface TaskGroupProps {
  /** Names the group among those whose open lists are remembered. */
  readonly name: string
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
  /** Shows only the head until the user opens the group. */
  readonly folds?: boolean
}

/** Tasks under a head. Only the first ones are shown until the user asks for more. */
export const TaskGroup = ({
  name,
  title,
  hideTitle = false,
  tone,
  tasks,
  row,
  actions,
  extra,
  footer,
  keepEmpty = false,
  folds = false,
}: TaskGroupProps) => {
  const [isOpen, setOpen] = useUnfolded(`tasks:${name}`, false)
  const [isWhole, setWhole] = useUnfolded(`all tasks:${name}`, false)
  if (!tasks.length && !keepEmpty) return null
  const first = isWhole ? tasks : tasks.slice(0, shownAtFirst)
  const shown = folds && !isOpen ? [] : first
  const hiddenCount = tasks.length - first.length
  const heading = (
    <>
      <span className={classNames("font-medium", tone && taskTones[tone])}>{title}</span>
      <span className="tabular-nums">{formatNumber(tasks.length)}</span>
    </>
  )
  return (
    <section data-day-group="" className="task-group" aria-label={title}>
      <header className={hideTitle ? "sr-only" : "task-group-head"}>
        <h3>
          {folds ? (
            <button
              type="button"
              aria-expanded={isOpen}
              className="task-group-title"
              onClick={() => setOpen(!isOpen)}
            >
              <ChevronRight aria-hidden />
              {heading}
            </button>
          ) : (
            <span className="task-group-title">{heading}</span>
          )}
        </h3>
        {actions && (
          <span data-day-actions="" className="task-group-actions">
            {actions}
          </span>
        )}
        {extra && <span className="ms-auto">{extra}</span>}
      </header>
      {shown.map(row)}
      {shown.length > 0 && hiddenCount > 0 && (
        <button type="button" className="task-group-more" onClick={() => setWhole(true)}>
          {translate("tasks.showMoreRows", { count: hiddenCount })}
        </button>
      )}
      {(isOpen || !folds) && footer}
    </section>
  )
}
