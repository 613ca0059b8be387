/*
 * Checks the replay of a graph's growth on small graphs: the plan built from creation times and
 * links, the count revealed for a number of items, and the player, whose clock is passed in as
 * plain numbers.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newNote } from "../../../harness/graphNotes.ts"
import { buildGrowthPlan, GrowthPlayer, growthRate, revealCount } from "./growth.ts"

const edge = (source: string, target: string) => ({ source, target })

test("notes come in the order of their days, each with the links to those before it", () => {
  const nodes = [
    newNote("c", { createdAt: 300 }),
    newNote("a", { createdAt: 100 }),
    newNote("b", { createdAt: 200 }),
  ]
  const plan = buildGrowthPlan({ nodes, edges: [edge("a", "b"), edge("b", "c"), edge("a", "c")] })
  // Earlier places follow the order of the edges, so c lists b's 1 before a's 0. Each note adds
  // itself and those links to the items: 1, 1 + 2, 3 + 3.
  expect(plan).toMatchObject({
    order: ["a", "b", "c"],
    earlier: [[], [0], [1, 0]],
    items: [1, 3, 6],
    total: 6,
  })
  expect([0, 1, 2, 3, 5, 6, 99].map(items => revealCount(plan, items))).toEqual([
    1, 1, 1, 2, 2, 3, 3,
  ])
})

test("a tag is there with the first note that has it", () => {
  const nodes = [
    newNote("a", { createdAt: 100 }),
    newNote("b", { createdAt: 200 }),
    newNote("t", { createdAt: 300, objectClassId: classIds.tag }),
  ]
  const plan = buildGrowthPlan({ nodes, edges: [edge("a", "t"), edge("b", "t")] })
  // The tag moves from 300 to 100, and its id puts it after a in the tie.
  expect([plan.order, plan.items]).toEqual([
    ["a", "t", "b"],
    [1, 3, 5],
  ])
})

test("a page that stood still goes on where it was", () => {
  // Half the root of 4 is 1, which is raised to 5 before the pace multiplies it.
  expect(growthRate(4, "fast")).toBe(50)
  const nodes = Array.from({ length: 100 }, (_, i) => newNote(`${i}`, { createdAt: i }))
  // Starting from 1 item, each step adds 1.5, and 2.5, 4 and 5.5 are rounded down.
  const player = new GrowthPlayer(buildGrowthPlan({ nodes, edges: [] }), "normal", [], 0)
  // The pace is 15 a second, and a pause counts as a tenth of a second.
  expect([100, 10_000, 10_100].map(now => player.advance(now))).toEqual([2, 4, 5])
  expect(player.stretch(3, 4)).toEqual({ nodes: [expect.objectContaining({ id: "3" })], edges: [] })
})
