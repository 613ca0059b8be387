/*
 * Checks where the caret lands when it leaves one part of a note for another. Each row of the
 * table names a starting pane, a direction and the panes on screen. `shown` turns these panes into
 * the state that `crossPartNeighbour` reads, while the outlines in `trees` stay the same for all
 * rows.
 */
import { expect, test } from "vitest"
import type { BlockSpec, ObjectPart } from "../blocks/block.ts"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { crossPartNeighbour } from "./crossPartCaret.ts"
import { initialOutlineState, type PaneState, partPaneKey } from "./outlineState.ts"

const line = (id: string, more: Partial<BlockSpec> = {}): BlockSpec => ({
  id,
  content: [],
  ...more,
})
const divider = (id: string) => line(id, { kind: "divider" })

/**
 * Dividers stand at both ends of the notes: from above the caret has to pass `rule` to reach
 * `first`, and from below it has to pass `end` to reach `deep`.
 */
const trees = new Map([
  ["note#agency", treeFromSpecs([line("goal")], 0)],
  [
    "note",
    treeFromSpecs(
      [divider("rule"), line("first"), line("last", { children: [line("deep")] }), divider("end")],
      0,
    ),
  ],
  ["note#reference", treeFromSpecs([line("source")], 0)],
])

/** Of the three parts of a note, those that are shown, each with what differs about its pane. */
const shown = (panes: Partial<Record<ObjectPart, Partial<PaneState>>>) => {
  const { panes: none } = initialOutlineState
  let all = none
  for (const [part, pane] of Object.entries(panes) as [ObjectPart, Partial<PaneState>][]) {
    // What a row gives comes last and wins, so it can zoom a pane or point it at another note.
    all = all.set(partPaneKey("main", part), { objectId: "note", scope: null, part, ...pane })
  }
  return { panes: all, trees }
}

const agency = "part:agency:main"
const reference = "part:reference:main"

test.each([
  ["down from the top part", agency, false, { agency: {}, notes: {} }, "main first"],
  ["up to the deepest line", reference, true, { notes: {}, reference: {} }, "main deep"],
  [
    "over a part that is not shown",
    reference,
    true,
    { agency: {}, reference: {} },
    `${agency} goal`,
  ],
  [
    "over a zoomed part",
    agency,
    false,
    { agency: {}, notes: { scope: "first" }, reference: {} },
    `${reference} source`,
  ],
  ["not from a zoomed pane", agency, false, { agency: { scope: "goal" }, notes: {} }, undefined],
  ["not into another note", agency, false, { agency: {}, notes: { objectId: "other" } }, undefined],
  ["not below the last part", reference, false, { notes: {}, reference: {} }, undefined],
])("the caret leaves a part: %s", (_, pane, up, panes, expected) => {
  const found = crossPartNeighbour(shown(panes), pane, up)
  // `crossPartNeighbour` returns null when it finds nothing, so an expected `undefined` becomes
  // null too.
  expect(found && `${found.pane} ${found.id}`).toBe(expected ?? null)
})
