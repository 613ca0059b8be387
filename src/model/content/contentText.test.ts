/*
 * Checks how inline content turns into its text forms, how it is cut and joined by offset, and how
 * tags and links are written as markup. Most text and slicing tests share `mixed`, whose plain
 * text has seven characters: each link, block reference and line break counts as one.
 */
import { expect, test } from "vitest"
import {
  contentDisplayText,
  contentMarkupText,
  contentPlainText,
  contentRefs,
  contentSearchText,
  joinContent,
  linesToContent,
  marksAt,
  sliceContent,
  tagMarkup,
  wikiLinkMarkup,
} from "./contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "./inlineContent.ts"

/**
 * The `marks` key is left out when there are none, since `toEqual` tells an empty list from a
 * missing key.
 */
const text = (value: string, ...marks: InlineMark[]): InlineNode =>
  marks.length ? { type: "text", text: value, marks } : { type: "text", text: value }
const link = (id: string, more = {}): InlineNode => ({ type: "wikiLink", attrs: { id, ...more } })
const bold: InlineMark = { type: "bold" }

const mixed: InlineContent = [
  text("ab"),
  link("x"),
  { type: "hardBreak" },
  link("x", { label: "L" }),
  { type: "blockRef", attrs: { id: "b" } },
  text("c", bold),
]

test("a content has one text for offsets, one for searching, one for people, one for files", () => {
  const titleOf = (id: string) => `T${id}`
  expect(contentPlainText(mixed)).toBe("ab\ufffc\n\ufffc\ufffcc")
  // Without titles the bare link becomes a blank like the line break, and both collapse into one
  // space.
  expect(contentSearchText(mixed)).toBe("ab L c")
  expect(contentSearchText(mixed, titleOf)).toBe("abTx L c")
  expect(contentDisplayText(mixed, titleOf)).toBe("abTx\nL((b))c")
  expect(contentMarkupText(mixed, titleOf)).toBe("ab[[Tx]]\n[[Tx|L]]((b))c")
  expect(contentRefs(mixed)).toEqual({ objects: ["x"], blocks: ["b"] })
  expect(linesToContent("a\n\nb")).toEqual([
    text("a"),
    { type: "hardBreak" },
    { type: "hardBreak" },
    text("b"),
  ])
})

test("cutting a content anywhere and joining the pieces gives it back", () => {
  const length = contentPlainText(mixed).length
  // Both ends are included, so one piece is empty at 0 and at 7. A cut at 1 splits "ab", and the
  // join must merge the halves again.
  for (let at = 0; at <= length; at++) {
    const pieces = [sliceContent(mixed, 0, at), sliceContent(mixed, at, length)]
    expect(pieces.map(contentPlainText)).toEqual([
      contentPlainText(mixed).slice(0, at),
      contentPlainText(mixed).slice(at),
    ])
    expect(joinContent(...pieces)).toEqual(mixed)
  }
  expect(marksAt(mixed, length - 1)).toEqual([bold])
  expect(marksAt(mixed, length)).toBeUndefined()
})

test("runs join when the editor would treat their marks as equal", () => {
  const yellow: InlineMark = { type: "highlight", attrs: { color: "#fef08a" } }
  const joined = joinContent(
    [text("a", bold, { type: "highlight" }), text("")],
    [text("b", { type: "highlight", attrs: { color: null } }, bold), text("c", bold, yellow)],
  )
  // Neither the order of marks nor a null attribute keeps "a" and "b" apart, and the run keeps the
  // marks of "a". A real colour does separate "c".
  expect(joined).toEqual([text("ab", bold, { type: "highlight" }), text("c", bold, yellow)])
})

test("tags are written bare only where they are read back as the same tag", () => {
  // Each case lists the title, then the text before and after it. "x" before would swallow the
  // "#", while "x" after would make the tag read as "foox".
  const cases: [string, string[]][] = [
    ["#foo", ["foo"]],
    ["#[[foo bar]]", ["foo bar"]],
    ["#[[foo]]", ["foo", "x"]],
    ["#foo", ["foo", "文", ","]],
    ["#[[foo]]", ["foo", "", "x"]],
    ["#[[a\\]b]]", ["a]b"]],
    ["#a/b", ["a/b"]],
    ["#[[a/]]", ["a/"]],
    ["#[[]]", [""]],
  ]
  for (const [markup, [title, before, after]] of cases) {
    expect(tagMarkup(title!, before, after)).toBe(markup)
  }
})

test("a link without an object is written with the title it came with", () => {
  const unknown = { id: "", title: "a|b", label: "c]" }
  // With an empty id the title lookup is skipped. The pipe inside the title is escaped, so the
  // bare one still marks where the label starts.
  expect(wikiLinkMarkup(unknown, () => "never asked")).toBe("[[a\\|b|c\\]]]")
  expect(contentMarkupText([{ type: "wikiLink", attrs: unknown }])).toBe("[[a\\|b|c\\]]]")
})
