/*
 * Checks the search at three levels: places in a plain text, matches in the content of blocks and
 * whole objects, and the choice of the next match after a replacement. Positions are the heart of
 * it, since a match has to point into the stored content even where the compared form of the text
 * differs from it.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "../blocks/block.ts"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { textToContent } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import {
  exactKey,
  type FindMatch,
  findInObject,
  findInOutline,
  nextMatchIndex,
  type ReadLink,
} from "./findMatches.ts"
import { casedKey, placesIn, plainKey } from "./searchTerms.ts"

// Matches don't overlap, so "aa" is found once in "aaa". Signs such as "$&" stand for themselves.
// Ignoring case must not shift positions: "İ" can grow longer in lower case, yet "foo" behind it
// is cut out exactly. Accents, apostrophes and kinds of space count, but the two ways to encode
// "é" are equal.
test.each<[text: string, query: string, matchCase: boolean, found: string[]]>([
  ["abab", "ab", true, ["ab", "ab"]],
  ["aaa", "aa", true, ["aa"]],
  ["Über ü", "ü", false, ["Ü", "ü"]],
  ["Über ü", "ü", true, ["ü"]],
  ["Straße", "SS", false, []],
  ["İzmir foo", "FOO", false, ["foo"]],
  ["a.c $& (x)", ".C $& (", false, [".c $& ("]],
  ["don’t and don't", "don't", false, ["don't"]],
  ["12\u00a0km, 12\tkm", "12 km", false, []],
  ["Café, Cafe\u0301", "cafe", false, []],
  ["Café, Cafe\u0301", "café", false, ["Café", "Cafe\u0301"]],
  ["x".repeat(300_000), "x".repeat(150_000), false, ["x".repeat(150_000), "x".repeat(150_000)]],
])(
  "of %.20j, %.20j replaces only what was typed exactly (match case: %j)",
  (text, query, matchCase, found) => {
    const places = [...placesIn(text, exactKey(matchCase))(query)]
    expect(places.map(([from, to]) => text.slice(from, to))).toEqual(found)
  },
)

const line = (id: string, text: string, more?: Partial<BlockSpec>): BlockSpec => ({
  id,
  content: textToContent(text),
  ...more,
})

const named = { type: "wikiLink", attrs: { id: "n", label: "civil war" } } as const
const tag = { type: "wikiLink", attrs: { id: "t", label: "Café" } } as const
/**
 * A link takes up one position, whatever its label. "The " is 0 to 4, the first link 4 to 5, the
 * text after it 5 to 21, the tag 21 to 22 and "!" 22 to 23.
 */
const content: InlineContent = [
  { type: "text", text: "The " },
  named,
  { type: "text", text: " of 1861, naïve " },
  tag,
  { type: "text", text: "!" },
]

// Where a match begins or ends within a link, links holds the offset in its label, otherwise 0.
// "war of" starts at position 4, six letters into "civil war", and ends in the text at 8. Accents
// are ignored even when case counts.
test.each<[string, boolean, Partial<FindMatch>[]]>([
  ["the civil", false, [{ from: 0, to: 5, links: { start: 0, end: 5 } }]],
  ["war of", false, [{ from: 4, to: 8, links: { start: 6, end: 0 } }]],
  ["IVI", false, [{ from: 4, to: 5, links: { start: 1, end: 4 } }]],
  ["the civil war of", false, [{ from: 0, to: 8, links: { start: 0, end: 0 } }]],
  ["#cafe!", false, [{ from: 21, to: 23, links: { start: 0, end: 0 } }]],
  ["naive", false, [{ from: 15, to: 20 }]],
  ["naïve", false, [{ from: 15, to: 20 }]],
  ["naive", true, [{ from: 15, to: 20 }]],
  ["Naive", true, []],
  ["o", false, [{ from: 6, to: 7 }]],
])("%j is found as people read it (match case: %j)", (query, matchCase, found) => {
  const tree = treeFromSpecs([{ id: "a", content }], 1)
  // The sign is searched along with the label, which is why "#cafe!" finds the tag.
  const read = ({ type, attrs }: Parameters<ReadLink>[0]) => ({
    sign: attrs.id === "t" ? "#" : "",
    text: (type === "wikiLink" && attrs.label) || "",
  })
  expect(findInOutline(tree, "notes", query, matchCase ? casedKey : plainKey, null, read)).toEqual(
    found.map(match => ({ part: "notes", blockId: "a", ...match })),
  )
})

test("matches come in reading order, from cells and closed blocks too", () => {
  const cells = [[textToContent("no"), textToContent("foo foo")]]
  const notes = treeFromSpecs(
    [
      line("a", "foo", { collapsed: true, children: [line("b", "a foo")] }),
      line("tabs", "", {
        kind: "tabs",
        children: [line("tab", "foo", { kind: "tab", children: [line("c", "foo")] })],
      }),
      line("t", "foo foo", { kind: "table", props: { cells } }),
      line("odd", "foo", { kind: "table", props: { cells: [null] } }),
    ],
    1,
  )
  // The parts are given with notes first, yet the matches of agency are expected first: the order
  // doesn't follow this object.
  const trees = { notes, agency: treeFromSpecs([line("g", "foo")], 1) }
  const places = (scope: string | null) =>
    findInObject(
      trees,
      "foo",
      exactKey(true),
      scope === null ? null : { part: "notes", scope },
    ).map(({ part, blockId, cell, from }) =>
      [part, blockId, cell?.join(), from].filter(x => x !== undefined).join(" "),
    )
  // For a table only its cells count, here row 0, column 1, not the "foo foo" of its own content.
  // The label of a tab isn't reported, and a table with a broken row yields nothing.
  expect(places(null)).toEqual([
    "agency g 0",
    "notes a 0",
    "notes b 2",
    "notes c 0",
    "notes t 0,1 0",
    "notes t 0,1 4",
  ])
  expect(places("tabs")).toEqual(["notes c 0"])
  // A scope that doesn't exist finds nothing; it doesn't widen to the whole object.
  expect(places("gone")).toEqual([])
})

test("after a replacement the search goes on behind the new text", () => {
  const match = (blockId: string, from: number): FindMatch => ({
    part: "notes",
    blockId,
    from,
    to: from + 1,
  })
  // The length is that of the text put in. For an index without an old match, such as -1, a place
  // at the start of block a stands in.
  const next = (found: FindMatch[], old: FindMatch[], index: number, length = 2) =>
    nextMatchIndex(old[index] ?? match("a", 0), length, found, old, index)
  const old = [match("a", 0), match("a", 5), match("b", 1)]
  // "x" became "xx", which holds two new matches.
  expect(next([match("a", 0), match("a", 1), match("a", 6), match("b", 1)], old, 0)).toBe(2)
  // The new text covers 5 to 7 in block a, so the matches at 5 and 6 are passed over and the one
  // in b is next.
  expect(next([match("a", 0), match("a", 5), match("a", 6), match("b", 1)], old, 1)).toBe(3)
  // Nothing follows the last match, so the search starts again at the first.
  expect(next([match("a", 0), match("a", 5)], old, 2, 0)).toBe(0)
  expect(next([], old, 0)).toBe(-1)
  expect(next([match("b", 1)], old, -1)).toBe(0)
})
