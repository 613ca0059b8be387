/*
 * Checks how block rows become trees, first with randomly linked rows and then with small fixed
 * cases. The random test compares each tree with the parents stored in its rows; the fixed ones
 * pin down the order of siblings and the split into parts.
 */
import { expect, test } from "vitest"
import { rootKey } from "#model/blocks/block.ts"
import { documentOrder } from "#model/blocks/treeReading.ts"
import { createRandom } from "../../harness/random.ts"
import type { BlockRow } from "./rowMappers.ts"
import { buildTreeFromRows, treesFromRows } from "./treesFromRows.ts"

const blockRow = (id: string, parent: string | null, key: string, part = "notes"): BlockRow => ({
  id,
  object_id: "o",
  part,
  parent_id: parent,
  sort_key: key,
  content: "[]",
  kind: "text",
  props: null,
  collapsed: 0,
  created_at: 1,
  last_updated: 1,
})

test("shows every block once, whatever state the rows are in", () => {
  for (let seed = 0; seed < 500; seed++) {
    const { below, pick } = createRandom(seed)
    const ids = Array.from({ length: below(30) }, (_, index) => `b${index}`)
    // Any parent is possible: none, a missing one, the block itself or one below it.
    const parents = [null, "missing", ...ids]
    // Only a few different keys are drawn, so larger rounds have siblings with equal keys.
    const rows = ids.map(id => blockRow(id, pick(parents), `a${below(9)}`))
    const tree = buildTreeFromRows(rows)

    // Sorting `ids` happens in place and after the rows were built: the rows keep their order,
    // while the index lookups below all use the sorted one.
    expect(documentOrder(tree).sort()).toEqual(ids.sort())
    expect(tree.children.has(rootKey)).toBe(true)
    for (const [parent, list] of tree.children) {
      const keys = list.map(id => tree.blocks.get(id)!.sortKey)
      expect(keys).toEqual(keys.toSorted())
      expect(list.every(id => (tree.blocks.get(id)!.parentId ?? rootKey) === parent)).toBe(true)
    }

    const stored = new Map(rows.map(row => [row.id, row.parent_id]))
    const reachesTop = (id: string) => {
      let at: string | null | undefined = id
      // The step limit ends walks that are caught in a cycle. A missing parent yields undefined
      // rather than null, so it doesn't count as reaching the top.
      for (let steps = 0; at && steps <= ids.length; steps++) at = stored.get(at)
      return at === null
    }
    const parentsIn = ({ blocks }: typeof tree) => ids.map(id => blocks.get(id)!.parentId)
    const isKept = parentsIn(tree).map((parent, index) => parent === stored.get(ids[index]!))
    // Only blocks cut off from the top may change parents. If b0 and b1 are under each other, b0
    // is lifted and b1 stays below it.
    expect(ids.every((id, index) => isKept[index] || !reachesTop(id))).toBe(true)
    // Devices have the rows in different orders and must show the same tree.
    expect(parentsIn(buildTreeFromRows(rows.toReversed()))).toEqual(parentsIn(tree))
  }
})

test("equal order keys keep the order of the rows", () => {
  // The ids are out of alphabetical order, so sorting ties by id would fail here.
  const rows = ["c", "a", "b"].map(id => blockRow(id, null, "a1"))
  expect(documentOrder(buildTreeFromRows([...rows, blockRow("d", null, "a0")]))).toEqual([
    "d",
    "c",
    "a",
    "b",
  ])
})

test("each part has an outline of its own, and a parent in another part is none", () => {
  const trees = treesFromRows([
    blockRow("a", null, "a0"),
    blockRow("b", "a", "a0", "agency"),
    blockRow("c", "a", "a0", "unheard of"),
  ])
  // `c` shows that an unknown part falls back to the notes, where its parent is found.
  const shape = [...trees].map(([key, tree]) => [key, Object.fromEntries(tree.children)])
  expect(Object.fromEntries(shape)).toEqual({
    o: { [rootKey]: ["a"], a: ["c"] },
    "o#agency": { [rootKey]: ["b"] },
  })
})
