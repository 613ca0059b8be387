/*
 * Draws the nodes of a flat layout into the outline of a brain. The path data becomes polygons,
 * and these together become one force field. In each tick, a `ForceSim2D` with this confinement
 * calls `apply` instead of its own pull to the centre. That looks up the force at every node and
 * adds it to the node's speed, leaving the places alone.
 */
import { defaultForceParams } from "./forceParams.ts"
import type { Confinement } from "./forceSim2D.ts"
import { parsePathPolygons } from "./pathPolygons.ts"
import { type BrainField, buildShapeField, shapeFieldForce } from "./shapeField.ts"

/** A brain seen from the side: the large outline, the lobe below it, the stem. */
export const brainOutlinePaths: readonly string[] = [
  "M436 56c-31-2-66 4-96 21-15 1-31 9-44 15-29 2-54 12-76 29-19 6-39 13-56 28-32 19-53 41-63 68-21 7-32 23-32 45-15 13-25 30-27 52-8 17-7 34-2 51-1 6-5 13 0 19-5 11-3 22 2 33 3 0 4 13 8 15 2 29 9 48 18 62 10 16 20 30 36 34 16 32 82 30 162 19 7 11 14 19 21 27 11 23 29 37 51 46 18 16 40 27 81 11 39-2 70-11 80-41 10-1 23-6 44-16 15-3 27-11 38-20 11 8 34 4 57 0 36-2 61-7 73-17 17-5 34-10 47-20 30 10 58 14 81 0 67 7 120-7 134-79 11-12 8-30 3-48 11-18-4-33-19-49-2-21-12-36-27-49 2-14-3-26-23-36-8-24-22-39-39-50 0-25-21-41-52-53-24-29-54-50-89-65-14-11-28-12-42-10-16-20-44-25-82-18-10-7-21-7-31-7-23-2-43-3-60-3-29-6-53-2-76 6z",
  "M551 571c0 6 1 12 7 18 2 34 15 45 33 45 80 51 141 54 187 24 19-11 49-22 51-33 22-11 35-22 47-33 19-16 19-44 11-79-190-6-286 19-336 58z",
  "M518 579c7 28 20 47 41 55 30 14 53 48 77 78 13-7 27-13 38-23L560 553l-42 26z",
]

export const brainConfinementOptions = { strength: 1, areaPerNode: 23_500 } as const

export const buildBrainField = (): BrainField =>
  buildShapeField(brainOutlinePaths.flatMap(parsePathPolygons))

/** Keeps the nodes inside a shape that grows with their number. */
export class BrainConfinement implements Confinement {
  private readonly plate: BrainField
  private readonly pull: number
  private readonly areaPerNode: number
  /**
   * Filled anew for every node, so that a tick creates no objects for the results.
   */
  private readonly at = { x: 0, y: 0 }

  constructor(
    plate: BrainField,
    { strength, areaPerNode }: { readonly strength: number; readonly areaPerNode: number },
  ) {
    this.plate = plate
    // Takes the default centre strength, so a simulation's own `centerStrength` has no effect
    // here.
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
    // The scale grows with the root of the number: 100 nodes give about 1533, and 400 give 3066.
    const size = Math.sqrt(n * this.areaPerNode)
    const pull = this.pull * alpha * size
    for (let i = 0; i < n; i++) {
      // The field is read in its own units, hence the division. `pull` contains `size` to bring
      // the force back to the layout's scale.
      shapeFieldForce(plate, x[i]! / size, y[i]! / size, at)
      vx[i]! += at.x * pull
      vy[i]! += at.y * pull
    }
  }
}
