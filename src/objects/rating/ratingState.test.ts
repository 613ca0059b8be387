/*
 * Replays keys and clicks on rating states and compares the picks left behind: indexes from 0,
 * with null for an empty column.
 */
import { expect, test } from "vitest"
import { pickOption, pressRatingKey, type RatingState, startRating } from "./ratingState.ts"

/**
 * A key that gives null keeps the previous state, so the rest of the sequence still runs.
 */
const press = (state: RatingState, keys: string): RatingState =>
  keys.split(" ").reduce((now, key) => pressRatingKey(now, { key, shiftKey: false }) ?? now, state)

/**
 * Only column 0 has been entered, so its suggestion 0 is filled in while column 1 stays null.
 */
const unrated = startRating({ picks: [null, null], sizes: [5, 5], defaults: [0, 2] })

test.each([
  ["", [0, null]],
  ["ArrowDown", [1, null]],
  ["5 6", [4, null]],
  ["ArrowRight", [null, 2]],
  ["ArrowRight ArrowRight", [0, null]],
  ["3 Tab", [2, 2]],
  ["3 ArrowRight ArrowLeft", [2, null]],
  ["ArrowRight ArrowUp ArrowUp ArrowUp", [null, 0]],
])("from an unrated note, %j leaves %j", (keys, picks) => {
  expect(press(unrated, keys).picks).toEqual(picks)
})

test("on a French keyboard the digits need no Shift", () => {
  expect(pressRatingKey(unrated, { key: "é", code: "Digit2" })?.picks).toEqual([1, null])
})

test("a click in another column drops what was only suggested; one column has no way aside", () => {
  expect(pickOption(unrated, 1, 4).picks).toEqual([null, 4])
  const single = startRating({ picks: [null], sizes: [5], defaults: [0] })
  // With one column, the next index is the current one, and the very same object comes back.
  expect(press(single, "ArrowRight")).toBe(single)
})
