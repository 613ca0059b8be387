// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { dataStore } from "#data/store/dataStore.ts"
import {
  followReadingFont,
  parseReadingFontChoice,
  readingFont,
  setReadingFont,
} from "./readingFonts.ts"

/**
 * Reads what the CSS can match on the root element. An undefined entry means that the attribute is
 * absent, which is how system and auto are expressed.
 */
const look = () => {
  const { readingFont, readingLatin } = document.documentElement.dataset
  return [readingFont, readingLatin]
}

// Each half falls back alone: the unknown x becomes system while georgia stays. geist is a Latin
// font but not one of latinChoices, so it is read as auto.
test.each([
  [null, "system", "auto"],
  ["{", "system", "auto"],
  ['{"zh":"x","latin":"georgia"}', "system", "georgia"],
  ['{"zh":"shs","latin":"geist"}', "shs", "auto"],
])("%s is read as %s with %s", (text, zh, latin) => {
  expect(parseReadingFontChoice(text)).toEqual({ zh, latin })
})

test("a choice shows at once, is kept for the next visit, and gives way to that of another device", async () => {
  const written = vi.spyOn(dataStore, "setSetting").mockResolvedValue({} as never)
  const stored = vi.spyOn(dataStore, "getSetting").mockResolvedValue({ value: null })
  followReadingFont()
  await readingFont.load()
  // Not awaited, so the next line shows that the page changes without waiting for the write.
  void setReadingFont({ zh: "wenkai" })
  expect(look()).toEqual(["wenkai", undefined])
  const text = '{"zh":"wenkai","latin":"auto"}'
  expect(written.mock.lastCall![0]).toMatchObject({ key: "readingFont", value: text })
  expect(localStorage.getItem("plenk-os:reading-font")).toBe(text)

  // The account still answers with null, so the choice already held must survive this load.
  await readingFont.load()
  expect(look()).toEqual(["wenkai", undefined])
  stored.mockResolvedValue({ value: '{"zh":"system","latin":"follow"}' })
  await readingFont.load()
  expect(look()).toEqual([undefined, "follow"])
})
