/*
 * Measures the outlines that memoryContent picks by query, with two recursive helpers that count
 * blocks and levels.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { blankSpecs } from "#model/blocks/blockSpecs.ts"
import { demoOutline, memoryContent } from "./memoryContent.ts"

const blocksIn = (specs: readonly BlockSpec[]): number =>
  specs.reduce((sum, { children = [] }) => sum + 1 + blocksIn(children), 0)

/**
 * An empty list has depth 0; without this guard Math.max of no values would give -Infinity.
 */
const depthOf = (specs: readonly BlockSpec[]): number =>
  specs.length && 1 + Math.max(...specs.map(({ children = [] }) => depthOf(children)))

test("the address says what a page without a database shows", () => {
  const contentFor = (query: string) => memoryContent(new URLSearchParams(query))
  const outline = contentFor("stress=1000")
  expect([blocksIn(outline), depthOf(outline)]).toEqual([1000, 5])
  expect(contentFor("stress=1000")).toEqual(outline)
  expect(contentFor("blank")).toBe(blankSpecs)
  // "none" becomes NaN, which isn't above 0, so the demo outline is used.
  expect(contentFor("stress=none")).toEqual(demoOutline())
})
