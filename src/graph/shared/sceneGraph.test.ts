/*
 * Checks how a graph keeps its nodes, links and places while its data changes, and how a morph
 * follows such a change. Ids are single letters, and links are pairs of them. The graph from
 * openGraph puts the new notes of one wave in a row along the first axis, beyond the present
 * radius.
 */
import { expect, test } from "vitest"
import { Morph, morphDelays, morphProgress } from "./morph.ts"
import { SceneGraph, type SceneNodeLook } from "./sceneGraph.ts"

const look = (id: string): SceneNodeLook => ({ id, title: id, tint: 0, outlined: false })

const data = (ids: string, pairs = "") => ({
  nodes: [...ids].map(look),
  edges: pairs
    .split(" ")
    .filter(Boolean)
    .map(([source, target]) => ({ source: source!, target: target! })),
})

const openGraph = () =>
  new SceneGraph(2, (nodes, radius) => nodes.map((_, i) => [radius + 10 * (i + 1), 0]))

test("notes that stay keep their place, and links their clearness", () => {
  const graph = openGraph()
  // The repeated ab, the link from a to itself and the one to the unknown x are dropped, which
  // leaves three links.
  expect([...graph.update(data("abc", "ab bc ca ab aa ax"))]).toEqual([-1, -1, -1])
  expect(graph.links).toHaveLength(3)
  const [, , c] = graph.nodes
  for (const link of graph.links) link.fade = 1
  c!.place.set([7, 8])
  expect(graph.matches(data("cba", "ac ab cb"))).toBe(true)
  expect(graph.matches(data("abc", "ab bc"))).toBe(false)
  expect([...graph.update(data("acd", "ac cd"))]).toEqual([0, 2, -1])
  expect(graph.nodes[1]).toBe(c)
  expect([c!.index, c!.near.size]).toEqual([1, 2])
  expect([...graph.places.slice(2, 4)]).toEqual([7, 8])
  expect(graph.links.map(({ fade }) => fade)).toEqual([1, 0])
})

test("what hangs together begins together", () => {
  const waves: string[] = []
  const graph = new SceneGraph(2, nodes => {
    waves.push(nodes.map(({ id }) => id).join(""))
    return nodes.map(() => [0, 0])
  })
  graph.append(data("abcdefg", "ab bc cd ef bg"))
  // With three links b begins, its neighbours follow as one wave, and then theirs. The notes e and
  // f have one link each, so the lower index goes first.
  expect(waves).toEqual(["b", "acg", "d", "e", "f"])
})

test("a morph begins in the middle and survives notes that go", () => {
  // The centre lies at 100, so the distances are 100, 100 and 200, and the farthest node waits the
  // full 500 ms.
  expect([...morphDelays([0, 0, 0, 0, 300, 0], 2)]).toEqual([250, 250, 500])
  expect([499, 1100, 1700].map(elapsed => morphProgress(elapsed, 500))).toEqual([0, 0.5, 1])
  const graph = openGraph()
  graph.append(data("abc"))
  const morph = new Morph([0, 0, 10, 0, 20, 0], [0, 9, 10, 9, 20, 9], 2, 0)
  morph.renumber(graph.nodes, graph.update(data("bc")))
  expect(morph.step(graph.nodes, 600, null)).toBe(true)
  expect(morph.step(graph.nodes, 1700, null)).toBe(false)
  expect(graph.nodes.map(({ place }) => [...place])).toEqual([
    [10, 9],
    [20, 9],
  ])
})
