/*
 * Compares the positive answers of `containsText` with Vitest's own search in random texts, then
 * searches a long repetition.
 */
import { expect, test } from "vitest"
import { createRandom } from "../../harness/random.ts"
import { containsText } from "./containsText.ts"

test("no text is found that isn't there, and endless repetitions take no time", () => {
  const random = createRandom(1)
  const letters = (length: number) =>
    Array.from({ length }, () => (random.next() < 0.97 ? "a" : "b")).join("")
  const found = new Set<boolean>()
  for (let count = 0; count < 2000; count++) {
    const [text, wanted] = [letters(300), letters(random.below(90))]
    const isFound = containsText(text, wanted)
    found.add(isFound)
    if (isFound) expect(text).toContain(wanted)
  }
  // Both answers must have come up, or the loop would have tested only one.
  expect(found.size).toBe(2)
  const half = "a".repeat(500_000)
  // Only the start at 0 is compared, up to the `b`.
  expect(containsText(half.repeat(4), `${half}b${half}`)).toBe(false)
})
