/*
 * Checks the force layout on tiny or extreme cases, some of them both on a plane and in space.
 * Places are written straight into the simulation's lists, `tick` runs once or many times, and the
 * results are compared with known numbers, with a second run or with a direct sum over all pairs.
 */
import { expect, test } from "vitest"
import { ForceSim2D } from "./forceSim2D.ts"
import { ForceSim3D } from "./forceSim3D.ts"

type Sim = ForceSim2D | ForceSim3D

const two = (sim: Sim, distance: number): Sim => {
  sim.n = 2
  // Everything else stays 0, so node 0 sits at the centre and the pair lies on the first axis.
  sim.at[0]![1] = distance
  return sim
}

const distance = ({ at }: Sim) => Math.hypot(...at.map(places => places[1]! - places[0]!))

test("linked notes settle near the length of a link", () => {
  const sim = two(new ForceSim2D(), 400)
  sim.setLinks(new Int32Array([0, 1]), 1)
  sim.tick()
  // Link and repulsion move both nodes alike. Node 1 moves 54.50 instead of 31.05 because only it
  // is away from the centre and gets pulled there.
  expect(sim.at[0]![0]).toBeCloseTo(31.0499081, 6)
  expect(sim.at[0]![1]).toBeCloseTo(345.4963986, 6)
  for (let tick = 1; tick < 300; tick++) sim.tick()
  expect(distance(sim)).toBeCloseTo(235.303, 2)
})

test.each([
  ["on a plane", () => new ForceSim2D()],
  ["in space", () => new ForceSim3D()],
])("notes that overlap are pushed apart without any heat, %s", (_, create) => {
  const sim = two(create(), 100)
  sim.alpha = 0
  sim.tick()
  // All forces but this one scale with `alpha`. Each node gets a speed of 5, and the decay of 0.6
  // leaves 3.
  expect(sim.at[0]![0]).toBeCloseTo(-3, 9)
  expect(sim.at[0]![1]).toBeCloseTo(103, 9)
})

test.each([
  ["on a plane", () => new ForceSim2D()],
  ["in space", () => new ForceSim3D()],
])("notes at one place part, always alike, however far others are, %s", (_, create) => {
  const layout = () => {
    const sim = create()
    // A new simulation has room for only 1024 nodes.
    sim.reserve(2000)
    sim.n = 2000
    // All nodes are in one place, except for one that was dragged far away.
    sim.at[0]![7] = 1e9
    sim.at[1]![7] = -1e9
    for (let tick = 0; tick < 60; tick++) sim.tick()
    return sim.at.map(places => [...places.slice(0, sim.n)])
  }
  const places = layout()
  expect(new Set(places[0]).size).toBe(2000)
  expect(places.flat().every(Number.isFinite)).toBe(true)
  expect(layout()).toEqual(places)
})

test("the walk over cells agrees with adding up every pair", () => {
  // So small a `theta` opens practically every inner cell, and the zeros switch off collisions and
  // the centre's pull.
  const sim = new ForceSim2D({ theta: 1e-6, collideRadius: 0, centerStrength: 0 })
  const n = 200
  sim.n = n
  for (let i = 0; i < n; i++) {
    sim.at[0]![i] = Math.sin(i * 12.9898) * 900
    sim.at[1]![i] = Math.cos(i * 78.233) * 900
  }
  const [x, y] = sim.at.map(places => places.slice(0, n)) as [Float64Array, Float64Array]
  sim.tick()
  for (const i of [0, 50, 199]) {
    let moved = 0
    for (let j = 0; j < n; j++) {
      if (j === i) continue
      const [dx, dy] = [x[i]! - x[j]!, y[i]! - y[j]!]
      const squared = dx * dx + dy * dy
      moved += (1000 * sim.alpha * dx * 0.6) / (squared < 900 ? Math.sqrt(900 * squared) : squared)
    }
    expect(sim.at[0]![i]! - x[i]!).toBeCloseTo(moved, 6)
  }
})
