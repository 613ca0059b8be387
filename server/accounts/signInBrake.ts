import { isIPv6 } from "node:net"
import { createTurns } from "../fairness/fairShares.ts"

export interface SignInAttempt {
  /** The name of the account. */
  readonly name: string
  readonly address: string
  /** Whether the browser has signed in to this account before. */
  readonly isKnown: boolean
}

/** The result of a check, or null if it says nothing about the password, as when the password was empty. */
type Verdict = "right" | "wrong" | null

/** Slows down people who guess passwords. It locks nobody out: a right password only has to wait. */
export interface SignInBrake {
  /**
   * Runs the check after all earlier attempts and after a pause that grows with each wrong one. Returns
   * null if too many attempts are waiting.
   */
  attempt<T>(
    signIn: SignInAttempt,
    check: () => Promise<T>,
    judge: (result: T) => Verdict,
  ): Promise<T | null>
}

/** The number of wrong attempts without a pause, since everybody mistypes now and then. */
const freeAttempts = { ofOne: 3, ofStrangers: 10 }
const firstDelayMs = 500
const longestDelayMs = 10_000
const forgottenAfterMs = 15 * 60_000
const mostWaiting = 10

const delayAfter = (wrong: number, free: number): number =>
  wrong < free ? 0 : Math.min(firstDelayMs * 2 ** (wrong - free), longestDelayMs)

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms).unref())

/** The network of an address. One connection can have countless IPv6 addresses with the same beginning. */
export const networkOf = (address: string): string => {
  if (!isIPv6(address)) return address
  const withIPv4 = /^::ffff:([\d.]+)$/i.exec(address)
  if (withIPv4) return withIPv4[1]!
  const [start = "", end] = address.split("%", 1)[0]!.split("::")
  const [first, last] = [start, end ?? ""].map(part => part.split(":").filter(Boolean))
  const zeros = Array(8 - first!.length - last!.length).fill("0")
  const groups = [...first!, ...zeros, ...last!].slice(0, 4)
  return groups.map(group => Number.parseInt(group, 16).toString(16)).join(":")
}

export const createSignInBrake = (): SignInBrake => {
  /** The number of wrong attempts by network and name. The latest attempt is at the end. */
  const attempts = new Map<string, { readonly wrong: number; readonly at: number }>()
  const guesses = createTurns()
  const checks = createTurns()

  const forget = (now: number) => {
    for (const [key, { at }] of attempts) {
      if (now - at < forgottenAfterMs) break
      attempts.delete(key)
    }
  }

  const slowDown = async <T>(
    key: string,
    free: number,
    check: () => Promise<T | null>,
    judge: (result: T) => Verdict,
  ): Promise<T | null> => {
    if (guesses.waiting(key) >= mostWaiting) return null
    return guesses.take(key, async () => {
      forget(Date.now())
      const wrong = attempts.get(key)?.wrong ?? 0
      const delay = delayAfter(wrong, free)
      if (delay > 0) await pause(delay)
      const result = await check()
      const verdict = result === null ? null : judge(result)
      // Only a right password clears the wrong attempts. An empty one between two guesses must not.
      if (verdict) attempts.delete(key)
      if (verdict === "wrong") attempts.set(key, { wrong: wrong + 1, at: Date.now() })
      return result
    })
  }

  return {
    attempt: (signIn, check, judge) => {
      const name = signIn.name.slice(0, 100)
      const network = networkOf(signIn.address)
      // A check keeps a processor busy for a while: only one runs at a time for each network and name.
      const inTurn = () => checks.take(`from ${network}`, () => checks.take(`for ${name}`, check))
      // Strangers' guesses must not keep the owner waiting. So pauses hold for one network, and those for
      // all networks together only for browsers that the owner has never used.
      const isOwners = signIn.isKnown ? "known " : ""
      return slowDown(
        `${isOwners}${network} ${name}`,
        freeAttempts.ofOne,
        signIn.isKnown
          ? inTurn
          : () => slowDown(`strangers ${name}`, freeAttempts.ofStrangers, inTurn, judge),
        judge,
      )
    },
  }
}
