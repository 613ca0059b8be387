// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { textSegments } from "../selection/textSegments.ts"
import { rangeInText } from "./findMarks.ts"

/**
 * A line of code as the page has it. An empty one contains a line break that isn't counted itself:
 * after "a" and an empty line, "bc" begins at 3.
 */
const line = (text: string) => `<div data-slot="code-block-line-content">${text}</div>`

/**
 * The link shows ten characters, "Life/Title", in two text nodes, but takes up one in the offsets
 * of a match.
 */
const tag = '<a data-wiki-link="x"><span>Life/</span>Title</a>'

// The offsets in links count within the link's shown text: a start of 7 skips "Life/Ti" and leaves
// "tle", while 0 means that this end isn't inside a link.
test.each<[string, string, Parameters<typeof rangeInText>[1], string]>([
  ["a link counts one character", `${tag} word`, { from: 2, to: 6 }, "word"],
  [
    "a match can begin in a link and end behind it",
    `a ${tag} word`,
    { from: 2, to: 5, links: { start: 7, end: 0 } },
    "tle w",
  ],
  [
    "and begin before a link and end in it",
    `a ${tag} word`,
    { from: 0, to: 3, links: { start: 0, end: 6 } },
    "a Life/T",
  ],
  ["a line break counts one character", "one<br>two", { from: 4, to: 7 }, "two"],
  ["marks divide a text", "one <b>tw</b>o", { from: 4, to: 7 }, "two"],
  [
    "a formula is marked as a whole",
    'so <span data-math="inline" data-math-len="5"><i>x</i><i>²</i></span> and',
    { from: 4, to: 5 },
    "x²",
  ],
  [
    "what follows a formula is counted by its source",
    '<span data-math="inline" data-math-len="5">x²</span> and',
    { from: 6, to: 9 },
    "and",
  ],
  ["an icon isn't text", "<button data-callout-icon>i</button>note", { from: 0, to: 4 }, "note"],
  [
    "lines of code are a character apart",
    line("a") + line("\n") + line("bc"),
    { from: 3, to: 5 },
    "bc",
  ],
])("%s", (_case, html, match, expected) => {
  document.body.innerHTML = html
  expect(rangeInText(textSegments(document.body), match)?.toString()).toBe(expected)
})

test("a text that isn't on the page has no place", () => {
  // The text ends at 5, so no segment ends after 9.
  document.body.innerHTML = "short"
  expect(rangeInText(textSegments(document.body), { from: 9, to: 12 })).toBeNull()
})
