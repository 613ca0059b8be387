import { expect, test } from "vitest"
import type { InlineContent, InlineMark } from "#model/content/inlineContent.ts"
import { wikiLinkFromSelection } from "./superLink.ts"

const text = (value: string, ...marks: InlineMark[]) =>
  ({ type: "text", text: value, ...(marks.length && { marks }) }) as const

const bold = { type: "bold" } as const
const yellow = { type: "highlight", attrs: { color: "#fef08a" } } as const

test.each<[string, InlineContent]>([
  ["break", [text("a"), { type: "hardBreak" }, text("b")]],
  ["link", [text("a "), { type: "wikiLink", attrs: { id: "x" } }]],
  ["url", [text("a", { type: "link", attrs: { href: "https://a.org" } })]],
  ["code", [text("a", { type: "code" })]],
  ["code", [text("so $x^2$")]],
  ["empty", [text("  ")]],
])("text with a %s can't become a link", (reason, content) => {
  expect(wikiLinkFromSelection(content, "n")).toEqual({ ok: false, reason })
})

test("the link keeps the looks that all of the text has, and names the others", () => {
  expect(wikiLinkFromSelection([text("deep ", bold, yellow), text("work", yellow)], "n")).toEqual({
    ok: true,
    node: { type: "wikiLink", attrs: { id: "n", label: "deep work" }, marks: [yellow] },
    dropped: ["bold"],
  })
})
