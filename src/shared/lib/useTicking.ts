import { useEffect, useReducer } from "react"

/** Draws the component again at intervals, because it shows how much time has passed. */
export const useTicking = (everyMs: number, active = true): void => {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (!active) return
    const timer = setInterval(drawAgain, everyMs)
    return () => clearInterval(timer)
  }, [everyMs, active])
}
