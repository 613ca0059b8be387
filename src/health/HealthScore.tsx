import { useStateStore } from "#model/store/useOutlineStore.ts"
import { healthHistoryStore } from "./healthHistory.ts"

/** The last score, beside the way to its page. */
export const HealthScore = () => {
  const total = useStateStore(healthHistoryStore, ({ history }) => history.at(-1)?.total)
  if (total === undefined) return null
  return (
    <span className="ms-auto ps-2 text-xs text-muted-foreground tabular-nums">
      {Math.round(total)}
    </span>
  )
}
