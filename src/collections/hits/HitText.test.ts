// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { mentionFinder } from "#model/find/mentions.ts"
import { hitRanges, hitSnippet, matchRanges } from "./HitText.tsx"

test("a query is found whole, spaced out, or word by word", () => {
  // Where the whole query is absent, its words are sought one by one and overlaps are joined: in
  // "abcd", "abc" covers 0 to 3 and "bcd" 1 to 4, which gives the one range 0 to 4.
  const cases: readonly [text: string, query: string, found: string[]][] = [
    ["Deep work, deep WORK", "deep work", ["Deep work", "deep WORK"]],
    ["work that is deep", "deep work", ["work", "deep"]],
    ["间 隔 重复", "间隔", ["间 隔"]],
    ["nothing", "deep", []],
    ["a.b (c)", "(c)", ["(c)"]],
    // "İ" becomes two characters in lower case.
    ["İİİ foo", "FOO", ["foo"]],
    ["abcd", "abc bcd", ["abcd"]],
    ["x-y", "x-", ["x-"]],
    ["Señor Núñez, Nunez", "nunez", ["Núñez", "Nunez"]],
    ["Nun\u0303ez", "ñez", ["n\u0303ez"]],
    ["An der Straße 5", "strasse", ["Straße"]],
    ["The fox’s Ｗｉｄｅ den", "fox's wide", ["fox’s Ｗｉｄｅ"]],
  ]
  for (const [text, query, found] of cases) {
    // The ranges are cut out of the original text, so an offset counted in a folded copy of it
    // would show up here.
    expect(matchRanges(text, query).map(([start, end]) => text.slice(start, end))).toEqual(found)
  }
})

test("a snippet begins shortly before the first place", () => {
  // With 16 letters before the hit the cut falls at 0 and nothing is left out; with 17 it falls at
  // 1, and an ellipsis replaces one letter.
  const textOf = (before: number) =>
    hitSnippet(`${"x".repeat(before)}hit`, "hit")
      .map(({ text }) => text)
      .join("")
  expect([textOf(16), textOf(17)]).toEqual([`${"x".repeat(16)}hit`, `…${"x".repeat(16)}hit`])
})

test("in a line that mentions a note, only the name that can become a link is marked", () => {
  const line = document.createElement("p")
  // The name stands here three times: in a link, as the end of a longer name, and alone in bold.
  // Only the last may be found.
  line.innerHTML = "<a>小明</a>和王小明见到<b>小明</b>了"
  const [range, ...others] = hitRanges(line, "小明", mentionFinder(["王小明"]))
  expect(range?.startContainer.parentElement?.tagName).toBe("B")
  expect(others).toEqual([])
})
