import { expect, test } from "vitest"
import { createRandom } from "../../harness/random.ts"
import { containsText } from "./containsText.ts"

test("a text is found as by `includes`, and in no time among endless repetitions", () => {
  const random = createRandom(1)
  const letters = (length: number) =>
    Array.from({ length }, () => (random.next() < 0.97 ? "a" : "b")).join("")
  const found = new Set<boolean>()
  for (let count = 0; count < 2000; count++) {
    const [text, wanted] = [letters(300), letters(random.below(90))]
    found.add(containsText(text, wanted))
    expect(containsText(text, wanted)).toBe(text.includes(wanted))
  }
  expect(found.size).toBe(2)
  const half = "a".repeat(500_000)
  expect(containsText(half.repeat(4), `${half}b${half}`)).toBe(false)
})
