/*
 * Runs the sign-in brake on fake time and counts how many password checks get through. A helper
 * starts a burst of wrong guesses without awaiting them, the test moves the clock, and only then
 * reads the count. Each test of the brake creates its own, so no wrong guesses carry over.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import {
  createSignInBrake,
  networkOf,
  type SignInAttempt,
  type SignInBrake,
} from "./signInBrake.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const ann: SignInAttempt = { name: "ann", address: "::1", isKnown: false }

/** Makes many guesses at once and returns how many have been checked so far. */
const guess = (brake: SignInBrake, count: number, signIn: Partial<SignInAttempt> = {}) => {
  let checked = 0
  const check = async () => void checked++
  // The attempts aren't awaited, since they can't end before the clock moves. A refused one never
  // calls `check`, so it isn't counted.
  for (let i = 0; i < count; i++) void brake.attempt({ ...ann, ...signIn }, check, () => "wrong")
  return () => checked
}

const after = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test("guesses at once wait for each other, longer after each wrong one", async () => {
  const brake = createSignInBrake()
  const checked = guess(brake, 300)
  const others = [guess(brake, 3, { name: "ben" }), guess(brake, 3, { address: "10.0.0.2" })]
  await after(0)
  expect([checked(), ...others.map(other => other())]).toEqual([3, 3, 3])
  await after(500)
  expect(checked()).toBe(4)
  await after(1000)
  expect(checked()).toBe(5)
  // Of the 300 guesses, ten are let into the queue. The last five wait 2, 4, 8, 10 and 10 seconds,
  // 34 in all, so a minute is enough for them.
  await after(60_000)
  expect(checked()).toBe(10)
})

test("the right password is let in, late, and ends the waiting", async () => {
  const brake = createSignInBrake()
  guess(brake, 4)
  await after(500)
  const right = brake.attempt(
    ann,
    async () => "ann",
    () => "right",
  )
  await after(1000)
  expect(await right).toBe("ann")
  const checked = guess(brake, 3)
  await after(0)
  expect(checked()).toBe(3)
})

test("an attempt without a password doesn't make the next guesses free", async () => {
  const brake = createSignInBrake()
  guess(brake, 3)
  const check = async () => "missing"
  // A null verdict leaves the count at three. So this attempt waits 500 ms and the next guess
  // another 500. Had it cleared the count, guesses would be checked before 900 ms.
  void brake.attempt(ann, check, () => null)
  const checked = guess(brake, 3)
  await after(900)
  expect(checked()).toBe(0)
})

test("who guesses from many networks is slowed down for the name, and its owner isn't", async () => {
  const brake = createSignInBrake()
  let checked = 0
  for (let minute = 0; minute < 10; minute++) {
    // Every guess has a network of its own, so no pause for a network applies. What holds them
    // back is shared by the site or the name.
    const guesses = Array.from({ length: 100 }, (_, index) =>
      guess(brake, 1, { address: `2001:db8:${minute}:${index}::1` }),
    )
    await after(60_000)
    for (const count of guesses) checked += count()
  }
  expect(checked).toBeLessThan(100)
  const owner = guess(brake, 1, { address: "2001:db8:0:1::1", isKnown: true })
  await after(0)
  expect(owner()).toBe(1)
})

test.each([
  ["forty networks of one site", (index: number) => `2001:db8:0:${index}::1`],
  ["forty sites", (index: number) => `10.0.1.${index}`],
])("%s that keep guessing don't keep the owner out of a new browser", async (_, addressOf) => {
  const brake = createSignInBrake()
  const guessFromAll = () => {
    for (let index = 0; index < 40; index++) guess(brake, 1, { address: addressOf(index) })
  }
  const isOwnerIn = async (address: string) => {
    const isIn = vi.fn()
    const check = async () => "ann"
    void brake.attempt({ ...ann, address }, check, () => "right").then(isIn)
    guessFromAll()
    await after(1000)
    return isIn.mock.calls[0]?.[0] === "ann"
  }
  guessFromAll()
  expect(await isOwnerIn("2001:db8:1::1")).toBe(true)
  // Forty sites with three wrong guesses each make 120 in the newcomers' line, below its 150 free
  // ones. So a fresh address still finds no pause there.
  for (let second = 0; second < 600; second++) {
    guessFromAll()
    await after(1000)
  }
  expect(await isOwnerIn("2001:db8:2::1")).toBe(true)
})

test.each([
  ["10.0.0.2", "10.0.0.2"],
  ["::ffff:10.0.0.2", "10.0.0.2"],
  ["::1", "0:0:0:0"],
  ["2001:db8:0:5:1:2:3:4", "2001:db8:0:5"],
  ["2001:0DB8::5:6:7:8:9", "2001:db8:0:5"],
  ["fe80::1%eth0", "fe80:0:0:0"],
])("%s is of the network %s", (address, network) => expect(networkOf(address)).toBe(network))
