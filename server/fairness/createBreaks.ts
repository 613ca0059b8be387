/** Those who wait for their next stretch. */
const waiting: (() => void)[] = []

const continueNext = (): void => {
  waiting.shift()!()
  if (waiting.length > 0) setImmediate(continueNext)
}

/**
 * Lets others have their answers. However many wait here, one goes on at a time, so that together
 * they hold up the server no longer than one of them.
 */
export const nextTurn = (): Promise<void> =>
  new Promise(resolve => {
    if (waiting.push(resolve) === 1) setImmediate(continueNext)
  })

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
