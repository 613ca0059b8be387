import { useMemo } from "react"
import { useToday } from "#model/dates/useToday.ts"
import { formatNumber } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { todayBuckets, todayCount } from "#model/tasks/taskSections.ts"
import { useTaskLog } from "../log/taskLog.ts"
import { useLiveTasks } from "../useLiveTasks.ts"
import { lateRangeStore } from "./lateRange.ts"

/** How many tasks are left today; nothing when all is done. */
export const TodayCount = () => {
  const [today, tasks, log] = [useToday(), useLiveTasks(), useTaskLog()]
  const range = useStateStore(lateRangeStore, state => state.range)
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
