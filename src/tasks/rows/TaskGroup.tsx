import "./taskRows.css"
import { ChevronRight } from "lucide-react"
import type { ReactNode } from "react"
import { devicePref, jsonCodec, setPref, usePref } from "#data/prefs/preference.ts"
import { useToday } from "#model/dates/useToday.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { textOf, textsIn } from "#shared/lib/textOf.ts"

export const taskTones = { danger: "text-danger", warning: "text-warning" } as const

/** The lists that the user has opened, and the day. The next day begins with short lists. */
const openedPref = devicePref(
  "plenk-os:day-tasks-opened",
  jsonCodec(stored => {
    const { day, lists } = (stored ?? {}) as { day?: unknown; lists?: unknown }
    return { day: textOf(day), lists: textsIn(lists) }
  }),
)

const useOpened = (list: string): [isOpen: boolean, setOpen: (isOpen: boolean) => void] => {
  const today = useToday()
  const { day, lists } = usePref(openedPref)
  const opened = day === today ? lists : []
  const setOpen = (isOpen: boolean) => {
    const others = opened.filter(each => each !== list)
    setPref(openedPref, { day: today, lists: isOpen ? [...others, list] : others })
  }
  return [opened.includes(list), setOpen]
}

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
  const [isOpen, setOpen] = useOpened(name)
  const [isWhole, setWhole] = useOpened(`${name}, all`)
  if (!tasks.length && !keepEmpty) return null
  // A single further task is shown at once, since the row that asks for it would take the same space.
  const first = isWhole || tasks.length <= shownAtFirst + 1 ? tasks : tasks.slice(0, shownAtFirst)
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
