/*
 * Each attempt gets its time passed in, so the delays are compared exactly and no test waits.
 */
import { expect, test } from "vitest"
import { createSignInBrake } from "./signInBrake.ts"

test("each wrong password makes the next try wait longer, for that name and address alone", () => {
  const brake = createSignInBrake()
  const tries = (count: number, name = "ann", now = 0) =>
    Array.from({ length: count }, () => brake.attempt(name, "::1", now))
  expect(tries(10)).toEqual([0, 0, 0, 500, 1000, 2000, 4000, 8000, 10_000, 10_000])
  expect(brake.attempt("ben", "::1", 0)).toBe(0)
  expect(brake.attempt("ann", "10.0.0.2", 0)).toBe(0)

  brake.release("ann", "::1")
  expect(tries(4)).toEqual([0, 0, 0, 500])
  // The last try was at 0, and after exactly 15 minutes its entry is dropped.
  expect(tries(1, "ann", 15 * 60_000)).toEqual([0])
})
