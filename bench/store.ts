/*
 * Times single edits on the outline store, without a screen, in a flat list of 5,000 and then
 * 50,000 blocks. For each figure the store is put back to the same tree, one kind of edit is
 * dispatched 400 times, and the median is kept. The edits act on the block in the middle of the
 * list or on lines that start there.
 */
import { treeFromSpecs } from "../src/model/blocks/blockSpecs.ts"
import { childrenOf } from "../src/model/blocks/treeReading.ts"
import { textToContent } from "../src/model/content/contentText.ts"
import type { TreeOp } from "../src/model/ops/treeOp.ts"
import { initialOutlineState } from "../src/model/store/outlineState.ts"
import {
  dispatch,
  outlineStore,
  setPane,
  setSelection,
  setTree,
} from "../src/model/store/outlineStore.ts"
import { undo } from "../src/model/store/undo.ts"
import { elapsed, type Figure, median } from "./figure.ts"

/**
 * The round number lets the work alternate between an edit and its opposite. Odd slow rounds, such
 * as the first, hardly move a median.
 */
const medianOf = async (work: (round: number) => unknown): Promise<number> => {
  const times: number[] = []
  for (let round = 0; round < 400; round++) times.push(await elapsed(() => work(round)))
  return median(times)
}

/** All blocks in one list, which is the hardest shape for a change of order. */
const measure = async (blocks: number): Promise<Figure[]> => {
  const specs = Array.from({ length: blocks }, (_, i) => ({ content: textToContent(`line ${i}`) }))
  const tree = treeFromSpecs(specs, 0)
  const ids = childrenOf(tree, null)
  const middle = Math.floor(blocks / 2)
  const id = ids[middle]!
  const figures: Figure[] = []
  const add = async (name: string, limit: number | null, work: (round: number) => unknown) => {
    // Resetting the state and setting the tree again keeps the edits of one figure out of the
    // next.
    outlineStore.setState(initialOutlineState)
    setTree("note", tree)
    setPane("main", { objectId: "note", scope: null })
    const value = await medianOf(work)
    const figure = { name: `${name}, ${blocks} blocks`, value, unit: "ms" } as const
    // An outline ten times as long may take three times as long.
    const grace = blocks > 5000 ? 3 : 1
    // Without a limit the figure is only reported. With one, it is rounded to a tenth: 0.3 becomes
    // 0.9 at 50,000 blocks.
    figures.push(limit ? { ...figure, limit: Math.round(limit * grace * 10) / 10 } : figure)
  }
  // The length runs from 0 to 79 and starts again, so a round never writes the same text as the
  // one before.
  const write = (round: number): TreeOp => ({
    type: "setContent",
    id,
    content: textToContent("x".repeat(round % 80)),
  })
  await add("a letter", 0.3, round => dispatch(write(round)))
  const [before, after] = [textToContent("before"), textToContent("after")]
  await add("Enter", 1, () => dispatch({ type: "split", id, before, after }))
  // Even rounds indent and odd ones outdent, so the work starts from the same shape every second
  // round.
  const tab = (round: number, ids: readonly string[]) =>
    dispatch({ type: round % 2 ? "outdent" : "indent", ids })
  await add("Tab and back", 1, round => tab(round, [id]))
  // An undo needs a change before it, so even rounds indent and odd ones take that back. The
  // median spans both.
  await add("undo of Tab", 1, round => (round % 2 ? undo() : tab(0, [id])))
  await add("Tab and back with six lines selected", null, round => {
    // Selected in round 0 because `add` has just reset the state. The selection runs from the
    // middle to five lines below it, six in all.
    if (!round) setSelection({ anchor: id, head: ids[middle + 5]! })
    tab(round, outlineStore.getState().selectedList)
  })
  return figures
}

/**
 * The sizes are measured one after the other, since both use the one global outline store.
 */
export const run = async (): Promise<Figure[]> => [
  ...(await measure(5000)),
  ...(await measure(50_000)),
]
