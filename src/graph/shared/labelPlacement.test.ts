/*
 * Runs the label placement on candidates that share one spot unless a test moves them, so titles
 * collide by default and the earlier one wins.
 */
import { expect, test } from "vitest"
import { type LabelCandidate, type LabelOptions, placeLabels } from "./labelPlacement.ts"

const label = (text: string, change: Partial<LabelCandidate> = {}): LabelCandidate => ({
  text,
  x: 100,
  y: 100,
  r: 8,
  width: 40,
  forced: false,
  preferred: false,
  strong: false,
  dim: false,
  ...change,
})

const placed = (candidates: LabelCandidate[], options: Partial<LabelOptions> = {}) =>
  placeLabels(candidates, {
    width: 800,
    height: 600,
    minRadius: 0,
    limit: 400,
    ...options,
  }).map(({ text }) => text)

// With y at 80 and 60, the forced box starts at the top of its node, 92. The title of b spans 91
// to 107 and hits it, while c ends at 87.
test("titles give way to more important ones", () => {
  const forced = { forced: true }
  expect(placed([label("a", forced), label("b", forced), label("c")])).toEqual(["a", "b"])
  // Labels may touch: each has 40 for its text, and 3 on each side.
  expect(placed([label("a"), label("b", { x: 145 }), label("c", { x: 146 })])).toEqual(["a", "c"])
  // Labels don't cover the node of a forced label either.
  expect(placed([label("a", forced), label("b", { y: 80 }), label("c", { y: 60 })])).toEqual([
    "a",
    "c",
  ])
  expect(placed([label("")])).toEqual([])
})

test("nothing is placed beside the screen, nor more than there is room for", () => {
  // Titles reach 23 to each side, so a ends at -1 and is dropped although forced, while b ends at
  // 0.
  expect(placed([label("a", { x: -24, forced: true }), label("b", { x: -23 })])).toEqual(["b"])
  const row = Array.from({ length: 5 }, (_, i) => label(String(i), { x: 60 * i, forced: i === 4 }))
  // The limit stops 3, but not the forced 4.
  expect(placed(row, { limit: 3 })).toEqual(["0", "1", "2", "4"])
  // Both want the same box, so b fits only because a was skipped for its radius.
  expect(
    placed([label("a", { r: 1 }), label("b", { r: 1, preferred: true })], { minRadius: 2 }),
  ).toEqual(["b"])
})
