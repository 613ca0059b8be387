/*
 * Checks buildGraphSnapshot against one small set of notes and links, changing only the options
 * from case to case. Each case compares ids and pairs as joined strings, so order counts as well:
 * nodes keep the order of `notes`, and edges from `links` come before those from tags.
 */
import { expect, test } from "vitest"
import type { GraphConnection } from "#data/store/linkQueries.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newNote } from "../../../harness/graphNotes.ts"
import { buildGraphSnapshot, type GraphSnapshotOptions } from "./graphSnapshot.ts"

const link = (source: string, target: string, kind: GraphConnection["kind"] = "wiki") => ({
  source,
  target,
  kind,
})

const notes = [
  newNote("a", { properties: { tags: ["t", "gone"] } }),
  newNote("b"),
  newNote("c"),
  newNote("d"),
  newNote("gone", { deletedAt: 1 }),
  newNote("t", { objectClassId: classIds.tag }),
  newNote("day", { objectClassId: classIds.dailyNote }),
  newNote("template", { objectClassId: classIds.template }),
  newNote("own", { objectClassId: "a class of the user's" }),
]
/**
 * The first two links join the same pair and give one edge, a-b. The link from a to itself and the
 * one to the deleted note give none. The last comes out as d-day, since the lower id becomes the
 * source.
 */
const links = [
  link("b", "a", "block"),
  link("a", "b"),
  link("a", "a"),
  link("b", "c", "block"),
  link("c", "d"),
  link("d", "gone"),
  link("d", "t"),
  link("day", "d"),
]

const shown = (options: Partial<GraphSnapshotOptions>) => {
  const objects = new Map(notes.map(note => [note.id, note]))
  const all = { tags: false, blockRefs: false, time: false, ...options }
  const { nodes, edges } = buildGraphSnapshot(objects, links, all)
  const pairs = edges.map(({ source, target }) => `${source}-${target}`)
  return [nodes.map(({ id }) => id).join(" "), pairs.join(" ")]
}

// With depth 2 around b, the first round reaches a and c, the second d. The day is shown with
// `time` off because it is the centre itself.
test.each<[string, Partial<GraphSnapshotOptions>, string, string]>([
  ["notes", {}, "a b c d own", "a-b c-d"],
  ["block references", { blockRefs: true }, "a b c d own", "a-b b-c c-d"],
  ["tags", { tags: true }, "a b c d t own", "a-b c-d d-t a-t"],
  ["days", { time: true }, "a b c d day own", "a-b c-d d-day"],
  ["what surrounds a note", { center: "b", blockRefs: true }, "a b c", "a-b b-c"],
  [
    "more of what surrounds it",
    { center: "b", blockRefs: true, depth: 2 },
    "a b c d",
    "a-b b-c c-d",
  ],
  ["what surrounds a day", { center: "day" }, "d day", "d-day"],
  ["a note alone", { center: "own" }, "own", ""],
  ["nothing around a template", { center: "template" }, "", ""],
])("the graph shows %s", (_, options, nodes, edges) => {
  expect(shown(options)).toEqual([nodes, edges])
})
