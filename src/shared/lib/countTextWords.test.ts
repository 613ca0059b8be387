/*
 * A table of texts and their expected counts pins down `countTextWords`, including keycap emoji,
 * which count nothing.
 */
import { expect, test } from "vitest"
import { countTextWords } from "./countTextWords.ts"

test.each([
  ["", 0],
  ["今天天气 very good", 6],
  ["ひらがなカ 한국", 7],
  ["don't well-known l’été 3.14", 4],
  ["3.14.15 v1.2", 2],
  ["cafe\u0301 naïve", 2],
  ["1️⃣ *️⃣ 2", 1],
  ["- a - b … 。，", 2],
])("%j has %i words", (text, words) => {
  expect(countTextWords(text)).toBe(words)
})
