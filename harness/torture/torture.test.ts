import { expect, test } from "vitest"
import { tortureRound } from "./round.ts"

test("after a few seconds of torture nothing is missing", async () => {
  const { words, faults } = await tortureRound({
    seed: 1,
    devices: 3,
    seconds: 4,
    slowestMs: 0,
  })
  expect(faults.join("\n\n")).toBe("")
  expect(words).toBeGreaterThan(10)
}, 120_000)
