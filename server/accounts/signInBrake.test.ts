import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { createSignInBrake, type SignInBrake } from "./signInBrake.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Many guesses at once; returns how many have been checked so far. */
const guess = (brake: SignInBrake, count: number, name = "ann", address = "::1") => {
  let checked = 0
  const check = async () => void checked++
  for (let i = 0; i < count; i++) void brake.attempt(name, address, check, () => true)
  return () => checked
}

const after = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test("guesses at once wait for each other, longer after each wrong one", async () => {
  const brake = createSignInBrake()
  const checked = guess(brake, 300)
  const others = [guess(brake, 3, "ben"), guess(brake, 3, "ann", "10.0.0.2")]
  await after(0)
  expect([checked(), ...others.map(other => other())]).toEqual([3, 3, 3])
  await after(500)
  expect(checked()).toBe(4)
  await after(1000)
  expect(checked()).toBe(5)
  await after(60_000)
  expect(checked()).toBe(10)
})

test("the right password is let in, late, and ends the waiting", async () => {
  const brake = createSignInBrake()
  guess(brake, 4)
  await after(500)
  const right = brake.attempt(
    "ann",
    "::1",
    async () => "ann",
    () => false,
  )
  await after(1000)
  expect(await right).toBe("ann")
  const checked = guess(brake, 3)
  await after(0)
  expect(checked()).toBe(3)
})
