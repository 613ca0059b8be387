/*
 * Checks that typed numbers are read by the browser's first language, and that numberText and
 * readTypedNumber undo each other. Each case replaces the global navigator, which is restored
 * after every test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { setLanguage } from "#model/i18n/translate.ts"
import { numberText, readTypedNumber } from "./numberText.ts"

// The refusal is compared as English text, so the language must be set.
beforeEach(() => setLanguage("en"))
afterEach(() => vi.unstubAllGlobals())

const browserSpeaks = (...languages: readonly string[]) => vi.stubGlobal("navigator", { languages })

const refused = "That isn’t a number"

test.each([
  ["en-GB", { "1,250": 1250, "1.250": 1.25, "£12,500.50": 12_500.5, "-$5": -5, "5 USD": 5 }],
  ["de-DE", { "1.250": 1250, "1,250": 1.25, "12.500,00 €": 12_500, "EUR 3": 3, "12.90": 12.9 }],
  ["da-DK", { "1.250,50 kr.": 1250.5, "25 DKK": 25, "25.": 25 }],
  ["de-CH", { "€ 1'250.50": 1250.5 }],
  ["sv-SE", { "99,50 kr": 99.5, "€ -5": -5 }],
  ["zh-CN", { "￥１２": 12, "100元": 100 }],
  [
    "en-US",
    { "12€50": refused, "12 apples": refused, "5 kg": refused, "2 cup": refused, $: refused },
  ],
])("a number is read as it is written in %s", (language, numbers) => {
  // The further languages must have no effect on the result.
  browserSpeaks(language, "de", "en")
  for (const [text, number] of Object.entries(numbers)) expect(readTypedNumber(text)).toBe(number)
})

test("a shown number is read as the same one in every language", () => {
  // 1125 is written without a group sign and 12,500 with one, so both forms are read back.
  const numbers = [1.125, 1125, 12_500, 1_234_567.891, -0.5, -1234]
  for (const language of [
    "en",
    "en-IN",
    "de",
    "de-AT",
    "de-CH",
    "fr",
    "es",
    "pt-PT",
    "pl",
    "sv",
    "he",
    "ar-EG",
    "fa",
    "hi",
    "ja",
  ]) {
    browserSpeaks(language)
    const read = numbers.map(number => readTypedNumber(numberText(number, { id: "price" })))
    // The second argument names the language in a failure.
    expect(read, language).toEqual(numbers)
  }
})
