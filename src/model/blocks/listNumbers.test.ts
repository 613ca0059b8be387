/*
 * Checks which written numbers `withListNumbers` turns into list numbering and which it leaves in
 * the text. A helper splits each line into mark and text, converts the lines, and renders them
 * with the numbers that a list would count, so that both outcomes can be told apart in plain
 * strings.
 */
import { expect, test } from "vitest"
import { contentPlainText, textToContent } from "../content/contentText.ts"
import { type MarkedSpec, withListNumbers } from "./listNumbers.ts"

/** The lines as a list shows them, with its own numbers in brackets. */
const shown = (lines: readonly string[], firstNumber?: number | null): string[] => {
  let number = (firstNumber ?? 1) - 1
  const specs = lines.map((line): MarkedSpec => {
    // Without a match the empty array leaves `mark` undefined and `text` falls back to the whole
    // line. "2026. 5. 12." gives only "2026." as its mark.
    const [, mark, text = line] = /^([\d.]+[.)]) (.*)$/.exec(line) ?? []
    return { content: textToContent(text), mark }
  })
  return withListNumbers(specs, firstNumber).map(({ kind, content }) => {
    // Any line that is not numbered ends the run, so the next numbered one starts at 1 again.
    number = kind === "numbered" ? number + 1 : 0
    return `${number ? `[${number}.] ` : ""}${contentPlainText(content)}`
  })
}

test.each([
  [
    ["1. Wash", "2) Dry", "4. Iron", "5. Wear", "and", "1. Again"],
    ["[1.] Wash", "[2.] Dry", "4. Iron", "5. Wear", "and", "[1.] Again"],
  ],
  [
    ["01. Wash", "1.1. With soap"],
    ["01. Wash", "1.1. With soap"],
  ],
  [
    ["1. Wash", "1. Dry", "1. Wear", "and", "1) Again"],
    ["[1.] Wash", "[2.] Dry", "[3.] Wear", "and", "[1.] Again"],
  ],
  [
    ["1. Snickers", "2. Mars bars", "3. April's report"],
    ["[1.] Snickers", "[2.] Mars bars", "[3.] April's report"],
  ],
  [
    ["12. May 2026: hearing", "13. May 2026: verdict", "2026. 5. 12. 회의"],
    ["12. May 2026: hearing", "13. May 2026: verdict", "2026. 5. 12. 회의"],
  ],
])("a list shows the numbers that were written: %j", (lines, expected) => {
  expect(shown(lines)).toEqual(expected)
})

test("what the list above shows counts", () => {
  const lines = ["3. c", "4. d"]
  // Starting at 3, "3." fits; starting at 1, it stays text. With null no number fits, not even
  // "1.", and repeated ones simply count on from 3.
  expect([
    shown(lines, 3),
    shown(lines),
    shown(["1. a", "2. b"], null),
    shown(["1. c", "1. d"], 3),
  ]).toEqual([["[3.] c", "[4.] d"], lines, ["1. a", "2. b"], ["[3.] c", "[4.] d"]])
})
