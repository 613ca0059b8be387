/*
 * Checks the order keys on their own and then through the tree. The tables fix exact keys for
 * single insertions, a long run of insertions shows that room never ran out, and the last test
 * places a block among damaged keys to see which siblings get new ones.
 */
import { expect, test } from "vitest"
import { treeFromSpecs } from "./blockSpecs.ts"
import { keyBetween, keysBetween } from "./orderKeys.ts"
import { TreeDraft } from "./treeDraft.ts"
import { createBlock, placeBlock } from "./treeEditing.ts"
import { childrenOf } from "./treeReading.ts"

test.each([
  [null, null, "a0"],
  ["a0", null, "a1"],
  ["az", null, "b00"],
  ["bzz", null, "c000"],
  [null, "a0", "Zz"],
  [null, "b00", "az"],
  [null, "a1V", "a1"],
  ["a0", "a1", "a0V"],
  ["a0", "a0V", "a0G"],
  ["a0V", "a1", "a0l"],
  ["a0", "a2", "a1"],
  ["a1", "a0", null],
  ["a1", "a1", null],
  ["x", null, null],
  ["a10", null, null],
  [`A${"0".repeat(26)}`, null, null],
  [`z${"z".repeat(26)}`, null, `z${"z".repeat(26)}V`],
])("between %s and %s comes %s", (lower, upper, key) => {
  expect(keyBetween(lower, upper)).toBe(key)
})

test("there is always room, and many keys at once stay short", () => {
  let [lower, upper] = ["a0", "a1"]
  for (let i = 0; i < 500; i++) {
    const key = keyBetween(lower, upper)!
    // Plain string comparison, as in `bySortKey`, is the order that counts.
    expect(lower < key && key < upper).toBe(true)
    if (i % 3) lower = key
    else upper = key
  }
  const keys = keysBetween("a0", "a1", 1000)
  // The set drops duplicates and the sort goes by character codes, so equality proves that the
  // keys are distinct and ascending.
  expect(keys).toEqual([...new Set(keys)].sort())
  expect(Math.max(...keys.map(key => key.length))).toBeLessThan(6)
})

test.each([
  ["a0 x a10 a3", 2, "a0 a0V a1 a2 a3"],
  ["a0 a0 a1", 1, "a0 a0G a0V a1"],
  ["a2 a1", 1, "a2 a3 a4"],
  ["a0 a1", 2, "a0 a1 a2"],
])("placing into the keys %s at %i repairs only broken ones", (before, index, after) => {
  const keys = before.split(" ")
  const draft = new TreeDraft(
    treeFromSpecs(
      keys.map(() => ({ content: [] })),
      1,
    ),
  )
  const ids = [...childrenOf(draft, null)]
  // `update` leaves `lastUpdated` alone, unlike `edit`, so a later time can only come from the
  // placing.
  for (const [position, id] of ids.entries()) draft.update(id, { sortKey: keys[position]! })
  const { id } = createBlock(draft, 2, [])
  // Without jitter the keys are predictable. For "a0 x a10 a3", the broken "x" and "a10" and the
  // new block form one run between "a0" and "a3", which gets "a0V", "a1" and "a2".
  placeBlock(draft, 2, id, null, index, true)
  const placed = childrenOf(draft, null).map(child => draft.blocks.get(child)!)
  expect(placed.map(({ sortKey }) => sortKey).join(" ")).toBe(after)
  expect(placed[index]!.id).toBe(id)
  for (const block of placed) {
    // The new block is not among `ids`, so it counts as changed, like each sibling whose key was
    // replaced.
    const kept = ids.indexOf(block.id) >= 0 && keys[ids.indexOf(block.id)] === block.sortKey
    expect(block.lastUpdated).toBe(kept ? 1 : 2)
  }
})
