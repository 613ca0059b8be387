/** What the layout worker does, apart from being a worker: messages in, positions out. */
import { BrainConfinement, brainConfinementOptions, buildBrainField } from "./brainConfinement.ts"
import { heldAlpha, restAlpha, tickInterval } from "./forceParams.ts"
import type { ForceSim } from "./forceSim.ts"
import { ForceSim2D } from "./forceSim2D.ts"
import { ForceSim3D } from "./forceSim3D.ts"
import type { GraphLayout, LayoutWorkerMessage, LayoutWorkerReply } from "./layoutMessages.ts"
import type { BrainField } from "./shapeField.ts"

type Message<Type extends LayoutWorkerMessage["type"]> = Extract<
  LayoutWorkerMessage,
  { readonly type: Type }
>

interface Surroundings {
  readonly post: (reply: LayoutWorkerReply) => void
  /** Answers the function that calls it off. */
  readonly later: (run: () => void, ms: number) => () => void
}

export const createLayoutSession = ({ post, later }: Surroundings) => {
  let sim: ForceSim = new ForceSim2D()
  let run = 0
  let links = new Int32Array(2048)
  let linkCount = 0
  /** How many nodes are held by the pointer; the pinned one isn't among them. */
  let held = 0
  let pinned = -1
  let cancelTick: (() => void) | null = null
  let brainField: BrainField | null = null

  const isWarm = () => sim.alpha > restAlpha || sim.alphaTarget > restAlpha

  const report = (done: boolean) => {
    const { n, axes } = sim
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

  /** The next tick is timed before this one is computed, which keeps the pace steady. */
  const schedule = () => {
    cancelTick ??= later(() => {
      cancelTick = null
      if (sim.n === 0) return
      schedule()
      sim.tick()
      const done = !isWarm()
      if (done) stop()
      report(done)
    }, tickInterval)
  }

  const heat = (alpha: number) => {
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
      const larger = new Int32Array(Math.max(size, 2 * links.length))
      larger.set(links)
      links = larger
    }
    links.set(pairs, 2 * linkCount)
    linkCount = size / 2
    sim.setLinks(links, linkCount)
  }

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
      places[i] = point[axis] ?? sim.at[axis]![i]!
    })
  }

  const replaceNodes = ({ keep, positions }: Message<"data">) => {
    const lists = [...sim.at, ...sim.speed, ...sim.heldAt].map(list => list.slice(0, sim.n))
    const fixed = sim.fixed.slice(0, sim.n)
    const wasPinned = pinned
    sim.reserve(keep.length)
    sim.n = keep.length
    held = 0
    pinned = -1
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
      if (old === wasPinned) pinned = i
      else if (fixed[old]) held++
    })
  }

  /** Everything stays where it is; new depth begins at 0. */
  const changeAxes = (next: ForceSim) => {
    next.reserve(sim.n)
    next.n = sim.n
    next.alpha = sim.alpha
    next.at.forEach((places, axis) => {
      const old = sim.at[axis]
      if (old) places.set(old.subarray(0, sim.n))
    })
    sim = next
    pinned = -1
    held = 0
    sim.setLinks(links, linkCount)
  }

  const confinement = (layout: GraphLayout) => {
    if (layout !== "brain") return null
    brainField ??= buildBrainField()
    return new BrainConfinement(brainField, brainConfinementOptions)
  }

  const handlers: { [Type in LayoutWorkerMessage["type"]]: (message: Message<Type>) => void } = {
    data: message => {
      run = message.run
      replaceNodes(message)
      linkCount = 0
      addLinks(message.links)
      settleTarget()
      if (sim.n === 0) stop()
      else heat(message.alpha)
    },
    add: ({ run: next, positions, links: pairs, alpha }) => {
      run = next
      const first = sim.n
      const count = positions.length / sim.axes
      sim.reserve(first + count)
      sim.n += count
      for (let i = 0; i < count; i++) place(first + i, positions, i)
      addLinks(pairs)
      heat(alpha)
    },
    drag: ({ index, x, y, z }) => {
      if (index >= sim.n) return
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
      if (sim instanceof ForceSim2D) sim.confine = confinement(layout)
      if (alpha > 0 && sim.n > 0) heat(alpha)
    },
    theta: ({ theta }) => {
      sim.o = { ...sim.o, theta }
    },
  }
  return (message: LayoutWorkerMessage): void =>
    (handlers[message.type] as (message: LayoutWorkerMessage) => void)(message)
}
