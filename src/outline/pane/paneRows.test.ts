// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { type BlockTree, emptyTree, treeKey } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { documentOrder, siblingsOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import {
  dispatch,
  outlineStore,
  setEditing,
  setPane,
  setRefCounts,
  setSelection,
  setTree,
} from "#model/store/outlineStore.ts"
import { undo } from "#model/store/undo.ts"
import { createRandom } from "../../../harness/random.ts"
import { createPaneRows, isSameView, type RowView, readRow } from "./paneRows.ts"

/**
 * Half of the entries are numbered, so that runs of numbered siblings form often and their numbers
 * shift.
 */
const kinds = ["numbered", "numbered", "numbered", "h2", "todo", null] as const

/**
 * Counts backwards from the block to the first sibling that isn't numbered, independently of the
 * code under test. For numbered, numbered, h2, numbered the results are 1, 2, 0, 1. Before the
 * first sibling the lookup finds no block, which ends the loop.
 */
const countedNumber = (tree: BlockTree, id: string): number => {
  const siblings = siblingsOf(tree, id)
  let at = siblings.indexOf(id)
  let number = 0
  for (; tree.blocks.get(siblings[at] ?? "")?.kind === "numbered"; at--) number++
  return number
}

test.each(["notes", "agency"] as const)(
  "rows of %s are told of what they show, and of nothing else",
  part => {
    // The fixed seed repeats the same steps in each run, so the count in a failure message leads
    // back to the same step.
    const random = createRandom(3)
    const key = treeKey("note", part)
    const names = Array.from({ length: 30 }, (_, index) => `b${index}`)
    setTree(
      key,
      treeFromSpecs(
        names.map(id => ({ id, content: textToContent(id) })),
        0,
      ),
    )
    setPane("main", { objectId: "note", scope: null, part })
    const treeNow = () => outlineStore.getState().trees.get(key) ?? emptyTree

    const rows = createPaneRows("main", key)
    const told = new Set<string>()
    // Only the first 30 blocks are followed. Blocks inserted later aren't, but they still change
    // the numbers of those that are, and a deleted block stays followed with null as its view.
    const sources = new Map(names.map(id => [id, rows(id)]))
    for (const [id, source] of sources) source.subscribe(() => told.add(id))

    const step = (): void => {
      const ids = documentOrder(treeNow())
      const id = random.pick(ids)
      const other = random.pick(ids)
      // The whole list is built for each step though at most one entry is used. Delete gets an
      // empty list three times out of four, so the tree doesn't run out of blocks too soon.
      const ops: readonly TreeOp[] = [
        { type: "setContent", id, content: textToContent(random.pick(["", "x", id])) },
        { type: "setKind", ids: [id], kind: random.pick(kinds) },
        { type: "indent", ids: [id] },
        { type: "outdent", ids: [id] },
        { type: "moveBlocks", ids: [id], targetId: other, place: "after" },
        { type: "toggleCollapse", id },
        { type: "insertAfter", afterId: id, blocks: [{ content: [], kind: "numbered" }] },
        { type: "delete", ids: random.below(4) ? [] : [id] },
      ]
      const others = [
        () => setEditing({ id, caret: "end", pane: "main" }),
        () => setSelection({ anchor: id, head: other }, "main"),
        () => setRefCounts("note", new Map([[id, 2]])),
        undo,
      ]
      // With 8 operations and 4 other changes, 0 to 7 dispatch an operation and 8 to 11 call the
      // others at index 0 to 3.
      const choice = random.below(ops.length + others.length)
      if (choice < ops.length) dispatch(ops[choice]!, undefined, "main")
      else others[choice - ops.length]!()
    }

    for (let count = 0; count < 600; count++) {
      const before = new Map<string, RowView | null>()
      for (const [id, source] of sources) before.set(id, source.view())
      // Must come right before the step, so that the set holds only the rows told by this one
      // change.
      told.clear()
      step()
      for (const [id, source] of sources) {
        const fresh = readRow(outlineStore.getState(), "main", key, id)
        expect(source.view(), `${id} after ${count}`).toEqual(fresh)
        // Checks both directions: a changed row that wasn't told fails, and so does a row told
        // without a change.
        expect(told.has(id), `${id} after ${count}`).toBe(!isSameView(before.get(id)!, fresh))
        if (fresh) expect(fresh.number).toBe(countedNumber(treeNow(), id))
      }
    }
  },
)
