import { isIPv6 } from "node:net"
import { createTurns } from "../fairness/turns.ts"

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
const freeAttempts = { ofOne: 3, ofStrangers: 10, ofNewcomers: 150 }
const firstDelayMs = 500
const longestDelayMs = 10_000
const forgottenAfterMs = 15 * 60_000
const mostWaiting = 10
/** The most waiting guesses for one name by sites that have hardly guessed. */
const mostNewcomers = 50
/** The most waiting guesses of one site for one name. */
const mostOfSite = 2
/** Refused guesses are answered late. Otherwise networks that repeat them at once keep the server busy. */
const refusalMs = 1000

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

/** The site of an address. Whoever rents one gets thousands of IPv6 networks. */
export const siteOf = (address: string): string => networkOf(address).split(":", 3).join(":")

/** A guess by a browser that the account's owner has never used, while it waits for its turn. */
interface Guess {
  readonly site: string
  readonly check: () => Promise<void>
  readonly refuse: () => void
}

/** The guesses for a name that wait for each other, and share their pauses. */
interface Line {
  readonly key: string
  /** The number of wrong guesses without a pause. */
  readonly free: number
  readonly mostWaiting: number
  readonly waiting: Guess[]
}

export const createSignInBrake = (): SignInBrake => {
  /** The number of wrong attempts by network, site and name. The latest attempt is at the end. */
  const attempts = new Map<string, { readonly wrong: number; readonly at: number }>()
  const guesses = createTurns()
  const checks = createTurns()
  const lines = new Map<string, Line>()

  const wrongOf = (key: string): number => attempts.get(key)?.wrong ?? 0

  const forget = (now: number) => {
    for (const [key, { at }] of attempts) {
      if (now - at < forgottenAfterMs) break
      attempts.delete(key)
    }
  }

  const record = (key: string, verdict: Verdict) => {
    const wrong = wrongOf(key) + 1
    // Only a right password clears the wrong attempts. An empty one between two guesses must not.
    if (verdict) attempts.delete(key)
    if (verdict === "wrong") attempts.set(key, { wrong, at: Date.now() })
  }

  const slowDown = async (key: string, free: number): Promise<void> => {
    forget(Date.now())
    const delay = delayAfter(wrongOf(key), free)
    if (delay > 0) await pause(delay)
  }

  const siteKey = (site: string, name: string) => `site ${site} ${name}`

  /**
   * Sites that have hardly guessed yet, as the owner's, have a line of their own. So they don't wait for
   * those that go on guessing, unless somebody has a great many sites.
   */
  const lineFor = (site: string, name: string): Line => {
    const isNew = wrongOf(siteKey(site, name)) < freeAttempts.ofOne
    const key = `${isNew ? "newcomers" : "strangers"} ${name}`
    return (
      lines.get(key) ??
      (isNew
        ? { key, free: freeAttempts.ofNewcomers, mostWaiting: mostNewcomers, waiting: [] }
        : { key, free: freeAttempts.ofStrangers, mostWaiting, waiting: [] })
    )
  }

  /** Checks the waiting guesses, first those of the sites that have guessed wrong the least. */
  const checkLine = async (name: string, { key, free, waiting }: Line): Promise<void> => {
    while (waiting.length > 0) {
      await slowDown(key, free)
      const wrongBy = ({ site }: Guess) => wrongOf(siteKey(site, name))
      const next = waiting.reduce((a, b) => (wrongBy(b) < wrongBy(a) ? b : a))
      waiting.splice(waiting.indexOf(next), 1)
      await next.check()
    }
    lines.delete(key)
  }

  /** Makes room for a guess, also in place of one by a site that has guessed wrong more often. */
  const hasPlace = (site: string, name: string, { waiting, mostWaiting }: Line): boolean => {
    if (waiting.filter(guess => guess.site === site).length >= mostOfSite) return false
    if (waiting.length < mostWaiting) return true
    const wrongBy = (guess: Pick<Guess, "site">) => wrongOf(siteKey(guess.site, name))
    const worst = waiting.reduce((a, b) => (wrongBy(b) > wrongBy(a) ? b : a))
    if (wrongBy(worst) <= wrongBy({ site })) return false
    waiting.splice(waiting.indexOf(worst), 1)
    worst.refuse()
    return true
  }

  const amongStrangers = <T>(
    site: string,
    name: string,
    check: () => Promise<T>,
    judge: (result: T) => Verdict,
  ): Promise<T | null> =>
    new Promise((resolve, reject) => {
      const line = lineFor(site, name)
      if (!hasPlace(site, name, line)) return resolve(null)
      line.waiting.push({
        site,
        refuse: () => resolve(null),
        check: async () => {
          try {
            const result = await check()
            for (const key of [siteKey(site, name), line.key]) record(key, judge(result))
            resolve(result)
          } catch (error) {
            reject(error)
          }
        },
      })
      if (lines.has(line.key)) return
      lines.set(line.key, line)
      void checkLine(name, line)
    })

  const attempt: SignInBrake["attempt"] = async (signIn, check, judge) => {
    const name = signIn.name.slice(0, 100)
    const network = networkOf(signIn.address)
    const site = siteOf(signIn.address)
    // A check keeps a processor busy for a while: only one runs at a time for each site and name.
    const inTurn = () => checks.take(`from ${site}`, () => checks.take(`for ${name}`, check))
    // Strangers' guesses must not keep the owner waiting. So pauses hold for one network, and those for
    // all networks together only for browsers that the owner has never used.
    const key = `${signIn.isKnown ? "known " : ""}${network} ${name}`
    if (guesses.waiting(key) >= mostWaiting) return null
    return guesses.take(key, async () => {
      await slowDown(key, freeAttempts.ofOne)
      const result = await (signIn.isKnown ? inTurn() : amongStrangers(site, name, inTurn, judge))
      if (result !== null) record(key, judge(result))
      return result
    })
  }

  return {
    attempt: async (...guess) => {
      const result = await attempt(...guess)
      // Hundreds that were refused together don't all come back in the same moment.
      if (result === null) await pause(refusalMs * (1 + Math.random()))
      return result
    },
  }
}
