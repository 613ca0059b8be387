import { expect, test } from "vitest"
import { readNumber } from "./propertyText.ts"

test.each([
  ["1,234.5", 1234.5],
  ["１２，０００", 12000],
  ["1e3", 1000],
  [",", Number.NaN],
  ["twelve", Number.NaN],
])("%s is read as a number", (text, number) => {
  expect(readNumber(text)).toBe(number)
})
