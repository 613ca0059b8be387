/*
 * Drives a pace with a simulated clock and checks the message sizes it reaches on lines of
 * different speeds. `sendOver` sends while there is room, then jumps to the next arrival, so
 * nothing really waits.
 */
import { expect, test } from "vitest"
import { createLinePace } from "./linePace.ts"

/** Sends messages over an imagined connection for a time, and returns their sizes. */
const sendOver = (bytesPerMs: (at: number) => number, latencyMs: number, forMs: number) => {
  let now = 0
  const pace = createLinePace(() => now)
  const sizes: number[] = []
  const arrivals: number[] = []
  let lineFreeAt = 0
  while (now < forMs) {
    if (pace.hasRoom()) {
      const size = pace.size()
      sizes.push(size)
      pace.sent(size)
      // A message starts once the line is free. The latency delays its arrival but doesn't occupy
      // the line.
      lineFreeAt = Math.max(lineFreeAt, now) + size / bytesPerMs(now)
      arrivals.push(lineFreeAt + latencyMs)
    } else {
      now = arrivals.shift()!
      pace.arrived()
    }
  }
  return sizes
}

test.each([
  ["a slow line gets small messages", 50, 60],
  ["a common one gets larger ones", 2000, 40],
  ["a far one, too", 2000, 300],
])("%s", (_, bytesPerMs, latencyMs) => {
  const sizes = sendOver(() => bytesPerMs, latencyMs, 20_000)
  const last = sizes.at(-1)! / bytesPerMs
  expect(last).toBeGreaterThan(300)
  expect(last).toBeLessThan(1000)
})

test("the fastest line carries everything in a few messages", () => {
  const sizes = sendOver(() => 100_000, 1, 100)
  // The first 25,000 bytes arrive after 1.25 ms, a rate of 20,000, so the second message already
  // has 10,000,000.
  expect(sizes.slice(0, 3).reduce((sum, size) => sum + size)).toBeGreaterThan(10_000_000)
})

test("messages shrink soon when the line gets worse", () => {
  // The first message after the drop is still sized for the fast line: about 2,500,000 bytes, or
  // 25 s at the new rate.
  const sizes = sendOver(at => (at < 5000 ? 5000 : 100), 50, 120_000)
  expect(sizes.at(-1)! / 100).toBeLessThan(1000)
})
