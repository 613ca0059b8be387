/** How many tasks are left today, the late ones of the last days among them. */
import { useMemo } from "react"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { textCodec, usePref } from "#data/prefs/preference.ts"
import { useToday } from "#model/dates/useToday.ts"
import { formatNumber } from "#model/i18n/translate.ts"
import { type LateWindow, todayBuckets, todayCount } from "#model/tasks/taskSections.ts"
import { useTaskLog } from "../taskLog.ts"
import { useLiveTasks } from "../useLiveTasks.ts"

/** How far back late tasks show among those of today; the sidebar counts the same ones. */
export const lateRangePref = accountPref<LateWindow>(
  "dayTasksLateRange",
  textCodec({
    parse: text => (text === "3" || text === "all" ? text : "7"),
    serialize: range => range,
  }),
)

/** How many tasks are left today; nothing when all is done. */
export const TodayCount = () => {
  const [today, tasks, log] = [useToday(), useLiveTasks(), useTaskLog()]
  const range = usePref(lateRangePref)
  const buckets = useMemo(() => todayBuckets(tasks, today, log), [tasks, today, log])
  const count = todayCount(buckets, today, range)
  if (!count) return null
  return (
    <span
      data-today-count=""
      className="ms-auto ps-2 text-xs font-semibold text-danger tabular-nums"
    >
      {formatNumber(count)}
    </span>
  )
}
