/** The work of the layout worker, without the worker itself: it gets messages and returns positions. */

import type { ForceSim } from "./forceSim.ts"
import { type Confinement, ForceSim2D } from "./forceSim2D.ts"
import { ForceSim3D } from "./forceSim3D.ts"
import {
  defaultForceParams,
  type GraphLayout,
  heldAlpha,
  type LayoutWorkerMessage,
  type LayoutWorkerReply,
  restAlpha,
  tickInterval,
} from "./layoutMessages.ts"
import {
  type BrainField,
  buildShapeField,
  parsePathPolygons,
  shapeFieldForce,
} from "./shapeField.ts"

/** A brain seen from the side: the outline, the lobe below it, and the stem. */
export const brainOutlinePaths: readonly string[] = [
  "M436 56c-31-2-66 4-96 21-15 1-31 9-44 15-29 2-54 12-76 29-19 6-39 13-56 28-32 19-53 41-63 68-21 7-32 23-32 45-15 13-25 30-27 52-8 17-7 34-2 51-1 6-5 13 0 19-5 11-3 22 2 33 3 0 4 13 8 15 2 29 9 48 18 62 10 16 20 30 36 34 16 32 82 30 162 19 7 11 14 19 21 27 11 23 29 37 51 46 18 16 40 27 81 11 39-2 70-11 80-41 10-1 23-6 44-16 15-3 27-11 38-20 11 8 34 4 57 0 36-2 61-7 73-17 17-5 34-10 47-20 30 10 58 14 81 0 67 7 120-7 134-79 11-12 8-30 3-48 11-18-4-33-19-49-2-21-12-36-27-49 2-14-3-26-23-36-8-24-22-39-39-50 0-25-21-41-52-53-24-29-54-50-89-65-14-11-28-12-42-10-16-20-44-25-82-18-10-7-21-7-31-7-23-2-43-3-60-3-29-6-53-2-76 6z",
  "M551 571c0 6 1 12 7 18 2 34 15 45 33 45 80 51 141 54 187 24 19-11 49-22 51-33 22-11 35-22 47-33 19-16 19-44 11-79-190-6-286 19-336 58z",
  "M518 579c7 28 20 47 41 55 30 14 53 48 77 78 13-7 27-13 38-23L560 553l-42 26z",
]

/**
 * The shape gets this area for each node. With 100 nodes its scale is the root of 2,350,000, about
 * 1533 units.
 */
const brainConfinementOptions = { strength: 1, areaPerNode: 23_500 } as const

export const buildBrainField = (): BrainField =>
  buildShapeField(brainOutlinePaths.flatMap(parsePathPolygons))

/** Keeps all nodes inside a shape that grows with their number. */
class BrainConfinement implements Confinement {
  private readonly plate: BrainField
  private readonly pull: number
  private readonly areaPerNode: number
  /**
   * Reused for each node, so a force must be read before the next one is computed.
   */
  private readonly at = { x: 0, y: 0 }

  constructor(
    plate: BrainField,
    { strength, areaPerNode }: { readonly strength: number; readonly areaPerNode: number },
  ) {
    this.plate = plate
    // In a disc of area 1 the field at distance r is π · r. Dividing by π therefore makes the pull
    // on a round shape equal to `centerStrength` for each unit of distance.
    this.pull = (strength * defaultForceParams.centerStrength) / Math.PI
    this.areaPerNode = areaPerNode
  }

  apply(
    n: number,
    x: Float64Array,
    y: Float64Array,
    vx: Float64Array,
    vy: Float64Array,
    alpha: number,
  ): void {
    const { plate, at } = this
    const size = Math.sqrt(n * this.areaPerNode)
    // Positions are divided by `size` to reach the units of the field, so the force is multiplied
    // by it again. Without this the pull would weaken as the graph grows.
    const pull = this.pull * alpha * size
    for (let i = 0; i < n; i++) {
      shapeFieldForce(plate, x[i]! / size, y[i]! / size, at)
      vx[i]! += at.x * pull
      vy[i]! += at.y * pull
    }
  }
}

type Message<Type extends LayoutWorkerMessage["type"]> = Extract<
  LayoutWorkerMessage,
  { readonly type: Type }
>

/**
 * Posting and timing come from outside, so the same session runs in a worker or under a clock made
 * by a test.
 */
interface Surroundings {
  readonly post: (reply: LayoutWorkerReply) => void
  /** Runs something later. Returns the function that cancels it. */
  readonly later: (run: () => void, ms: number) => () => void
}

export const createLayoutSession = ({ post, later }: Surroundings) => {
  let sim: ForceSim = new ForceSim2D()
  let run = 0
  // Pairs of node indexes, with spare room at the end. Only the first 2 * `linkCount` numbers
  // count.
  let links = new Int32Array(2048)
  let linkCount = 0
  /** How many nodes the pointer holds. The pinned node doesn't count. */
  let held = 0
  let pinned = -1
  // Set exactly while a tick is waiting.
  let cancelTick: (() => void) | null = null
  let brainField: BrainField | null = null

  // The target counts too: a held node keeps the ticks going even when the heat itself is low.
  const isWarm = () => sim.alpha > restAlpha || sim.alphaTarget > restAlpha

  const report = (done: boolean) => {
    const { n, axes } = sim
    // A new array for each answer, since the worker transfers its buffer away. The numbers are
    // grouped by node: with two axes, node 3 has its x at 6 and its y at 7.
    const positions = new Float32Array(n * axes)
    sim.at.forEach((places, axis) => {
      for (let i = 0; i < n; i++) positions[i * axes + axis] = places[i]!
    })
    post({ run, positions, alpha: sim.alpha, done })
  }

  const stop = () => {
    cancelTick?.()
    cancelTick = null
  }

  /** Sets the time of the next tick before this one is computed, which keeps the pace steady. */
  const schedule = () => {
    // However often this is called, only one tick waits. The callback clears the field first, or
    // it could not schedule the next one.
    cancelTick ??= later(() => {
      cancelTick = null
      if (sim.n === 0) return
      schedule()
      sim.tick()
      const done = !isWarm()
      // The next tick was already scheduled above, so coming to rest has to cancel it.
      if (done) stop()
      report(done)
    }, tickInterval)
  }

  const heat = (alpha: number) => {
    // Only raises the heat, so a weaker message does not cool a warm layout. At rest no tick will
    // report, so the answer is posted at once.
    sim.alpha = Math.max(sim.alpha, alpha)
    if (isWarm()) schedule()
    else report(true)
  }

  const settleTarget = () => {
    sim.alphaTarget = held > 0 ? heldAlpha : 0
  }

  const addLinks = (pairs: Int32Array) => {
    const size = 2 * linkCount + pairs.length
    if (size > links.length) {
      // At least doubles, so that many small additions seldom copy. With 1000 links, 100 more need
      // 2200 numbers, and the array grows from 2048 to 4096.
      const larger = new Int32Array(Math.max(size, 2 * links.length))
      larger.set(links)
      links = larger
    }
    links.set(pairs, 2 * linkCount)
    linkCount = size / 2
    sim.setLinks(links, linkCount)
  }

  // `i` is the index in the simulation and `from` the one in the message. They differ when nodes
  // are added after existing ones.
  const place = (i: number, positions: Float32Array, from: number) => {
    sim.at.forEach((places, axis) => {
      places[i] = positions[from * sim.axes + axis]!
      sim.speed[axis]![i] = 0
    })
    sim.fixed[i] = 0
  }

  const hold = (i: number, point: readonly (number | undefined)[]) => {
    sim.fixed[i] = 1
    sim.heldAt.forEach((places, axis) => {
      // A drag without z, or an axis the pointer doesn't give, keeps the node's present
      // coordinate.
      places[i] = point[axis] ?? sim.at[axis]![i]!
    })
  }

  const replaceNodes = ({ keep, positions }: Message<"data">) => {
    // Copies, because nodes may change places: with `keep` [1, 0], writing node 0 would destroy
    // what node 1 still has to read.
    const lists = [...sim.at, ...sim.speed, ...sim.heldAt].map(list => list.slice(0, sim.n))
    const fixed = sim.fixed.slice(0, sim.n)
    const wasPinned = pinned
    sim.reserve(keep.length)
    sim.n = keep.length
    held = 0
    pinned = -1
    // Collected after `reserve`, so the writes go to the arrays in use from now on.
    const current = [...sim.at, ...sim.speed, ...sim.heldAt]
    keep.forEach((old, i) => {
      if (old < 0) {
        place(i, positions, i)
        return
      }
      current.forEach((list, which) => {
        list[i] = lists[which]![old]!
      })
      sim.fixed[i] = fixed[old]!
      // The pin follows its node to the new index. Other fixed nodes are counted afresh, so a held
      // node that was dropped no longer keeps the layout warm.
      if (old === wasPinned) pinned = i
      else if (fixed[old]) held++
    })
  }

  /** Changes the number of axes. All nodes keep their places, and a new axis begins at 0. */
  const changeAxes = (next: ForceSim) => {
    next.reserve(sim.n)
    next.n = sim.n
    next.alpha = sim.alpha
    next.at.forEach((places, axis) => {
      const old = sim.at[axis]
      if (old) places.set(old.subarray(0, sim.n))
    })
    // Swapped only after the copying, which reads the old simulation. The links go to the new one.
    // Its nodes are not held, so the pin and the count begin anew.
    sim = next
    pinned = -1
    held = 0
    sim.setLinks(links, linkCount)
  }

  const confinement = (layout: GraphLayout) => {
    if (layout !== "brain") return null
    // Built on first use and then kept, since each grid cell sums over all filled ones: 189 · 133
    // cells times 6929 is about 174 million steps.
    brainField ??= buildBrainField()
    return new BrainConfinement(brainField, brainConfinementOptions)
  }

  const handlers: { [Type in LayoutWorkerMessage["type"]]: (message: Message<Type>) => void } = {
    data: message => {
      run = message.run
      replaceNodes(message)
      // Makes `addLinks` write from the start, which replaces the old links.
      linkCount = 0
      addLinks(message.links)
      settleTarget()
      if (sim.n === 0) stop()
      else heat(message.alpha)
    },
    add: ({ run: next, positions, links: pairs, alpha }) => {
      run = next
      const first = sim.n
      // Eight numbers on two axes are four nodes. `first` is read before `n` grows, so the new
      // nodes follow the old ones.
      const count = positions.length / sim.axes
      sim.reserve(first + count)
      sim.n += count
      for (let i = 0; i < count; i++) place(first + i, positions, i)
      addLinks(pairs)
      heat(alpha)
    },
    drag: ({ index, x, y, z }) => {
      if (index >= sim.n) return
      // Each pointer move sends another drag, but only the first finds the node free and counts
      // it.
      if (!sim.fixed[index]) held++
      hold(index, [x, y, z])
      sim.alphaTarget = heldAlpha
      heat(heldAlpha)
    },
    release: ({ index }) => {
      if (index >= sim.n || !sim.fixed[index] || index === pinned) return
      sim.fixed[index] = 0
      held = Math.max(0, held - 1)
      if (held === 0) sim.alphaTarget = 0
      schedule()
    },
    pin: ({ index, x, y }) => {
      if (index >= sim.n) return
      // A held node that becomes the pinned one leaves the count. The previous pin is let go, so
      // there is at most one.
      if (sim.fixed[index] && index !== pinned && held > 0) held--
      if (pinned >= 0 && pinned !== index) sim.fixed[pinned] = 0
      pinned = index
      hold(index, [x, y])
      settleTarget()
      schedule()
    },
    shape: ({ layout, alpha }) => {
      const axes = layout === "3d" ? 3 : 2
      if (sim.axes !== axes) changeAxes(axes === 3 ? new ForceSim3D() : new ForceSim2D())
      // Must come after the change of axes, so that the confinement lands on the simulation now in
      // use.
      if (sim instanceof ForceSim2D) sim.confine = confinement(layout)
      if (alpha > 0 && sim.n > 0) heat(alpha)
    },
    theta: ({ theta }) => {
      sim.o = { ...sim.o, theta }
    },
  }
  // TypeScript can't see that the handler found under `message.type` fits this very message, hence
  // the cast.
  return (message: LayoutWorkerMessage): void =>
    (handlers[message.type] as (message: LayoutWorkerMessage) => void)(message)
}
