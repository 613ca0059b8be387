/*
 * Queues three pieces of work, the first of which fails, and compares the log of their steps.
 */
import { expect, test } from "vitest"
import { createQueue } from "./queue.ts"

test("work runs one after another, a failure stops nothing, and several can wait for the end", async () => {
  const queue = createQueue()
  const steps: string[] = []
  const work = (name: string) => async () => {
    steps.push(`${name} begins`)
    // Gives up the turn halfway, so overlapping work would show up between "begins" and "ends".
    await Promise.resolve()
    steps.push(`${name} ends`)
    if (name === "a") throw new Error("a")
    return name
  }
  const first = queue(work("a"))
  const second = queue(work("b"))
  const ends = [queue.idle(), queue.idle()]
  // Queued after both idle() calls, which still wait for it because they loop until the count is
  // 0.
  const third = queue(work("c"))
  await expect(first).rejects.toThrow("a")
  expect(await second).toBe("b")
  await Promise.all(ends)
  expect(steps).toEqual(["a begins", "a ends", "b begins", "b ends", "c begins", "c ends"])
  expect([await third, queue.waiting()]).toEqual(["c", 0])
})
