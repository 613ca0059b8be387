/*
 * Checks on whole lines whether double brackets are taken for program code or for a link in prose.
 */
import { expect, test } from "vitest"
import { areCodeBrackets } from "./linkTitles.ts"

test.each([
  ["x[[i]]", true],
  ["array([[1, 2]])", true],
  ["[[nodiscard]] int next();", true],
  ["[[likely]] {", true],
  ["用Python[[学习笔记]]整理", false],
  ["buy [[Bread]] (two);", false],
  ["Ann; [[Ben]]; Cid", false],
])("%s: the brackets are those of a program: %s", (text, areOfProgram) => {
  // "x[[i]]" gives "x", "i" and an empty text.
  const [before = "", title = "", after = ""] = text.split(/\[\[|\]\]/)
  expect(areCodeBrackets(title, before, after)).toBe(areOfProgram)
})
