/*
 * Draws groups of done tasks, each under a heading made from its key, in the order in which the
 * groups and items arrive. It neither sorts nor filters, so the caller decides what counts as done
 * and where it stands.
 */
import { monthLabel } from "#model/dates/dayLabels.ts"
import { useToday } from "#model/dates/useToday.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { LongList } from "../rows/LongList.tsx"
import { TaskLogRow } from "../rows/TaskRow.tsx"
import { taskDayLabel } from "../taskLabels.ts"
import type { PeriodTasks } from "./daySummary.ts"

/** The tasks done in a period under their days, or under the months of a year. */
export const PeriodTaskList = ({ groups }: { readonly groups: readonly PeriodTasks[] }) => {
  const today = useToday()
  // Only the length is checked: "2026-03" gets a month label, and a longer key such as
  // "2026-03-10" is labelled as a day.
  const isMonth = (key: string) => key.length === "2026-01".length
  return (
    <div data-period-tasks="" className="task-list">
      <p className="mb-2 text-xs text-muted-foreground">{translate("tasks.periodDoneHint")}</p>
      <LongList>
        {groups.map(({ key, items }) => (
          <section key={key} className="task-group">
            <h3 className="task-group-head font-medium">
              {isMonth(key) ? monthLabel(key, currentLanguage()) : taskDayLabel(key, today)}
            </h3>
            {items.map(item => (
              <TaskLogRow key={item.entry?.id ?? item.task.id} item={item} />
            ))}
          </section>
        ))}
      </LongList>
    </div>
  )
}
