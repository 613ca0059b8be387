// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { rangeInText, textSegments } from "./findMarks.ts"

const line = (text: string) => `<div data-slot="code-block-line-content">${text}</div>`

test.each([
  ["a link counts one character", '<a data-wiki-link="x">Title</a> word', 2, 6, "word"],
  ["so does a line break", "one<br>two", 4, 7, "two"],
  ["marks divide a text", "one <b>tw</b>o", 4, 7, "two"],
  [
    "a formula is marked as a whole",
    'so <span data-math="inline" data-math-len="5"><i>x</i><i>²</i></span> and',
    4,
    5,
    "x²",
  ],
  [
    "what follows a formula is counted by its source",
    '<span data-math="inline" data-math-len="5">x²</span> and',
    6,
    9,
    "and",
  ],
  ["an icon isn't text", "<button data-callout-icon>i</button>note", 0, 4, "note"],
  ["lines of code are a character apart", line("a") + line("\n") + line("bc"), 3, 5, "bc"],
])("%s", (_case, html, from, to, expected) => {
  document.body.innerHTML = html
  expect(rangeInText(textSegments(document.body), from, to)?.toString()).toBe(expected)
})

test("a text that isn't on the page has no place", () => {
  document.body.innerHTML = "short"
  expect(rangeInText(textSegments(document.body), 9, 12)).toBeNull()
})
