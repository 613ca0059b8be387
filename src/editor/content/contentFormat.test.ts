/*
 * Tests the conversions between foreign, edited and stored content: CSS colours, links that span
 * several runs, and the editor's document. They work on plain data, so no editor is started.
 */
import { expect, test } from "vitest"
import { linkTargetAt, replaceLinkRun } from "#exchange/markdown/linkRuns.ts"
import type { InlineContent, InlineNode } from "#model/content/inlineContent.ts"
import { highlightCssColor, parseCssRgb, textColorFromCss } from "./colors.ts"
import { contentToEditorDoc, editorDocToContent } from "./schema.ts"

test("foreign colours become the nearest text colour", () => {
  const cases = {
    Crimson: "red",
    "#808080": "gray",
    "#ff8000": "orange",
    rebeccapurple: "purple",
    "rgb(255, 0, 128)": "red",
    "#ffffff": null,
    "#000": null,
    "rgba(0,0,255,0)": null,
    "hsl(1 2% 3%)": null,
  }
  for (const [css, color] of Object.entries(cases)) expect(textColorFromCss(css), css).toBe(color)
  expect(parseCssRgb("rgb(100% 50% 0% / 0.5)")).toEqual([1, 0.5, 0])
  expect([parseCssRgb("rgba(1,2,3)"), parseCssRgb("#1234")]).toEqual([null, null])
  // The first value matches the palette after trimming and lowercasing. "tomato" is a valid CSS
  // name but no literal, so it becomes yellow.
  expect(["#BBF7D0 ", "hsl(10 20% 30%)", "tomato", null].map(highlightCssColor)).toEqual([
    "var(--note-hl-green)",
    "hsl(10 20% 30%)",
    "var(--note-hl-yellow)",
    "var(--note-hl-yellow)",
  ])
})

/**
 * Writes an empty marks array for plain text, and bold before link. Both count in the comparisons.
 */
const run = (text: string, href?: string, bold = false): InlineNode => ({
  type: "text",
  text,
  marks: [
    ...(bold ? [{ type: "bold" } as const] : []),
    ...(href ? [{ type: "link", attrs: { href } } as const] : []),
  ],
})

test("the caret follows the link that it touches", () => {
  const h = { type: "url", href: "h" }
  // The link covers offsets 2 to 6. As the only link it is also found from 0 and -1, which don't
  // touch it.
  const content = [run("ab"), run("cd", "h"), run("ef", "h", true), run("gh")]
  expect([0, 2, 6, -1].map(at => linkTargetAt(content, at))).toEqual([h, h, h, h])
  const two = [...content, run("ij", "i")]
  // With a second link this fallback ends, so offset 0 gives null.
  expect([0, 4, 9].map(at => linkTargetAt(two, at))).toEqual([null, h, { type: "url", href: "i" }])
  // The chip takes up one position. At offset 1, between both, it wins over the link.
  const chip: InlineContent = [{ type: "wikiLink", attrs: { id: "x" } }, run("ab", "h")]
  expect([1, 2].map(at => linkTargetAt(chip, at))).toEqual([{ type: "object", id: "x" }, h])
})

test("a link is changed as a whole", () => {
  const content = [run("a"), run("b", "h"), run("c", "h", true), run("d", "i")]
  // Index 0 means the first link, not the first node. Since the text stays "bc", each run keeps
  // its own marks.
  expect(replaceLinkRun(content, 0, "bc", "j")).toEqual([
    run("a"),
    run("b", "j"),
    run("c", "j", true),
    run("d", "i"),
  ])
  // Another text merges the runs into one node, and the bold is lost.
  expect(replaceLinkRun(content, 0, "x", null)).toEqual([
    run("a"),
    { type: "text", text: "x" },
    run("d", "i"),
  ])
  // There is no third link, and an empty text is refused.
  expect([replaceLinkRun(content, 2, "x", "h"), replaceLinkRun(content, 0, "", "h")]).toEqual([
    null,
    null,
  ])
})

test("the editor's document and what is stored", () => {
  expect(contentToEditorDoc([], "code")).toEqual({
    type: "doc",
    content: [{ type: "codeBlock", attrs: { language: null } }],
  })
  expect(editorDocToContent({ content: [{}] })).toEqual([])
  const chip = { type: "wikiLink", attrs: { id: "x", label: "" } }
  expect(editorDocToContent({ content: [{ content: [chip] }] })).toEqual([
    { type: "wikiLink", attrs: { id: "x" } },
  ])
})
