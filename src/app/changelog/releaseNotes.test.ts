/*
 * Checks the fallbacks and the tidying done by the release note helpers.
 */
import { expect, test } from "vitest"
import { itemPlatforms, localizedText, summaryLines } from "./releaseNotes.ts"

test("a release note falls back to its first language, and to all platforms", () => {
  // Blank English and absent Traditional Chinese both count as missing.
  const text = { "zh-CN": "中文", en: "  " }
  expect(["en", "zh-TW", "zh-CN"].map(code => localizedText(text, code as "en"))).toEqual(
    Array(3).fill("中文"),
  )
  // The result follows the order of `changelogPlatforms`, not the item's.
  expect(itemPlatforms({ platforms: ["ios", "web"] })).toEqual(["web", "ios"])
  expect(itemPlatforms({})).toEqual(["all"])
  expect(summaryLines("\n one \n\n two")).toEqual(["one", "two"])
})
