// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest"
import { Camera2D } from "../canvas2d/camera2D.ts"
import { SceneGraph, type SceneNode } from "../shared/sceneGraph.ts"
import { DeepCamera } from "./deepCamera.ts"
import { ScreenPlaces } from "./deepPainter.ts"

const view = { cx: 40, cy: -25, scale: 0.4 }
let camera: DeepCamera

/**
 * Takes two or three dimensions from the first place, so all places of a call need the same
 * length. Ids are indices, which lets the second argument of `append` look up each place.
 */
const nodesAt = (places: readonly (readonly number[])[]): readonly SceneNode[] => {
  const graph = new SceneGraph(places[0]!.length as 2 | 3, () => [])
  const nodes = places.map((_, i) => ({ id: `${i}`, title: "", tint: 0, outlined: false }))
  graph.append({ nodes, edges: [] }, id => places[Number(id)])
  for (const { place, shown } of graph.nodes) Object.assign(shown, place)
  return graph.nodes
}

/**
 * Gives the circles in the order of the nodes. The camera must be settled first, or the projection
 * would use old matrices.
 */
const circles = (nodes: readonly SceneNode[]) => {
  const places = new ScreenPlaces()
  camera.settle()
  places.project(nodes, camera, 1 / Math.sqrt(camera.scale), Infinity)
  return nodes.map(node => places.circleOf(node))
}

// Each test needs a fresh camera, since `show`, `lookFrom` and zooming leave their state behind.
beforeEach(() => {
  camera = new DeepCamera(
    document.createElement("div"),
    () => {},
    () => {},
  )
  camera.resize(900, 600)
})

test("takes over from a flat graph without a jump, and hands back to it", () => {
  const flat = new Camera2D()
  flat.resize(900, 600)
  flat.show(view)
  const seen = nodesAt([
    [120, 90],
    [-300, 10],
  ]).map(node => flat.circleOf(node))
  // The same places with y negated, because y points downward in the flat graph. They lie at depth
  // 0, where the camera's target is after `show`.
  const deep = nodesAt([
    [120, -90, 0],
    [-300, -10, 0],
  ])
  const expectSame = () =>
    circles(deep).forEach((circle, i) => {
      for (const part of ["x", "y", "r"] as const) {
        expect(circle![part]).toBeCloseTo(seen[i]![part], 2)
      }
    })
  camera.show(view)
  expectSame()

  // Starts from a slanted view, so that the way back has to turn, shift and zoom. A share of 1 is
  // its end.
  camera.lookFrom([900, 1200, -700], [10, 20, 30])
  camera.wayTo(view)(1)
  expectSame()
  expect(camera.flatView.scale).toBeCloseTo(view.scale, 5)
})

test("keeps what is under the pointer there while it comes nearer", () => {
  camera.lookFrom([500, 800, 2000], [0, 0, 0])
  const nodes = nodesAt([[300, 100, -200]])
  const [before] = circles(nodes)
  const distance = camera.distance
  camera.zoomBy(2, before!)
  for (let i = 0; i < 100; i++) camera.step(1)
  const [after] = circles(nodes)
  // The zoom stops when about half a percent is left, so this compares with a tolerance of 5
  // units.
  expect(camera.distance).toBeCloseTo(distance / 2, -1)
  expect(after!.x).toBeCloseTo(before!.x, 1)
  expect(after!.y).toBeCloseTo(before!.y, 1)
})

test("shows all notes, wherever they are and from wherever one looks", () => {
  const nodes = nodesAt([
    [5000, 0, 0],
    [3000, 900, -2000],
    [4000, -800, 2000],
    // This note is lost, so the camera doesn't wait for it.
    [2e6, 0, 0],
  ])
  camera.measure(nodes)
  // The first step jumps to the measured fit, as a new camera has `autoFit` and `snap` set.
  for (let i = 0; i < 3; i++) camera.step(1)
  for (const circle of circles(nodes).slice(0, 3)) {
    // Less than half the width of 900 from the middle means that the centre is on the screen.
    expect(Math.abs(circle!.x - 450)).toBeLessThan(450)
    expect(Math.abs(circle!.y - 300)).toBeLessThan(300)
  }
})
