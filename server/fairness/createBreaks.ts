import { setImmediate as nextTurn } from "node:timers/promises"

const longestStretchMs = 10

/** To be awaited now and then in long work: others get their answers in between. */
export const createBreaks = (): (() => Promise<void>) => {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestStretchMs) return
    await nextTurn()
    since = performance.now()
  }
}
