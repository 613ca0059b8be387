/*
 * Checks that remembered places follow the text when the store gets new trees. Importing
 * `places.ts` subscribes it to the store, so writing a tree is enough to move them, and the source
 * given with the write decides how. A place must be kept after the old tree is written and before
 * the new one.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "../blocks/block.ts"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { textToContent } from "../content/contentText.ts"
import type { CellPlace } from "../kinds/table.ts"
import { outlineStore, setPane } from "./outlineStore.ts"
import { keepPlace, moveOffsets } from "./places.ts"
import type { ChangeSource } from "./stateStore.ts"

/** A text or the rows of a table, with "|" at the place. */
const show = (drawing: string, source: ChangeSource = "database") => {
  const rows = drawing.split("/").map(row => row.split(" & "))
  const isTable = drawing.includes("&")
  const cells = rows.map(row => row.map(cell => textToContent(cell.replace("|", ""))))
  const block = isTable
    ? { id: "line", kind: "table" as const, content: [], props: { cells } }
    : { id: "line", content: cells[0]![0]! }
  outlineStore.setState({ trees: new Map([["note", treeFromSpecs([block], 0)]]) }, source)
  const row = rows.findIndex(texts => texts.some(text => text.includes("|")))
  const column = rows[row]?.findIndex(text => text.includes("|")) ?? 0
  const cell: CellPlace = [row, column]
  // Offsets count UTF-16 units: in "We 🌕|" the place is 5, not 4.
  const caret = rows[row]?.[column]?.indexOf("|") ?? 0
  return { pane: "main", id: "line", caret, ...(isTable && { cell }) }
}

// Text inserted right at a place pushes it on only if it comes from the database: 5 becomes 16 in
// the second case and stays 5 in the third. In the first table the cell moves from [1, 1] to [2,
// 1] and the offset from 2 to 8.
test.each([
  ["We go| home", "Now we all go| home", "database"],
  ["We go|", "We go, all of us|", "database"],
  ["We go|", "We go| home", "user"],
  ["We 🌕| home", "We 🌖| home", "database"],
  ["Monday & Soup/Tuesday & Ri|ce", "Day & Food/Monday & Soup/Tuesday & Fried ri|ce", "database"],
  ["Monday & Soup|/Tuesday & Rice", "Monday & Noon & Soup|/Tuesday & Noon & Rice", "undo"],
] as const)("a place in %j is remembered as that in %j", (before, after, source) => {
  // The store of places holds only weak references, so this variable is what keeps the place
  // followed.
  const kept = keepPlace(show(before))
  const expected = show(after, source)
  expect(kept.editing).toEqual(expected)
})

test("typed text moves only the places in its own line and cell", () => {
  const lines = [{ id: "line" }, { id: "other" }, { id: "line", cell: [0, 0] as const }]
  const places = lines.map(line => keepPlace({ pane: "main", caret: 3, ...line }))
  // This moves places without touching the store. Only the first has both the same id and no cell,
  // so 3 becomes 5 there alone.
  moveOffsets({ id: "line" }, offset => offset + 2)
  expect(places.map(({ editing }) => editing.caret)).toEqual([5, 3, 3])
})

const line = (id: string, more?: Partial<BlockSpec>): BlockSpec => ({
  id,
  content: textToContent(id),
  ...more,
})
const [bread, apples, milk] = [line("bread"), line("apples"), line("milk")]

// The caret goes to the end of the nearest visible line above, or else of the first visible line.
// In the third case bread is above but hidden in the collapsed shop, so shop gets it at offset 4.
test.each([
  ["above it", [bread, apples, milk], [bread, milk], "bread"],
  ["below the first one", [apples, bread, milk], [bread, milk], "bread"],
  [
    "that is in sight",
    [line("shop", { children: [bread] }), apples],
    [line("shop", { children: [bread], collapsed: true })],
    "shop",
  ],
  ["that stands for the only one", [apples], [line("new")], "new"],
])("a place in a line that another device deletes goes to the line %s", (_, before, after, id) => {
  const show = (specs: BlockSpec[]) =>
    outlineStore.setState({ trees: new Map([["note", treeFromSpecs(specs, 0)]]) }, "database")
  // Without a registered pane there would be no visible lines to choose from, and the place would
  // stay in the deleted one.
  setPane("main", { objectId: "note", scope: null })
  show(before)
  const kept = keepPlace({ pane: "main", id: "apples", caret: 2 })
  show(after)
  expect(kept.editing).toEqual({ pane: "main", id, caret: id.length })
})
