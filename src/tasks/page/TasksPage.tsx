/** All tasks in sections: new, due, coming, waiting, done and so on. */
import { useToday } from "#model/dates/useToday.ts"
import "./tasksPage.css"
import {
  CalendarDays,
  CalendarRange,
  CircleCheck,
  Grid2x2,
  Layers,
  type LucideIcon,
  Rows3,
} from "lucide-react"
import { useLayoutEffect, useMemo, useRef } from "react"
import { RouteLink } from "#core/navigation/links/linkClicks.tsx"
import { useRouteSearch } from "#core/navigation/routes/router.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isTaskClosed } from "#model/tasks/taskModel.ts"
import {
  sectionCount,
  sectionDefaults,
  type TaskSection,
  taskSections,
} from "#model/tasks/taskSections.ts"
import { markOverflow } from "#shared/controls/markOverflow.ts"
import { LongList } from "../rows/LongList.tsx"
import { NewTaskRow } from "../rows/NewTaskRow.tsx"
import { useTaskLog } from "../taskLog.ts"
import { statusIcons } from "../taskLooks.ts"
import { useLiveTasks, useSteadyTasks } from "../useLiveTasks.ts"
import { QuadrantBoard } from "./QuadrantBoard.tsx"
import {
  ContextSection,
  FlatSection,
  type SectionProps,
  TodaySection,
  UpcomingSection,
} from "./SectionLists.tsx"

/**
 * The Record type needs an entry for each section, so a section added to TaskSection fails type
 * checking until it has an icon here.
 */
const icons: Readonly<Record<TaskSection, LucideIcon>> = {
  inbox: statusIcons.inbox,
  today: CalendarDays,
  upcoming: CalendarRange,
  quadrant: Grid2x2,
  next: statusIcons.next,
  waiting: statusIcons.waiting,
  someday: statusIcons.someday,
  context: Layers,
  done: CircleCheck,
  all: Rows3,
}

/**
 * The order here is the order of the links. The type doesn't check that each section occurs: one
 * that is left out gets no link, though its address still opens it. The first section of a group
 * is also the React key of that group, so two groups must not start with the same one.
 */
const groups: readonly (readonly TaskSection[])[] = [
  ["inbox", "today", "upcoming", "quadrant"],
  ["next", "waiting", "someday"],
  ["context", "done", "all"],
]

/** Sections without a field for a new task. Either they have several such fields, or none makes sense. */
const withoutNewTask: ReadonlySet<TaskSection> = new Set(["done", "context", "quadrant"])

const SectionList = ({ tasks, today, log, section }: SectionProps) => {
  // Counting goes through the open tasks once for each section, so the result is kept until the
  // tasks, the day or the log change. Choosing another section doesn't count again.
  const counts = useMemo(() => {
    // The counts don't include closed tasks, which make up most of the tasks after some time.
    const open = tasks.filter(task => !isTaskClosed(task))
    return new Map(taskSections.map(each => [each, sectionCount(open, each, today, log)]))
  }, [tasks, today, log])
  const list = useRef<HTMLElement>(null)
  // On a narrow page the sections are in a row that scrolls, so the chosen one is scrolled into view.
  useLayoutEffect(() => {
    const row = list.current
    const link = row?.querySelector<HTMLElement>("[aria-current]")
    // Puts the middle of the link in the middle of the row. With a link of 80px at 300 and a row
    // of 360px, scrollLeft becomes 300 - (360 - 80) / 2 = 160, so the link's middle at 340 appears
    // at 180. The browser limits values beyond either end.
    if (row && link) row.scrollLeft = link.offsetLeft - (row.clientWidth - link.offsetWidth) / 2
  }, [section])
  // What markOverflow returns becomes the cleanup of the effect, so the arrow function must keep
  // its short form without braces.
  useLayoutEffect(() => markOverflow(list.current), [])
  return (
    <nav
      ref={list}
      aria-label={translate("tasks.sections")}
      className="task-sections @max-[43rem]/tasks-page:fade-ends"
    >
      {groups.map(group => (
        <div key={group[0]} className="task-sections-group">
          {group.map(each => {
            const Icon = icons[each]
            // A count of zero is falsy and shows no number, just like a missing one.
            const count = counts.get(each)
            return (
              <RouteLink
                key={each}
                to={`/tasks?s=${each}`}
                aria-current={each === section ? "page" : undefined}
                className="task-section"
              >
                <Icon aria-hidden />
                {translate(`tasks.section_${each}`)}
                {count ? <span data-section-count={each}>{formatNumber(count)}</span> : null}
              </RouteLink>
            )
          })}
        </div>
      ))}
    </nav>
  )
}

const SectionBody = (props: SectionProps) => {
  // Sections that need no layout of their own fall through to the flat list. A new section also
  // lands there without a type error.
  switch (props.section) {
    case "today":
      return <TodaySection {...props} />
    case "upcoming":
      return <UpcomingSection {...props} />
    case "context":
      return <ContextSection {...props} />
    case "quadrant":
      return <QuadrantBoard {...props} />
    default:
      return <FlatSection {...props} />
  }
}

export const TasksPage = () => {
  useLanguage()
  const { s } = useRouteSearch<{ readonly s?: string }>()
  // Looking the value up in taskSections, and not casting it, makes a missing or unknown `s` in
  // the address open "today".
  const section = taskSections.find(each => each === s) ?? "today"
  const today = useToday()
  const tasks = useLiveTasks()
  const log = useTaskLog()
  const list = useRef<HTMLDivElement>(null)
  // The second argument changes with the section and with the day, so both count as a new list.
  // SectionList gets the live tasks directly, while the body gets the result of this hook. The ref
  // covers just the rows, without the heading and the field for a new task.
  const shown = useSteadyTasks(tasks, `${section} ${today}`, list)
  return (
    <div className="tasks-page" data-tasks-section={section}>
      <div className="tasks-page-columns">
        <SectionList tasks={tasks} log={log} today={today} section={section} />
        {/* The key makes a new list for each section, so that folded groups and longer lists don't carry over. */}
        <div key={section} className="task-list min-w-0 flex-1">
          <h1 className="page-title px-2.5">{translate(`tasks.section_${section}`)}</h1>
          <p className="mb-3 px-2.5 page-intro">{translate(`tasks.intro_${section}`)}</p>
          {!withoutNewTask.has(section) && (
            <NewTaskRow defaults={sectionDefaults(section, today)} />
          )}
          <div ref={list}>
            <LongList>
              <SectionBody {...shown} today={today} section={section} />
            </LongList>
          </div>
        </div>
      </div>
    </div>
  )
}
