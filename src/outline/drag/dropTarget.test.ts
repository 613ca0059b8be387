/*
 * Checks which place a pointer position on a row gives, from the half it is in, its distance from
 * the left edge and the rules of the row.
 */
import { expect, test } from "vitest"
import { placeOnRow, type RowRules } from "./dropTarget.ts"

const row = { left: 100, top: 200, bottom: 230 }
/**
 * The middle of the row is at 215, so these fall on either side of it.
 */
const [upper, lower] = [205, 225]
/**
 * Child intent begins beyond 100 + 40 + 40 = 180, so 181 only just counts.
 */
const [nearText, farRight] = [150, 181]
const openParent = { isOpenParent: true }

// An undefined intent is worked out from x, while true or false overrides it.
test.each<[string, Partial<RowRules>, x: number, y: number, intent: boolean | undefined, unknown]>([
  ["the upper half", {}, farRight, upper, undefined, "before"],
  ["the lower half near the text", {}, nearText, lower, undefined, "after"],
  ["the lower half farther right", {}, farRight, lower, undefined, "child"],
  ["an open parent", openParent, nearText, lower, undefined, "child"],
  ["above an open parent", openParent, nearText, upper, undefined, "before"],
  ["a finger that moved right", {}, nearText, lower, true, "child"],
  ["a finger that didn't", {}, farRight, lower, false, "after"],
  ["the block that the pane shows", { isScope: true }, nearText, upper, undefined, "child"],
  ["tabs, which hold only tabs", { isContainer: true }, farRight, lower, undefined, "after"],
  ["tabs alone", { isContainer: true, isScope: true }, farRight, lower, undefined, null],
])("%s", (_name, rules, x, y, intent, place) => {
  const given = { isScope: false, isOpenParent: false, isContainer: false, ...rules }
  expect(placeOnRow(row, given, x, y, intent)).toBe(place)
})
