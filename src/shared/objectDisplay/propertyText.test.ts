/*
 * Checks that typed numbers with two readings, such as "1,250", are read or refused by the first
 * browser language.
 */
import { afterEach, expect, test, vi } from "vitest"
import { setLanguage } from "#model/i18n/translate.ts"
import { readTypedNumber } from "./propertyText.ts"

afterEach(() => vi.unstubAllGlobals())

test("a number that could be two is read as it is shown, and refused where people write the other", () => {
  const texts = ["1,250", "1.250", "12,90"]
  setLanguage("en")
  vi.stubGlobal("navigator", { languages: ["en-GB", "zh-CN"] })
  expect(texts.map(readTypedNumber)).toEqual([1250, 1.25, 12.9])
  vi.stubGlobal("navigator", { languages: ["de-DE", "en"] })
  const refused = "Please write 1250 or 1.2500: this could be either"
  expect(texts.map(readTypedNumber)).toEqual([refused, refused, 12.9])
  // Four digits after the point cannot be a group of thousands, so this form is accepted.
  expect(readTypedNumber("1.2500")).toBe(1.25)
})
