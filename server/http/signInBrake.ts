/** Slows down whoever guesses passwords, and refuses nobody: the right one is only let in later. */
export interface SignInBrake {
  /**
   * How many milliseconds must pass before the password is looked at. The attempt counts as wrong
   * from now on, so that many at once are slowed down too.
   */
  attempt(name: string, address: string, now?: number): number
  /** The password was right. */
  release(name: string, address: string): void
}

/** Everyone mistypes now and then. */
const freeAttempts = 3
const firstDelayMs = 500
const longestDelayMs = 10_000
const forgottenAfterMs = 15 * 60_000

export const createSignInBrake = (): SignInBrake => {
  /** The latest attempts last. */
  const attempts = new Map<string, { readonly count: number; readonly at: number }>()
  const keyOf = (name: string, address: string) => `${address} ${name.slice(0, 100)}`

  return {
    attempt: (name, address, now = Date.now()) => {
      for (const [key, { at }] of attempts) {
        if (now - at < forgottenAfterMs) break
        attempts.delete(key)
      }
      const key = keyOf(name, address)
      const count = attempts.get(key)?.count ?? 0
      attempts.delete(key)
      attempts.set(key, { count: count + 1, at: now })
      return count < freeAttempts
        ? 0
        : Math.min(firstDelayMs * 2 ** (count - freeAttempts), longestDelayMs)
    },
    release: (name, address) => void attempts.delete(keyOf(name, address)),
  }
}
