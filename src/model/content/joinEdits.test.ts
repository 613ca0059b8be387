/*
 * Checks how two edits of the same base text come together as one. The table gives the base, the
 * earlier and the later edit and the expected result as plain strings, which are turned into
 * content, joined and turned back. The last two tests pass nodes directly, because marks and link
 * ids would not show in plain text.
 */
import { expect, test } from "vitest"
import { contentPlainText, textToContent } from "./contentText.ts"
import type { InlineContent } from "./inlineContent.ts"
import { joinEdits } from "./joinEdits.ts"

test.each([
  ["both write on", "one", "one two", "one three", "one two three"],
  ["both begin the line", "", "two", "three", "two three"],
  ["one at each end", "one", "one two", "my one", "my one two"],
  ["a word is replaced and the line goes on", "one", "uno", "one two", "uno two"],
  ["a word is replaced behind new words", "one", "uno", "my one", "my uno"],
  ["both replace a word", "a red car", "a blue car", "a green car", "a blue green car"],
  ["both write on in a word", "hel", "hello", "help", "hello help"],
  ["both change some letters of a word", "a red car", "a bed car", "a rod car", "a bed rod car"],
  ["both write on without blanks", "我们去", "我们去海边", "我们去山上", "我们去海边山上"],
  ["both replace a sign", "😀", "😁", "😂", "😁😂"],
  ["the later text has the earlier one", "one", "one tw", "one two", "one two"],
  ["the earlier text has the later one", "one", "one two", "one tw", "one two"],
  ["both write the same", "one", "one two", "one two", "one two"],
  ["one deletes where the other writes", "one two", "one", "one two three", "one three"],
  ["only one has changed it", "one", "one", "one two", "one two"],
])("%s", (_, base, earlier, later, both) => {
  // The cast restores the count of three that `map` loses in the types, so pass exactly base,
  // earlier and later, in that order.
  const join = (...texts: string[]) =>
    joinEdits(...(texts.map(textToContent) as [InlineContent, InlineContent, InlineContent]))
  expect(contentPlainText(join(base, earlier, later))).toBe(both)
})

test("marks and links stay", () => {
  const bold = { type: "text", text: "one", marks: [{ type: "bold" }] } as const
  const link = { type: "wikiLink", attrs: { id: "x" } } as const
  const one = textToContent("one")
  // Bold replaces 0–3 of the base and the link is inserted at 3, so the stretches only touch and
  // both edits survive whole.
  expect(joinEdits(one, [bold], [...one, link])).toEqual([bold, link])
})

test("links to two notes at the same place are both there", () => {
  const link = (id: string) => ({ type: "wikiLink", attrs: { id } }) as const
  // Both insert at 0, so the stretches count as the same; neither text contains the other, and the
  // later link goes behind.
  expect(joinEdits([], [link("x")], [link("y")])).toEqual([link("x"), link("y")])
})
