/*
 * Checks the HTML that InlineContentView makes of small contents built by the helpers below.
 * Everything is rendered to a string, so effects don't run and nothing is fetched for an unknown
 * reference. The components read the global outlineStore, which is set back before each test to
 * hold one note, "kyoto". Tests that need redirects or referenced blocks add them before they
 * draw.
 */
import { renderToStaticMarkup } from "react-dom/server"
import { beforeEach, expect, test, vi } from "vitest"
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setObjects, setRefBlocks } from "#model/store/outlineStore.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { InlineContentView } from "./InlineContentView.tsx"
import { loadMathTypesetter } from "./mathTypesetter.tsx"

const text = (value: string, ...marks: InlineMark[]): InlineNode => ({
  type: "text",
  text: value,
  marks,
})
const wikiLink = (id: string, ...marks: InlineMark[]): InlineNode => ({
  type: "wikiLink",
  attrs: { id },
  marks,
})
const blockRef = (id: string): InlineNode => ({ type: "blockRef", attrs: { id } })

const draw = (content: InlineContent, onTimestamp?: () => void): string =>
  renderToStaticMarkup(<InlineContentView content={content} onTimestamp={onTimestamp} />)
    // Class names only say how elements look.
    .replace(/ class="[^"]*"/g, "")

beforeEach(() => {
  outlineStore.setState(initialOutlineState)
  setObjects([newObjectRecord("Places/Kyoto", classIds.concept, {}, "kyoto")])
})

const red: InlineMark = { type: "textColor", attrs: { color: "red" } }
/**
 * Without a colour the mark element has neither data-color nor a style, which keeps the expected
 * HTML short.
 */
const yellow: InlineMark = { type: "highlight", attrs: { color: null } }
const link = (href: string): InlineMark => ({ type: "link", attrs: { href } })

// Each row has a name, the content and its exact HTML. In "marks" the colour comes last in the
// list but ends up innermost, and in "code" it is dropped and the dollar signs make no formula.
test.each<[string, InlineContent, string]>([
  ["nothing", [], "<span>\u200b</span>"],
  [
    "marks",
    [text("a", { type: "bold" }, red)],
    '<strong><span data-text-color="red">a</span></strong>',
  ],
  ["code", [text("$a$", { type: "code" }, red)], "<code>$a$</code>"],
  [
    "a stroke over several texts",
    [text("a", yellow), text("b", yellow, { type: "italic" }), text("c")],
    "<mark>a<em>b</em></mark>c",
  ],
  ["an address that must not be opened", [text("a", link("javascript:alert(1)"))], "a"],
  ["a price", [text("$5 and $6")], "$5 and $6"],
  [
    "a formula",
    [text("a $x$")],
    '<span>a </span><span data-math="loading" data-math-len="3">$x$</span>',
  ],
])("rich text is drawn: %s", (_name, content, html) => {
  expect(draw(content)).toBe(html)
})

test("links to objects say what became of them, and are no part of other links", () => {
  outlineStore.setState({ redirects: PersistentMap.from([["merged", "kyoto"]]) })
  expect(draw([wikiLink("merged")])).toContain("<span>Kyoto</span>")
  // The first link also carries a colour and a web address. Both are left out, so there are two
  // anchors, one for each note link; a third would be the web address around the first.
  const drawn = draw([wikiLink("kyoto", red, link("https://e.com")), wikiLink("gone")])
  expect(drawn.match(/<a /g)).toHaveLength(2)
  expect(drawn).toContain('<span data-path-parent="">Places/</span><span>Kyoto</span></span></a>')
  expect(drawn).toMatch(/data-wiki-link="gone"[^>]*data-class="missing"/)
})

test("references show their text, and a circle of them ends", () => {
  const block = { objectId: "kyoto", content: [text("me "), blockRef("circle")] }
  setRefBlocks(
    new Map([
      ["circle", block],
      ["empty", { ...block, content: [] }],
      ["deleted", null],
    ]),
  )
  const words = (content: InlineContent) => draw(content).replace(/<[^>]*>/g, "")
  // The block refers to itself. The outer reference draws "me " and the one inside it at depth 1
  // another "me ", then the third stands at depth 2 and gives the sign that ends the circle.
  expect(words([blockRef("circle")])).toBe("me me ((…))")
  expect(words([blockRef("unknown")])).toBe("…")
  expect(words([blockRef("empty")])).toBe(translate("zoomBar.emptyBlock"))
  // Null means a deleted block, unlike an id that isn't in the map and is drawn as "…" above.
  expect(draw([blockRef("deleted")])).not.toContain("data-block-ref")
})

test("time stamps are buttons, but not in code and links", () => {
  // Three different times, so that the match shows which text became a button. The callback is
  // needed, as without it no time is one.
  const content = [
    text("from 1:05"),
    text("1:06", { type: "code" }),
    text("1:07", link("https://e.com")),
  ]
  expect(draw(content, () => {}).match(/<button[^>]*>[^<]*/g)).toEqual([
    expect.stringMatching(/>1:05$/),
  ])
})

test("a formula can't cover its note", async () => {
  vi.stubGlobal("document", { addEventListener: () => {}, compatMode: "CSS1Compat" })
  // The row "a formula" above expects the state before loading, so this load has to come after it.
  await loadMathTypesetter()
  // Reads the widths in em from the drawn styles. The rule asks for 9999 and must come out as 100.
  const widths = draw([text("$\\rule{9999em}{9999em}$")]).match(/(?<=width:)[\d.]+(?=em)/g)
  expect(widths?.map(Number)).toEqual([100, 100])
})
