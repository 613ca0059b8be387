/*
 * Computes the forces of the flat graph for the steps of a tick in `ForceSim`. These run as
 * `center`, `pullLinks`, `repel` and `collide`, and change only speeds; the base class moves the
 * nodes at the end. Links and collisions look at where nodes would be with the speeds so far, so
 * the order matters, while repulsion uses the current places.
 */
import { ForceSim } from "./forceSim.ts"
import type { ForceParams } from "./layoutMessages.ts"

type Numbers = Float64Array

/** Keeps the nodes together by other forces than a pull to the centre. */
export interface Confinement {
  apply(n: number, x: Numbers, y: Numbers, vx: Numbers, vy: Numbers, alpha: number): void
}

/** The force layout on a plane. */
export class ForceSim2D extends ForceSim {
  confine: Confinement | null = null

  constructor(params?: Partial<ForceParams>) {
    super(2, params)
  }

  /**
   * Read anew for each step, because `reserve` replaces the lists.
   */
  private get vectors() {
    return [...this.at, ...this.speed] as [Numbers, Numbers, Numbers, Numbers]
  }

  protected override center(): void {
    if (this.confine) this.confine.apply(this.n, ...this.vectors, this.alpha)
    else super.center()
  }

  protected override pullLinks(): void {
    const { o, m, alpha, source, target, bias, strength } = this
    const [x, y, vx, vy] = this.vectors
    for (let i = 0; i < m; i++) {
      const [s, t] = [source[i]!, target[i]!]
      let dx = x[t]! + vx[t]! - (x[s]! + vx[s]!) || this.jiggle()
      let dy = y[t]! + vy[t]! - (y[s]! + vy[s]!) || this.jiggle()
      const length = Math.sqrt(dx * dx + dy * dy)
      // Positive for a link that is too long: at twice `linkDistance` it is half of the heat times
      // the strength.
      const pull = ((length - o.linkDistance) / length) * alpha * strength[i]!
      dx *= pull
      dy *= pull
      // The node with more links moves less: with three at the source and one at the target, the
      // target takes 3/4.
      const share = bias[i]!
      vx[t]! -= dx * share
      vy[t]! -= dy * share
      vx[s]! += dx * (1 - share)
      vy[s]! += dy * (1 - share)
    }
  }

  /** The force falls with the distance. */
  protected override repel(): void {
    const { o, n, tree } = this
    const [x, y, vx, vy] = this.vectors
    tree.build(this.at, n, o.theta)
    const { cells, count, behind, leaf, chain, order } = tree
    const nearest = o.distanceMin * o.distanceMin
    const push = -o.repelStrength * this.alpha
    for (let turn = 0; turn < n; turn++) {
      const i = order[turn]!
      const [px, py] = [x[i]!, y[i]!]
      let [fx, fy] = [0, 0]
      for (let cell = 0; cell < count; ) {
        const from = 4 * cell
        let dx = cells[from]! - px
        let dy = cells[from + 1]! - py
        let squared = dx * dx + dy * dy
        // Too near to count as one, so the walk goes on to the first cell inside. With a `theta`
        // of 0.5, a cell 200 wide is opened by nodes within 400. Leaves hold -1 and are never
        // opened.
        if (cells[from + 3]! >= squared) {
          cell++
          continue
        }
        let charge = cells[from + 2]!
        const node = leaf[cell]!
        cell = behind[cell]!
        if (node >= 0) {
          // A node mustn't push itself: alone in its leaf it is skipped, and in a shared leaf it
          // is taken off the charge.
          if (chain[node]! < 0) {
            if (node === i) continue
          } else for (let j = node; j >= 0; j = chain[j]!) if (j === i) charge--
          if (dx === 0) squared += (dx = this.jiggle()) ** 2
          if (dy === 0) squared += (dy = this.jiggle()) ** 2
        }
        // Limits the push at close range. With a minimum of 30 and a distance of 10, 100 becomes
        // 300, and 10 / 300 is the same push as 30 / 900.
        if (squared < nearest) squared = Math.sqrt(nearest * squared)
        const force = charge / squared
        fx += dx * force
        fy += dy * force
      }
      vx[i]! += fx * push
      vy[i]! += fy * push
    }
  }

  protected override collide(): void {
    const { o, n, next, contact, around } = this
    const [x, y, vx, vy] = this.vectors
    for (let i = 0; i < n; i++) {
      const px = x[i]! + vx[i]!
      const py = y[i]! + vy[i]!
      const bucket = this.bucket(px, py)
      for (let turn = 0; turn < around.length; turn++) {
        for (let j = this.firstInBucket(bucket + around[turn]!); j >= 0; j = next[j]!) {
          // Handles each pair once and leaves out the node itself.
          if (j <= i) continue
          let dx = px - (x[j]! + vx[j]!)
          let dy = py - (y[j]! + vy[j]!)
          let squared = dx * dx + dy * dy
          if (squared >= contact * contact) continue
          if (dx === 0) squared += (dx = this.jiggle()) ** 2
          if (dy === 0) squared += (dy = this.jiggle()) ** 2
          const distance = Math.sqrt(squared)
          const push = (((contact - distance) / distance) * o.collideStrength) / 2
          vx[i]! += dx * push
          vy[i]! += dy * push
          vx[j]! -= dx * push
          vy[j]! -= dy * push
        }
      }
    }
  }
}
