/*
 * Times one tick of the graph's force layout, flat and in space, and sets the flat one against
 * d3-force. Each of the three simulations gets its own graph, made with the same arguments, and
 * they then tick in turns a hundred times; the medians become the figures. The links come from a
 * generator that the benchmark of the graph's frames uses too.
 */
import { forceCollide, forceLink, forceManyBody, forceSimulation, forceX, forceY } from "d3-force"
import { defaultForceParams } from "#graph/layout/layoutMessages.ts"
import { createRandom } from "../harness/random.ts"
import { ForceSim2D } from "../src/graph/layout/forceSim2D.ts"
import { ForceSim3D } from "../src/graph/layout/forceSim3D.ts"
import { type Figure, median } from "./figure.ts"

const [nodes, links] = [10_000, 20_000]

/** Two ends for each link, as places in a list. Some notes are linked far more than others. */
export const linkEnds = (nodes: number, links: number): readonly number[] => {
  const { next: random } = createRandom(7)
  const seen = new Set<number>()
  const pairs: number[] = []
  // There must be more possible pairs than links, or this never ends: three nodes allow only
  // three.
  while (pairs.length < 2 * links) {
    // Squaring favours low indexes: of 10,000 nodes a draw of 0.5 picks 2,500 instead of 5,000, so
    // half of the sources lie in the first quarter.
    const source = Math.floor(random() ** 2 * nodes)
    const target = Math.floor(random() * nodes)
    // Both directions of a link share a key: 3 to 5 and 5 to 3 give 30,005 with 10,000 nodes. The
    // larger index stays below nodes, so different pairs never meet.
    const key = Math.min(source, target) * nodes + Math.max(source, target)
    if (source === target || seen.has(key)) continue
    seen.add(key)
    pairs.push(source, target)
  }
  return pairs
}

const makeGraph = () => {
  const { next: random } = createRandom(8)
  // Every node gets 3,600 square units of the disc, which makes the radius about 3,385.
  const radius = Math.sqrt((3600 * nodes) / Math.PI)
  const places = Array.from({ length: nodes }, () => {
    // The root spreads the places evenly over the area: a draw of 0.25 lands at half the radius,
    // which encloses a quarter of the disc. Without it they would crowd in the middle.
    const [angle, distance] = [2 * Math.PI * random(), Math.sqrt(random()) * radius]
    return {
      x: distance * Math.cos(angle),
      y: distance * Math.sin(angle),
      z: distance * (random() - 0.5),
    }
  })
  return { pairs: Int32Array.from(linkEnds(nodes, links)), places }
}

interface Ticking {
  tick(): void
}

const ours = (sim: ForceSim2D | ForceSim3D): Ticking => {
  const { pairs, places } = makeGraph()
  sim.reserve(nodes)
  sim.n = nodes
  places.forEach(({ x, y, z }, i) => {
    // Takes as many coordinates as the simulation has axes, so a flat one never sees z.
    for (const [axis, place] of [x, y, z].slice(0, sim.axes).entries()) sim.at[axis]![i] = place
  })
  sim.setLinks(pairs, links)
  return sim
}

/** The same forces from the library that most graphs are laid out with. */
const d3 = (): Ticking => {
  const { pairs, places } = makeGraph()
  const o = defaultForceParams
  const ends = Array.from({ length: links }, (_, i) => ({
    source: pairs[2 * i]!,
    target: pairs[2 * i + 1]!,
  }))
  // Stopped at the end because d3 starts a timer of its own, and only the measured ticks may move
  // it. The link ends can be plain indexes, which is how d3 finds nodes by default.
  return forceSimulation(places.map(({ x, y }) => ({ x, y })))
    .force("x", forceX().strength(o.centerStrength))
    .force("y", forceY().strength(o.centerStrength))
    .force("link", forceLink(ends).distance(o.linkDistance))
    .force("charge", forceManyBody().strength(-o.repelStrength).distanceMin(o.distanceMin))
    .force("collide", forceCollide(o.collideRadius).strength(o.collideStrength))
    .stop()
}

export const run = async (): Promise<readonly Figure[]> => {
  const runs = { d3: d3(), flat: ours(new ForceSim2D()), deep: ours(new ForceSim3D()) }
  const times = { d3: [] as number[], flat: [] as number[], deep: [] as number[] }
  // Taking turns, so that whatever slows the machine slows all of them.
  for (let round = 0; round < 100; round++) {
    for (const name of ["d3", "flat", "deep"] as const) {
      const start = performance.now()
      runs[name].tick()
      times[name].push(performance.now() - start)
    }
  }
  const [library, flat, deep] = [median(times.d3), median(times.flat), median(times.deep)]
  const size = `${nodes} notes, ${links} links`
  return [
    { name: `a tick of the layout, ${size}`, value: flat, unit: "ms" },
    {
      name: "… as a share of the same tick in d3-force",
      value: flat / library,
      unit: "×",
      limit: 0.2,
    },
    { name: "a tick of the layout in space", value: deep, unit: "ms" },
  ]
}
