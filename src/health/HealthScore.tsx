import { useStateStore } from "#model/store/useOutlineStore.ts"
import { healthGrade, healthHistory } from "./healthScores.ts"

const colorOf = (score: number): string => {
  const grade = healthGrade(score)
  if (grade >= 4) return "text-health-good-text"
  return grade === 3 ? "text-health-warn-text" : "text-health-bad-text"
}

/** The latest score, shown in the menu beside the health check. */
export const HealthScore = () => {
  const total = useStateStore(healthHistory.store, ({ value }) => value.at(-1)?.total)
  if (total === undefined) return null
  return (
    // The score's colour is mixed with the ink of its row, which is stronger while the row is chosen.
    <span
      className={`ms-auto ps-2 text-xs tabular-nums [--foreground:currentcolor] ${colorOf(total)}`}
    >
      {Math.round(total)}
    </span>
  )
}
