import { isIPv6 } from "node:net"
import { createTurns } from "../fairness/fairShares.ts"

/** Who tries a password. */
export interface Guesser {
  /** Of the account. */
  readonly name: string
  readonly address: string
  /** The browser has signed in to the account before. */
  readonly isKnown: boolean
}

/** What a check says of the password; null when it says nothing, as of an empty one. */
type Verdict = "right" | "wrong" | null

/** Slows down whoever guesses passwords, and locks nobody out: the right one is only let in later. */
export interface SignInBrake {
  /**
   * Checks a password when its turn has come: after the attempts before it, and a pause that grows
   * with the wrong ones. Null when too many are waiting already.
   */
  attempt<T>(
    guesser: Guesser,
    check: () => Promise<T>,
    judge: (result: T) => Verdict,
  ): Promise<T | null>
}

/** How many wrong attempts cost no time: everyone mistypes now and then. */
const freeAttempts = { ofOne: 3, ofStrangers: 10 }
const firstDelayMs = 500
const longestDelayMs = 10_000
const forgottenAfterMs = 15 * 60_000
const mostWaiting = 10

const delayAfter = (wrong: number, free: number): number =>
  wrong < free ? 0 : Math.min(firstDelayMs * 2 ** (wrong - free), longestDelayMs)

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms).unref())

/** One connection has endless addresses of IPv6, which begin alike. */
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
  /** The wrong attempts by what they have in common, the latest last. */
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
      // Otherwise an empty password between two guesses would make the next one free.
      if (verdict) attempts.delete(key)
      if (verdict === "wrong") attempts.set(key, { wrong: wrong + 1, at: Date.now() })
      return result
    })
  }

  return {
    attempt: (guesser, check, judge) => {
      const name = guesser.name.slice(0, 100)
      const network = networkOf(guesser.address)
      // A check takes a processor for a while: one at a time for each network and each name.
      const inTurn = () => checks.take(`from ${network}`, () => checks.take(`for ${name}`, check))
      // Someone else's guesses must not keep the owner waiting, so the pauses are for one network, and those
      // for all networks together only for browsers in which the owner has never been.
      const isOwners = guesser.isKnown ? "known " : ""
      return slowDown(
        `${isOwners}${network} ${name}`,
        freeAttempts.ofOne,
        guesser.isKnown
          ? inTurn
          : () => slowDown(`strangers ${name}`, freeAttempts.ofStrangers, inTurn, judge),
        judge,
      )
    },
  }
}
