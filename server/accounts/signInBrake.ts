import { createTurns } from "../fairness/fairShares.ts"

/** Slows down whoever guesses passwords, and locks nobody out: the right one is only let in later. */
export interface SignInBrake {
  /**
   * Checks a password when its turn has come: after the attempts before it, and a pause that grows
   * with the wrong ones. Null when too many are waiting already.
   */
  attempt<T>(
    name: string,
    address: string,
    check: () => Promise<T>,
    isWrong: (result: T) => boolean,
  ): Promise<T | null>
}

/** Everyone mistypes now and then. */
const freeAttempts = 3
const firstDelayMs = 500
const longestDelayMs = 10_000
const forgottenAfterMs = 15 * 60_000
const mostWaiting = 10

const delayAfter = (wrong: number): number =>
  wrong < freeAttempts ? 0 : Math.min(firstDelayMs * 2 ** (wrong - freeAttempts), longestDelayMs)

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms).unref())

export const createSignInBrake = (): SignInBrake => {
  /** The wrong attempts of a name from an address, the latest last. */
  const attempts = new Map<string, { readonly wrong: number; readonly at: number }>()
  const guesses = createTurns()
  const checks = createTurns()

  const forget = (now: number) => {
    for (const [key, { at }] of attempts) {
      if (now - at < forgottenAfterMs) break
      attempts.delete(key)
    }
  }

  return {
    attempt: async (name, address, check, isWrong) => {
      // Someone else's guesses must not keep the owner waiting, so the pauses are for one address.
      const key = `${address} ${name.slice(0, 100)}`
      if (guesses.waiting(key) >= mostWaiting) return null
      return guesses.take(key, async () => {
        forget(Date.now())
        const wrong = attempts.get(key)?.wrong ?? 0
        const delay = delayAfter(wrong)
        if (delay > 0) await pause(delay)
        // A check takes a processor for a while: one at a time for each address and each name.
        const result = await checks.take(`from ${address}`, () =>
          checks.take(`for ${name.slice(0, 100)}`, check),
        )
        attempts.delete(key)
        if (isWrong(result)) attempts.set(key, { wrong: wrong + 1, at: Date.now() })
        return result
      })
    },
  }
}
