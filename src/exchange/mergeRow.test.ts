/*
 * Checks merges with small written examples, from single properties through tables to whole rows.
 * Each example has a common base and two versions made from it. Mind the order of the arguments:
 * where both versions clash, properties and tables keep the value of the second argument, but rows
 * keep that of the third.
 */
import { expect, test } from "vitest"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { mergeProperties, mergeRow } from "./mergeRow.ts"
import { mergeTables } from "./mergeTables.ts"

// `old` goes, since `next` lacks it and `now` has left it alone. `note` stays away, since only
// `now` has dropped it. `mergeCandidate` is in neither `then` nor `next`, so the merge doesn't
// visit it and it stays.
test("properties merge key by key, sets item by item, and other clashes are set aside", () => {
  const then = { tags: ["a"], due: "1", old: true, note: "n" }
  const now = { tags: ["a", "b"], due: "2", old: true, mergeCandidate: "x" }
  const next = { tags: ["a", "c"], due: "3", size: 4, note: "n" }
  expect(mergeProperties(then, now, next, () => true)).toEqual({
    merged: { tags: ["a", "c", "b"], due: "2", size: 4, mergeCandidate: "x" },
    clashes: { due: "3" },
  })
  // Nobody else has changed the row. The server itself has made the difference.
  expect(mergeProperties(then, now, next, () => false)).toEqual({
    merged: { tags: ["a", "c"], due: "3", size: 4, mergeCandidate: "x" },
    clashes: {},
  })
})

/** Rows are separated by bars and cells by blanks. A dot is an empty cell. */
const table = (text: string, more: object = {}) =>
  JSON.stringify({
    ...more,
    cells: text
      .split(" | ")
      .map(row => row.split(" ").map(cell => (cell === "." ? [] : textToContent(cell)))),
  })

/**
 * The reverse of `table`, so that the expected tables can be written in the same short form.
 */
const shown = (props: string): string =>
  JSON.parse(props)
    .cells.map((row: never[]) => row.map(cell => contentPlainText(cell) || ".").join(" "))
    .join(" | ")

// The four texts of a case are the base, the two versions and the merged table. None of these
// cases may count as a clash, in either order.
test.each([
  ["different cells", "a . | . .", "a b | . .", "a . | . d", "a b | . d"],
  ["both the same", "a . | . .", "a b | . .", "a b | . .", "a b | . ."],
  ["a row each at the end", "a 1", "a 1 | b 2", "a 1 | c 3", "a 1 | b 2 | c 3"],
  [
    "an empty row each, and then its text",
    "a . | . .",
    "a . | b 2 | . .",
    "a . | c 3",
    "a . | b 2 | c 3",
  ],
  [
    "a row above the cell of the other",
    "a . | b .",
    "x y | a . | b .",
    "a . | b 2",
    "x y | a . | b 2",
  ],
  [
    "a column before the cell of the other",
    "a . | b .",
    "a . | b 2",
    "x a . | y b .",
    "x a . | y b 2",
  ],
  [
    "a column here and a row there",
    "a 1 | b 2",
    "a 1 x | b 2 y",
    "a 1 | b 2 | c 3",
    "a 1 x | b 2 y | c 3 .",
  ],
  ["a row that is gone", "a 1 | b 2 | c 3", "a 1 | c 3", "a 1 | b 2 | c 4", "a 1 | c 4"],
  [
    "a row that is gone, with a new text",
    "a 1 | b 2 | c 3",
    "a 1 | c 3",
    "a 1 | b 5 | c 3",
    "a 1 | b 5 | c 3",
  ],
  [
    "a column that is gone, with a new row",
    "a 1 | b 2",
    "a | b",
    "a 1 | b 2 | c 3",
    "a 1 | b 2 | c 3",
  ],
  ["a cell that is emptied and changed", "a 1", "a .", "a 2", "a 2"],
  ["a row that comes again", "a 1", "x 3 | b 2 | a 1", "b 2 | a 5", "x 3 | b 2 | a 5"],
  [
    "a row that comes again, when the other has added a column",
    "a 1 | c 3",
    "a x 1 | b . 2 | c y 3",
    "a 1 | b 2 | c 3",
    "a x 1 | b . 2 | c y 3",
  ],
])("two devices change one table: %s", (_, then, now, next, merged) => {
  const result = mergeTables(table(then), table(now), table(next))!
  expect([shown(result.props), result.isClash]).toEqual([merged, false])
  const other = mergeTables(table(then), table(next), table(now))!
  expect(other.isClash).toBe(false)
  // With the sides exchanged, added rows can stand in another order. So only the words are
  // compared, sorted and without the dots and bars.
  expect(shown(other.props).split(/\W+/).sort()).toEqual(merged.split(/\W+/).sort())
})

test("what both write in one cell is a clash, and the other cells are merged all the same", () => {
  // Both have changed the cell "1", and the "5" of the second argument stays. Only the third has
  // turned "b" into "c", so that is taken in spite of the clash.
  const result = mergeTables(table("a 1 | b 2"), table("a 5 | b 2"), table("a 6 | c 2"))!
  expect([shown(result.props), result.isClash]).toEqual(["a 5 | c 2", true])
})

test("colours and widths stay with their cells and columns", () => {
  const then = table("a 1", { colWidths: [0.75, 0.25], headerRow: false })
  const now = table("a 1", { colWidths: [0.75, 0.25], cellColors: [[null, "#fef08a"]] })
  const next = table("a x 1 | b . 2", { colWidths: [0.5, 0.25, 0.25], headerRow: false })
  // The new column "x" stands between "a" and "1", so the colour that `now` gave to the cell "1"
  // has to move from index 1 to index 2. The widths were changed only by `next` and are taken from
  // there.
  expect(JSON.parse(mergeTables(then, now, next)!.props)).toMatchObject({
    cellColors: [
      [null, null, "#fef08a"],
      [null, null, null],
    ],
    colWidths: [0.5, 0.25, 0.25],
  })
  // `next` still has the value of `then`, so the removal in `now` is the only change and counts.
  expect(JSON.parse(mergeTables(then, now, next)!.props)).not.toHaveProperty("headerRow")
})

const base = {
  object_id: "note",
  parent_id: null,
  sort_key: "a1",
  kind: null,
  content: '[{"type":"text","text":"one"}]',
  props: null,
}
const two = '[{"type":"text","text":"two"}]'
const three = '[{"type":"text","text":"three"}]'

// `yielding` and `winning` name only the columns that differ from `base`. In the move to another
// note, the sort key goes back to "a1": a new home is taken together with the yielding side's own
// key, and the "a2" among the old siblings is dropped. In the case of the file, only the kind is
// contested. Its props would be taken alone, but a file that gives way takes them along, so the
// row gets back the null of the to-do.
test.each<[string, Record<"yielding" | "winning" | "row" | "aside", object>]>([
  [
    "different columns",
    {
      yielding: { content: two },
      winning: { kind: "todo" },
      row: { content: two, kind: "todo" },
      aside: {},
    },
  ],
  [
    "one text",
    {
      yielding: { content: two },
      winning: { content: three },
      row: { content: three },
      aside: { content: two },
    },
  ],
  [
    "a move to another note, and one among the siblings",
    {
      yielding: { object_id: "other" },
      winning: { sort_key: "a2" },
      row: { object_id: "other", sort_key: "a1" },
      aside: {},
    },
  ],
  [
    "two moves",
    {
      yielding: { parent_id: "a", sort_key: "a3" },
      winning: { parent_id: "b" },
      row: { parent_id: "b", sort_key: "a1" },
      aside: { parent_id: "a", sort_key: "a3" },
    },
  ],
  [
    "a file over a to-do",
    {
      yielding: { kind: "file", props: '{"name":"a"}' },
      winning: { kind: "todo" },
      row: { kind: "todo", props: null },
      aside: { kind: "file", props: '{"name":"a"}' },
    },
  ],
  [
    "a text that only says the same otherwise",
    { yielding: { content: '[{"text":"one","type":"text"}]' }, winning: {}, row: {}, aside: {} },
  ],
])("two edits of a line: %s", (_, { yielding, winning, row, aside }) => {
  // `yielding` is passed without the other columns, since missing ones count as unchanged.
  // `winning` has to be a whole row, because the result starts as a copy of it.
  expect(mergeRow(base, yielding, { ...base, ...winning })).toEqual({
    row: { ...base, ...row },
    aside,
  })
  // Nobody else has changed the row: the edit was made from it.
  const known = mergeRow(base, yielding, { ...base, ...winning }, { isOthers: () => false })
  // Without changes by others no column is contested, so even the two texts of "one text" leave
  // nothing to set aside.
  expect(known.aside).toEqual({})
})
