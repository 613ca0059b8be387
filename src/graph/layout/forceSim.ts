import { ChargeTree } from "./chargeTree.ts"
import { alphaStep, defaultForceParams, type ForceParams } from "./layoutMessages.ts"

/** Must be a power of two. */
const bucketCount = 1 << 17

/**
 * Space is divided into cells as wide as two touching nodes. All cells share a fixed number of buckets.
 * With these steps between columns, rows and layers, no two neighbours of a cell have the same bucket.
 */
const cellSteps = [1, 363, 45_007]

/** The steps from the bucket of a cell to those of the cells around it, and to its own. */
const stepsAround = (axes: number): readonly number[] =>
  cellSteps
    .slice(0, axes)
    .reduce((steps, size) => steps.flatMap(step => [step - size, step, step + size]), [0])

const grown = (old: Float64Array, capacity: number): Float64Array => {
  const larger = new Float64Array(capacity)
  larger.set(old)
  return larger
}

/**
 * The part of the force layout that the flat and the deep graph share. Links pull like
 * springs, and nodes repel each other and keep apart. All data is in flat lists that only
 * grow, so that a tick makes no garbage.
 */
export abstract class ForceSim {
  o: ForceParams
  /** How many nodes and links there are. */
  n = 0
  m = 0
  /** The heat of the layout, which moves towards its target. */
  alpha = 1
  alphaTarget = 0

  /** The positions of all nodes, in one list for each axis. */
  readonly at: Float64Array[]
  readonly speed: Float64Array[]
  readonly heldAt: Float64Array[]
  /** 1 for each node that is held at its place in `heldAt`. */
  fixed = new Uint8Array(0)

  protected source = new Int32Array(0)
  protected target = new Int32Array(0)
  /** How much of a link's correction its target takes. */
  protected bias = new Float64Array(0)
  protected strength = new Float64Array(0)

  /** The first node in each bucket, or -1. */
  protected readonly buckets = new Int32Array(bucketCount)
  protected readonly around: readonly number[]
  /** The next node in the same bucket, or -1. */
  protected next = new Int32Array(0)
  /** Sums up the pushes of distant nodes. */
  protected readonly tree: ChargeTree
  private seed = 1

  constructor(axes: 2 | 3, params: Partial<ForceParams> = {}) {
    this.o = { ...defaultForceParams, ...params }
    const lists = () => Array.from({ length: axes }, () => new Float64Array(0))
    this.at = lists()
    this.speed = lists()
    this.heldAt = lists()
    this.around = stepsAround(axes)
    this.tree = new ChargeTree(axes)
    this.reserve(1024)
  }

  get axes(): 2 | 3 {
    return this.at.length as 2 | 3
  }

  /** Makes room for so many nodes. Existing ones are kept. */
  reserve(nodes: number): void {
    const known = this.fixed.length
    if (nodes <= known) return
    const capacity = Math.max(nodes, 2 * known, 1024)
    for (const lists of [this.at, this.speed, this.heldAt]) {
      lists.forEach((list, axis) => {
        lists[axis] = grown(list, capacity)
      })
    }
    const fixed = new Uint8Array(capacity)
    fixed.set(this.fixed)
    this.fixed = fixed
    this.next = new Int32Array(capacity)
    this.tree.reserve(capacity)
  }

  /** Sets `count` links. `pairs` holds the two ends of each. */
  setLinks(pairs: Int32Array, count: number): void {
    if (count > this.source.length) {
      const capacity = Math.max(count, 2 * this.source.length)
      this.source = new Int32Array(capacity)
      this.target = new Int32Array(capacity)
      this.bias = new Float64Array(capacity)
      this.strength = new Float64Array(capacity)
    }
    this.m = count
    const { source, target, bias, strength } = this
    const degree = new Int32Array(this.n)
    for (let i = 0; i < count; i++) {
      source[i] = pairs[2 * i]!
      target[i] = pairs[2 * i + 1]!
      degree[source[i]!]!++
      degree[target[i]!]!++
    }
    for (let i = 0; i < count; i++) {
      const [from, to] = [degree[source[i]!]!, degree[target[i]!]!]
      bias[i] = from / (from + to)
      strength[i] = this.o.linkStrength / Math.min(from, to)
    }
  }

  /** A tiny push for nodes at the same place. Every new layout gets the same pushes. */
  protected jiggle(): number {
    this.seed = (Math.imul(1664525, this.seed) + 1013904223) >>> 0
    return (this.seed / 2 ** 32 - 0.5) * 1e-6
  }

  tick(): void {
    this.alpha += (this.alphaTarget - this.alpha) * alphaStep
    this.center()
    this.pullLinks()
    if (this.n > 1) {
      this.repel()
      this.sortIntoBuckets()
      this.collide()
    }
    this.move()
  }

  protected center(): void {
    const pull = this.o.centerStrength * this.alpha
    this.at.forEach((at, axis) => {
      const speed = this.speed[axis]!
      for (let i = 0; i < this.n; i++) speed[i]! -= at[i]! * pull
    })
  }

  protected abstract pullLinks(): void
  protected abstract repel(): void
  /** Pushes nodes apart that would overlap after this tick. */
  protected abstract collide(): void

  /** The distance at which two nodes touch. */
  protected get contact(): number {
    return 2 * this.o.collideRadius
  }

  protected bucket(x: number, y: number, z = 0): number {
    const { contact } = this
    const [, row, layer] = cellSteps as [number, number, number]
    const cell = Math.floor(x / contact) + Math.floor(y / contact) * row
    return (cell + Math.floor(z / contact) * layer) & (bucketCount - 1)
  }

  /** The first node in a bucket. Distant cells may share one, so callers have to compare distances. */
  protected firstInBucket(bucket: number): number {
    return this.buckets[bucket & (bucketCount - 1)]!
  }

  /** Sorts the nodes by their places after this tick. */
  private sortIntoBuckets(): void {
    const { n, buckets, next } = this
    const [x, y, z] = this.at as [Float64Array, Float64Array, Float64Array?]
    const [vx, vy, vz] = this.speed as [Float64Array, Float64Array, Float64Array?]
    buckets.fill(-1)
    // Runs backwards, so that the nodes of each bucket are in order.
    for (let i = n - 1; i >= 0; i--) {
      const depth = z && vz ? z[i]! + vz[i]! : 0
      const bucket = this.bucket(x[i]! + vx[i]!, y[i]! + vy[i]!, depth)
      next[i] = buckets[bucket]!
      buckets[bucket] = i
    }
  }

  private move(): void {
    const { n, fixed } = this
    const decay = this.o.velocityDecay
    this.at.forEach((at, axis) => {
      const speed = this.speed[axis]!
      const heldAt = this.heldAt[axis]!
      for (let i = 0; i < n; i++) {
        if (fixed[i]) {
          at[i] = heldAt[i]!
          speed[i] = 0
        } else at[i]! += speed[i]! *= decay
      }
    })
  }
}
