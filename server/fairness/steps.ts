/**
 * Long work that may pause wherever it yields. What it has written until then stays, so it has to be
 * safe to begin again from the start.
 */
export type Steps<T> = Generator<void, T, void>

/** In one go. */
export const finish = <T>(steps: Steps<T>): T => {
  let step = steps.next()
  while (!step.done) step = steps.next()
  return step.value
}

/** False when it had to pause, because the time was up. */
export const advance = <T>(steps: Steps<T>, until: number): IteratorResult<void, T> => {
  let step = steps.next()
  while (!step.done && performance.now() < until) step = steps.next()
  return step
}
