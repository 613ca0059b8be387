/*
 * Checks that typed text finds spellings with other accents and signs, and that the place found
 * cuts exactly those characters out of the unchanged text, first for chosen pairs and then among
 * random signs.
 */
import { expect, test } from "vitest"
import { createRandom } from "../../../harness/random.ts"
import { placesIn, plainKey, textFinder } from "./searchTerms.ts"

test.each<[typed: string, text: string, found: string]>([
  ["IC50", "an IC₅₀ of 3", "IC₅₀"],
  ["ca2+", "Ca²⁺ ions", "Ca²⁺"],
  ["Cl-", "Cl⁻ ions", "Cl⁻"],
  ["H2O", "of H₂O", "H₂O"],
  ["efficient", "eﬃcient", "eﬃcient"],
  ["trebic", "in Třebíč", "Třebíč"],
  ["Třebíč", "in Trebic", "Trebic"],
  ["café", "Cafe\u0301s", "Cafe\u0301"],
  ["strasse", "Straße 5", "Straße"],
  ["together", "to\u00adge\u200bther", "to\u00adge\u200bther"],
  ["don't", "I don’t", "don’t"],
  ["12 km", "12\u202fkm", "12\u202fkm"],
  ["2010-2015", "2010–2015", "2010–2015"],
  ["1/2 cup", "½ cup", "½ cup"],
  ["ΟΔΟΣ", "οδός", "οδός"],
  ["が", "か\u3099", "か\u3099"],
  ["计划,", "我们的计划，今天", "计划，"],
  ["か", "が", ""],
])("%j is found in %j", (typed, text, found) => {
  expect(textFinder(typed)(text)).toBe(found !== "")
  // Without a match the place falls back to an empty span, so the row that expects "" passes the
  // same check.
  const [place = [0, 0]] = placesIn(text)(typed)
  expect(text.slice(...place)).toBe(found)
})

test("every letter of a text is found at its own place, whatever stands around it", () => {
  const random = createRandom(5)
  const signs = [..."aÉßﬁ½計が한ά\u0301\u3099\u1161\u11a8\u00ad\u200d ｶﾞ😀𝐀İ☃"]
  for (let round = 0; round < 500; round++) {
    const before = Array.from({ length: 8 }, () => signs[random.below(signs.length)]).join("")
    const text = `${before}xyz${before}`
    // None of the signs gives x, y or z, so the first hit must be the middle one. Only its start
    // is compared, because marks that follow the z belong to its span.
    expect([...placesIn(text)("xyz")][0]?.[0], JSON.stringify(text)).toBe(before.length)
    expect(plainKey(plainKey(text))).toBe(plainKey(text))
  }
})
