/*
 * Checks highlighting, replacing and linking of mentions on small outlines. Short builders make
 * text, links and one-row tables, and each group has a runner that hands back the blocks, or null
 * when the operation changed nothing. The expected values spell out the whole inline content, so a
 * lost mark or a leftover empty piece would show.
 */
import { describe, expect, test } from "vitest"
import { editTestTree } from "../../../harness/editTestTree.ts"
import type { BlockSpec } from "../blocks/block.ts"
import { textToContent } from "../content/contentText.ts"
import type { InlineContent, InlineMark } from "../content/inlineContent.ts"
import { tableText } from "../kinds/table.ts"
import { highlightOps, mentionOps, replaceOps } from "./textEdits.ts"

const bold: InlineMark = { type: "bold" }
const highlight = (color: string): InlineMark => ({ type: "highlight", attrs: { color } })
/**
 * The marks are left out when there are none, as in the content that the operations produce.
 */
const text = (value: string, ...marks: InlineMark[]) =>
  ({ type: "text", text: value, ...(marks.length && { marks }) }) as const
const link = (id: string, label?: string, ...marks: InlineMark[]) =>
  ({
    type: "wikiLink",
    attrs: { id, ...(label && { label }) },
    ...(marks.length && { marks }),
  }) as const

const contentOf = (blocks: readonly BlockSpec[] | null) => blocks && blocks[0]!.content

/**
 * Content and cells come from the same row, so a comparison of both shows whether an edit kept
 * them in step.
 */
const table = (...cells: string[]): BlockSpec => {
  const row = cells.map(textToContent)
  return { id: "x", kind: "table", content: tableText([row]), props: { cells: [row] } }
}

describe("highlight", () => {
  // The doubled id and the unknown one are there on purpose: neither may disturb the edit.
  const toggle = (content: InlineContent) =>
    contentOf(
      editTestTree(highlightOps, [{ id: "x", content }], {
        type: "toggleHighlight",
        ids: ["x", "x", "gone"],
        color: "yellow",
      }).blocks,
    )

  test("fills up what is highlighted in part, then takes all of it away", () => {
    // Only "a" is highlighted at first. The first toggle gives yellow to the other two and leaves
    // the green alone; the second finds all three highlighted and clears them.
    const half = [text("a", highlight("green")), text("b", bold), link("o")]
    const full = toggle(half)
    expect(full).toEqual([
      text("a", highlight("green")),
      text("b", bold, highlight("yellow")),
      link("o", undefined, highlight("yellow")),
    ])
    expect(toggle(full!)).toEqual([text("a"), text("b", bold), link("o")])
    // A line break can't be highlighted, so there is nothing to do.
    expect(toggle([{ type: "hardBreak" }])).toBeNull()
  })
})

describe("replace", () => {
  const blocks: BlockSpec[] = [
    { id: "a", content: [text("a "), text("foo", bold), text(" foo")] },
    { id: "code", kind: "code", content: textToContent("foo") },
    { id: "task", kind: "task", content: textToContent("foo") },
    table("foo", "x", "Foo foo"),
  ]

  test("every match, in the formatting and with the line breaks of its place", () => {
    // "$&" has a meaning in the replacement strings of JavaScript and must come out literally
    // here. The line break turns into a space in text and cells, but stays as "\n" in code. The
    // task isn't searched and keeps its "foo".
    const all = { type: "replaceAllMatches", query: "foo", replacement: "$&\r\n", matchCase: false }
    const result = editTestTree(replaceOps, blocks, all as never).blocks!
    expect(result.map(({ content }) => content)).toEqual([
      [text("a "), text("$& ", bold), text(" $& ")],
      textToContent("$&\n"),
      textToContent("foo"),
      table("$& ", "x", "$&  $& ").content,
    ])
    expect(result[3]!.props).toEqual(table("$& ", "x", "$&  $& ").props)
  })

  test("one match, unless its text has changed since it was found", () => {
    // In "Foo foo", 4 to 7 is the second word.
    const one = { type: "replaceMatch", id: "x", cell: [0, 2], from: 4, to: 7, replacement: "" }
    const run = (op: object, scope: string | null = null) =>
      editTestTree(replaceOps, blocks, op as never, { scope }).blocks
    expect(run({ ...one, expected: "foo" })![3]).toEqual(table("foo", "x", "Foo "))
    // The expected text is compared with its case, so "Foo" doesn't fit "foo".
    expect(run({ ...one, expected: "Foo" })).toBeNull()
    // A match in a table has to name its cell.
    expect(run({ ...one, cell: null, expected: "foo" })).toBeNull()
    // The table lies outside the scope of block "a".
    expect(run({ ...one, expected: "foo" }, "a")).toBeNull()
    expect(run({ ...one, id: "task", cell: null, from: 0, to: 3, expected: "foo" })).toBeNull()
  })
})

describe("link a mention", () => {
  const run = (spec: Omit<BlockSpec, "id">, mention = "foo") =>
    editTestTree(mentionOps, [{ id: "x", ...spec }], {
      type: "linkMention",
      id: "x",
      text: mention,
      targetId: "o",
      longerNames: ["foo bar"],
    }).blocks

  // The "İ" takes two code units in lower case, so positions counted in lowered text would be one
  // too far. In the third case "foods" is no whole word and "foo bar" is a longer name, so the
  // link lands on "Foo", and the later bold "foo" stays since only the first mention is linked.
  test.each<[string, InlineContent, InlineContent | null]>([
    [
      "as it was written",
      [text("my Foo, foo", bold)],
      [text("my ", bold), link("o", "Foo", bold), text(", foo", bold)],
    ],
    [
      "after a letter whose lower case is longer",
      [text("İzmir foo")],
      [text("İzmir "), link("o", "foo")],
    ],
    [
      "only in whole words, and not in a longer name",
      [text("foods, foo bar, Foo fighters"), text("foo", bold)],
      [text("foods, foo bar, "), link("o", "Foo"), text(" fighters"), text("foo", bold)],
    ],
    [
      "never in code or a web link",
      [text("foo", { type: "code" }), text("foo", { type: "link", attrs: { href: "x" } })],
      null,
    ],
  ])("%s", (_name, content, expected) => {
    expect(contentOf(run({ content }))).toEqual(expected)
  })

  test("in the cell of a table, where it stays", () => {
    // The first cell has no whole word "foo", so the search goes on to the second.
    const [block] = run(table("a", "a foo"))!
    const cells = [[textToContent("a"), [text("a "), link("o", "foo")]]]
    expect(block).toMatchObject({ content: tableText(cells), props: { cells } })
  })

  test("not in a code block", () => {
    expect(run({ kind: "code", content: textToContent("foo") })).toBeNull()
  })
})
