/*
 * These tests check the pure helpers for tables, callouts, drawings, SVG pictures and embeds on
 * small literal inputs. Nothing is rendered, and no state is carried from one test to the next.
 * Most cases sit at an edge, such as a last column, an empty cell, a missing size or a name
 * inherited from Object.prototype. The table cases write grids as short text, which helpers turn
 * into cells and cell places.
 */
import { expect, test } from "vitest"
import { textToContent } from "../content/contentText.ts"
import { previewCountOf } from "../views/viewLayouts.ts"
import { calloutAliases, calloutOf, tabsSpec } from "./calloutsAndTabs.ts"
import { remapSceneFileIds, sceneFileIds, sceneFingerprint, sceneText } from "./diagramScene.ts"
import { canExpandEmbed, embeddedObjectId } from "./embedDisplay.ts"
import {
  darkPreviewSvg,
  exportFileName,
  exportScale,
  svgDisplayWidth,
  svgSize,
} from "./svgImages.ts"
import {
  movedCell,
  normalizeWidths,
  pastedTableRowLimit,
  resizeColumnPair,
  tableText,
  trimTableCells,
} from "./table.ts"

test("dragging a column border keeps the sum of the pair", () => {
  const widths = [0.2, 0.4, 0.4]
  // Shares are fractions, and sums such as 0.2 + 0.1 aren't exact in floating point, so each is
  // compared approximately.
  const close = (shares: number[]) => shares.map(share => expect.closeTo(share))
  expect(resizeColumnPair(widths, 0, 0.1, 0.05)).toEqual(close([0.3, 0.3, 0.4]))
  // A drag far too wide stops where the right column has its minimum: the pair is 0.6, so the left
  // one gets 0.6 - 0.05 = 0.55.
  expect(resizeColumnPair(widths, 0, 9, 0.05)).toEqual(close([0.55, 0.05, 0.4]))
  // A minimum of 2 can't fit in a pair of 0.6. It is lowered to half the pair, so both columns
  // become 0.3.
  expect(resizeColumnPair(widths, 0, -9, 2)).toEqual(close([0.3, 0.3, 0.4]))
  // The last column has no right neighbour, so the very same array comes back, which toBe checks
  // by identity.
  expect(resizeColumnPair(widths, 2, 0.1, 0.05)).toBe(widths)
  // The string "3" is no finite number, so both stored widths are dropped for equal shares instead
  // of being converted.
  expect(normalizeWidths([1, "3"], 2)).toEqual([0.5, 0.5])
  // No columns count as one, giving 2000 rows, and 900 columns count as 50, giving 2000 / 50 = 40.
  expect([0, 2, 50, 900].map(pastedTableRowLimit)).toEqual([2000, 1000, 40, 40])
})

// Slashes separate rows and spaces separate cells; x marks what was inserted. In the last case a
// row is inserted while d is also edited to D: the first rows match fully, which puts the change
// after row 0, so d moves from row 1 to row 2.
test.each([
  ["a b/c d", "x x/a b/c d", "d"],
  ["a b/c d", "a b/x x/c d", "b"],
  ["a b/c d", "a b/c d/x x", "c"],
  ["a b/c d", "a x b/c x d", "b"],
  ["a b/c d", "x x x/x a b/x c d", "c"],
  ["a b/c d/e f", "c d/e f", "e"],
  ["a b c/d e f", "a c/d f", "f"],
  ["a b/c d/e f", "a b/x x/c D/e f", "d"],
])("in the table %s that became %s the caret is still in %s", (before, after, letter) => {
  const cellsOf = (text: string) =>
    text.split("/").map(row => row.split(" ").map(cell => textToContent(cell)))
  const placeOf = (text: string) => {
    const rows = text.split("/").map(row => row.split(" "))
    // Letters are compared in lower case so that the edited cell D still counts as the place of d.
    const row = rows.findIndex(cells => cells.some(cell => cell.toLowerCase() === letter))
    return [row, rows[row]!.findIndex(cell => cell.toLowerCase() === letter)] as const
  }
  expect(movedCell(cellsOf(before), cellsOf(after), placeOf(before))).toEqual(placeOf(after))
})

test("a pasted grid loses its empty edges, and its text is that of its cells", () => {
  const [a, b] = [textToContent("a"), textToContent("b")]
  // The last filled cells end at widths 1, 2 and 0, so two rows and two columns remain, and the
  // short first row is padded with an empty cell.
  expect(trimTableCells([[a], [[], b, []], [[], []]])).toEqual([
    [a, []],
    [[], b],
  ])
  expect(trimTableCells([[[]], []])).toBeNull()
  // The empty cell between a and b still takes its place in the join, hence two breaks in a row.
  expect(tableText([[a, []], [b]])).toEqual([
    ...a,
    { type: "hardBreak" },
    { type: "hardBreak" },
    ...b,
  ])
})

test("callouts, tabs and previews", () => {
  // A name that plain objects inherit, such as toString, must not be found as an alias.
  expect([calloutAliases.get("bug"), calloutAliases.get("toString")]).toEqual([
    "warning",
    undefined,
  ])
  expect([undefined, { callout: "tip" }, { callout: "constructor" }].map(calloutOf)).toEqual([
    "note",
    "tip",
    "note",
  ])
  expect(tabsSpec(["A"])).toMatchObject({ collapsed: true, children: [{ children: [{}] }] })
  // The fallback depends on the layout: a board answers 50 with 5, a gallery answers 0 with 6, and
  // a list answers a non-number with 10.
  expect(previewCountOf("board", 50)).toBe(5)
  expect(previewCountOf("list", 20)).toBe(20)
  expect(previewCountOf("gallery", 0)).toBe(6)
  expect(previewCountOf("list", "x")).toBe(10)
})

test("a drawing is read without what was deleted in it", () => {
  const elements = [
    { id: "1", type: "text", text: "wrap\nped", originalText: " wrapped ", version: 3 },
    { id: "2", type: "text", text: "gone", isDeleted: true },
    { id: "3", type: "image", fileId: "f" },
    { id: "4", type: "image", fileId: "f" },
  ]
  // The text comes from originalText, without the line break that wrapping put into text, and is
  // trimmed.
  expect(sceneText(elements)).toBe("wrapped")
  // Two images share the file f, yet it is listed once.
  expect(sceneFileIds(elements)).toEqual(["f"])
  expect(sceneFileIds(remapSceneFileIds(elements, new Map([["f", "asset"]])))).toEqual(["asset"])
  // The fingerprint joins id and version of the elements that remain, with 0 for a missing
  // version, and then the background. Element 2 is deleted and leaves no trace.
  expect(sceneFingerprint(elements, "#fff")).toBe("1:3,3:0,4:0|#fff")
})

test("pictures are measured by their own first tag", () => {
  // The name must follow white space, so stroke-width isn't taken for width. Either kind of quote
  // works.
  expect(svgSize('<?xml?><svg stroke-width="9" width="40" height=\'30.5\'><svg/>')).toEqual({
    width: 40,
    height: 30.5,
  })
  expect(svgSize('<svg width="100%" height="30">')).toBeNull()
  // A max-width in the style wins over the width attribute, 30pt become 30 * 4 / 3 = 40 pixels, a
  // percentage gives no width, and neither does text that starts with another tag.
  expect(
    [
      '\n<svg width="100%" style="a:b; max-width: 512.4px;">',
      '<svg width="30pt">',
      '<svg width="100%">',
      '<p><svg width="30">',
    ].map(svgDisplayWidth),
  ).toEqual([512, 40, null, null])
})

test("in the dark a drawing turns its colours, but not those of photos in it", () => {
  const symbol = (id: string, mime: string) =>
    `<symbol id="${id}"><image href="data:${mime};base64,AA"/></symbol>`
  // The outer filter is already set, to show that it is replaced and not repeated. The inner svg
  // tag must stay as it is, because only the first one gets the filter.
  const dark = darkPreviewSvg(
    `<svg filter="none">${symbol("photo", "image/png")}${symbol("icon", "image/svg+xml")}` +
      '<use href="#photo"/><use xlink:href="#icon"/><svg/></svg>',
  )
  expect(dark).toContain('<svg filter="invert(93%) hue-rotate(180deg)"><symbol')
  // The photo is turned back by a filter of its own. The icon is itself an SVG and stays turned
  // with the drawing.
  expect(dark).toContain(
    '<use filter="invert(100%) hue-rotate(180deg) saturate(1.25)" href="#photo"/><use xlink:href="#icon"/><svg/>',
  )
})

test("exports stay within what browsers draw and file systems accept", () => {
  // The cases meet the three bounds in turn: the default maximum 2, the longest side with 16,384 /
  // 32,768 = 0.5, and the area with the root of 64 million / 256 million = 0.5.
  expect([exportScale(100, 100), exportScale(32_768, 10), exportScale(8000, 32_000)]).toEqual([
    2, 0.5, 0.5,
  ])
  // Without a size the scale is 1, and a huge picture still gets the lower bound 0.1.
  expect([exportScale(0, 9), exportScale(1e9, 1e9)]).toEqual([1, 0.1])
  // Forbidden characters are replaced before trimming, so the final line break becomes a hyphen
  // and stays.
  expect(exportFileName("", ' a/b: "c"\n', "drawing", "png")).toBe("a-b- -c--.png")
  // The cut counts code points, so no emoji is split into half a surrogate pair.
  expect(exportFileName("😀".repeat(150), "", "drawing", "png")).toBe(`${"😀".repeat(100)}.png`)
  // A caption of spaces is not empty, so it is chosen over the note title. After trimming nothing
  // is left, and the fallback is used.
  expect(exportFileName("  ", "note", "drawing", "svg")).toBe("drawing.svg")
})

test("an embedded note is shown whole only where that can't go on without end", () => {
  // Whole parts between colons are compared: reference is not ref, so that pane stays roomy, while
  // an embed nested in tabs is still found.
  const roomy = ["main", "panel:t1", "part:reference:main", "tabs:main:x"]
  const narrow = ["embed:main:b", "tabs:embed:main:b:x", "blockref:main:a:b", "peek:1:o"]
  for (const pane of [...roomy, ...narrow]) {
    expect(canExpandEmbed(pane, "host", "note"), pane).toBe(roomy.includes(pane))
    expect(canExpandEmbed(pane, "note", "note")).toBe(false)
  }
  expect(embeddedObjectId([{ type: "wikiLink", attrs: { id: "note" } }])).toBe("note")
  expect(embeddedObjectId(textToContent("note"))).toBeUndefined()
})
