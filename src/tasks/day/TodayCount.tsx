/** How many tasks are still to be done today, with the late ones of the last days. */
import { useMemo } from "react"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { choiceCodec, usePref } from "#data/prefs/preference.ts"
import { useToday } from "#model/dates/useToday.ts"
import { formatNumber } from "#model/i18n/translate.ts"
import { lateWindows, todayBuckets, todayCount } from "#model/tasks/taskSections.ts"
import { useTaskLog } from "../taskLog.ts"
import { useLiveTasks } from "../useLiveTasks.ts"

/** How long late tasks are listed among today's. The count in the sidebar uses the same time. */
export const lateRangePref = accountPref("dayTasksLateRange", choiceCodec(lateWindows))

/** The number of tasks that are still to be done today. Hidden when there are none. */
export const TodayCount = () => {
  const [today, tasks, log] = [useToday(), useLiveTasks(), useTaskLog()]
  const range = usePref(lateRangePref)
  const buckets = useMemo(() => todayBuckets(tasks, today, log), [tasks, today, log])
  const count = todayCount(buckets, today, range)
  if (!count) return null
  return (
    <span
      data-today-count=""
      className="ms-auto ps-2 text-xs font-semibold text-destructive tabular-nums"
    >
      {formatNumber(count)}
    </span>
  )
}
