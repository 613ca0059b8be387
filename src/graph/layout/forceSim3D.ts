/*
 * Computes the forces of the deep graph over three axes. There is no confinement here, so the base
 * class's pull to the centre applies. `repel` builds the tree from the current places and walks it
 * once for each node, while `collide` relies on the buckets that the base class fills right
 * before. The forces only change speeds, which the base class turns into movement at the end of a
 * tick.
 */
import { ForceSim } from "./forceSim.ts"
import type { ForceParams } from "./layoutMessages.ts"

type Numbers = Float64Array

/** Makes up for the repulsion, which falls faster than on a plane. */
const repelScale = 2500

/** The force layout in space. */
export class ForceSim3D extends ForceSim {
  constructor(params?: Partial<ForceParams>) {
    super(3, params)
  }

  private get vectors() {
    return [...this.at, ...this.speed] as [Numbers, Numbers, Numbers, Numbers, Numbers, Numbers]
  }

  protected override pullLinks(): void {
    const { o, m, alpha, source, target, bias, strength } = this
    const [x, y, z, vx, vy, vz] = this.vectors
    for (let i = 0; i < m; i++) {
      const [s, t] = [source[i]!, target[i]!]
      const dx = x[t]! + vx[t]! - (x[s]! + vx[s]!) || this.jiggle()
      const dy = y[t]! + vy[t]! - (y[s]! + vy[s]!) || this.jiggle()
      const dz = z[t]! + vz[t]! - (z[s]! + vz[s]!) || this.jiggle()
      const length = Math.sqrt(dx * dx + dy * dy + dz * dz)
      const pull = ((length - o.linkDistance) / length) * alpha * strength[i]!
      // `bias` divides the correction, and the source gets the rest. Speeds change at once, so
      // later links already see the result.
      const toTarget = pull * bias[i]!
      const toSource = pull - toTarget
      vx[t]! -= dx * toTarget
      vy[t]! -= dy * toTarget
      vz[t]! -= dz * toTarget
      vx[s]! += dx * toSource
      vy[s]! += dy * toSource
      vz[s]! += dz * toSource
    }
  }

  /** The force falls with the square of the distance. */
  protected override repel(): void {
    const { o, n, tree } = this
    const [x, y, z, vx, vy, vz] = this.vectors
    tree.build(this.at, n, o.theta)
    const { cells, count, behind, leaf, chain, order } = tree
    const nearest = o.distanceMin * o.distanceMin
    // Negative, since the differences point from the node to the cell. With the scale of 2500, a
    // single node pushes as hard as on a plane at a distance of 2500, and harder when nearer.
    const push = -o.repelStrength * this.alpha * repelScale
    for (let turn = 0; turn < n; turn++) {
      const i = order[turn]!
      const [px, py, pz] = [x[i]!, y[i]!, z[i]!]
      let [fx, fy, fz] = [0, 0, 0]
      for (let cell = 0; cell < count; ) {
        const from = 5 * cell
        let dx = cells[from]! - px
        let dy = cells[from + 1]! - py
        let dz = cells[from + 2]! - pz
        let squared = dx * dx + dy * dy + dz * dz
        if (cells[from + 4]! >= squared) {
          cell++
          continue
        }
        let charge = cells[from + 3]!
        const node = leaf[cell]!
        // Has to come before the `continue` below, or the walk would stay at this cell forever.
        cell = behind[cell]!
        if (node >= 0) {
          if (chain[node]! < 0) {
            if (node === i) continue
          } else for (let j = node; j >= 0; j = chain[j]!) if (j === i) charge--
          // Nodes at one place would otherwise get NaN as their force. The tiny differences also
          // give them a direction in which to part.
          if (dx === 0) squared += (dx = this.jiggle()) ** 2
          if (dy === 0) squared += (dy = this.jiggle()) ** 2
          if (dz === 0) squared += (dz = this.jiggle()) ** 2
        }
        // Softens the push at close range. With a minimum of 30, a node at 7.5 has its 56.25
        // raised to 225 and pushes with 1/450, twice as hard as at 30 instead of 16 times.
        if (squared < nearest) squared = Math.sqrt(nearest * squared)
        const force = charge / (squared * Math.sqrt(squared))
        fx += dx * force
        fy += dy * force
        fz += dz * force
      }
      vx[i]! += fx * push
      vy[i]! += fy * push
      vz[i]! += fz * push
    }
  }

  protected override collide(): void {
    const { o, n, next, contact, around } = this
    const [x, y, z, vx, vy, vz] = this.vectors
    for (let i = 0; i < n; i++) {
      const px = x[i]! + vx[i]!
      const py = y[i]! + vy[i]!
      const pz = z[i]! + vz[i]!
      const bucket = this.bucket(px, py, pz)
      for (let turn = 0; turn < around.length; turn++) {
        for (let j = this.firstInBucket(bucket + around[turn]!); j >= 0; j = next[j]!) {
          if (j <= i) continue
          let dx = px - (x[j]! + vx[j]!)
          let dy = py - (y[j]! + vy[j]!)
          let dz = pz - (z[j]! + vz[j]!)
          let squared = dx * dx + dy * dy + dz * dz
          if (squared >= contact * contact) continue
          if (dx === 0) squared += (dx = this.jiggle()) ** 2
          if (dy === 0) squared += (dy = this.jiggle()) ** 2
          if (dz === 0) squared += (dz = this.jiggle()) ** 2
          const distance = Math.sqrt(squared)
          // Each node takes half. With a contact of 120, a distance of 100 and a strength of 1,
          // the factor is 0.1, so both get a speed of 10. Heat plays no part, so nodes part even
          // in a cooled layout.
          const push = (((contact - distance) / distance) * o.collideStrength) / 2
          vx[i]! += dx * push
          vy[i]! += dy * push
          vz[i]! += dz * push
          vx[j]! -= dx * push
          vy[j]! -= dy * push
          vz[j]! -= dz * push
        }
      }
    }
  }
}
