/*
 * Makes 400 random edits to a list of ids, passes each result to `stretchesOf` with the stretches
 * from before, and checks order, unique keys and reuse.
 */
import { expect, test } from "vitest"
import { createRandom } from "../../../harness/random.ts"
import { type Stretch, stretchesOf } from "./rowStretches.ts"

test("after any edit the stretches hold the list, and those that it left alone are the same", () => {
  const random = createRandom(7)
  let ids: readonly string[] = Array.from({ length: 300 }, (_, index) => `b${index}`)
  let stretches: readonly Stretch[] = stretchesOf(ids)
  for (let step = 0; step < 400; step++) {
    const at = random.below(ids.length + 1)
    const gone = random.below(4) ? random.below(2) : random.below(60)
    // A list that has run low gets 300 rows at once, which also tests how one large insertion is
    // divided.
    const length = ids.length < 50 ? 300 : random.below(3)
    const added = Array.from({ length }, (_, index) => `n${step}.${index}`)
    const before = stretches
    const place = Object.fromEntries(ids.map((id, index) => [id, index]))
    ids = ids.toSpliced(at, gone, ...added)
    stretches = stretchesOf(ids, before)
    expect(stretches.flatMap(stretch => stretch.ids)).toEqual(ids)
    expect(new Set(stretches.map(({ key }) => key)).size).toBe(stretches.length)
    // Stretches that touch the edit don't count, as they may take in the new rows: with `at` 20,
    // one ending at index 19 may change.
    const isLeftAlone = ({ ids: old }: Stretch) =>
      old.at(-1)! in place && (place[old.at(-1)!]! < at - 1 || place[old[0]!]! > at + gone)
    // `toContain` compares by identity, so an equal copy would fail.
    for (const stretch of before) if (isLeftAlone(stretch)) expect(stretches).toContain(stretch)
  }
  expect(Math.max(...stretches.map(stretch => stretch.ids.length))).toBeLessThanOrEqual(32)
})
