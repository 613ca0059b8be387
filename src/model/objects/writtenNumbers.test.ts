/*
 * Feeds written numbers to the reader and expects a number, NaN for a refusal, or both readings
 * where one separator before three digits leaves the meaning open.
 */
import { expect, test } from "vitest"
import { readNumber } from "./writtenNumbers.ts"

test.each([
  ["12,90", 12.9],
  ["0,75", 0.75],
  ["0,125", 0.125],
  [",5", 0.5],
  ["12.5", 12.5],
  ["1,2345", 1.2345],
  ["1.250,00", 1250],
  ["-1 250,50", -1250.5],
  ["−1’250’000.50", -1250000.5],
  ["1,234.5", 1234.5],
  ["1,234,567", 1234567],
  ["12,34,567", 1234567],
  ["1.234.567,8", 1234567.8],
  ["1 234 567", 1234567],
  ["2025 2026", Number.NaN],
  ["1999, 2000", Number.NaN],
  ["1, 2", Number.NaN],
  ["１２，９０", 12.9],
  ["1e3", 1000],
  ["1.250", { sign: ".", asThousands: 1250, asDecimal: 1.25 }],
  ["１，２５０", { sign: ",", asThousands: 1250, asDecimal: 1.25 }],
  ["1,23,4", Number.NaN],
  ["1.2.3", Number.NaN],
  ["1,250,00", Number.NaN],
  [",", Number.NaN],
  ["", Number.NaN],
  ["1e999", Number.NaN],
  ["twelve", Number.NaN],
  ["12 kg", Number.NaN],
])("%s is read as a number, or refused", (text, number) => {
  // Deep equality is needed for the unclear results, which are new objects, and it also takes NaN
  // as equal to NaN.
  expect(readNumber(text)).toEqual(number)
})
