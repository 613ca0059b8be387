/** Chooses first places for notes that no saved layout contains. */
import { unitHash } from "./neighbourMotion.ts"

interface Point {
  readonly x: number
  readonly y: number
}

interface SpacePoint extends Point {
  readonly z: number
}

type Random = () => number

const mean = (values: readonly number[]): number =>
  values.reduce((sum, value) => sum + value, 0) / values.length

/** The area for this many new nodes. */
const roomFor = (count: number): number => 3600 * count

/**
 * Places new nodes beside their neighbours, or around the layout, whose radius is given. `neighbours`
 * holds those neighbours of each new node that have a place.
 */
export const placeNewNodes = (
  neighbours: readonly (readonly Point[])[],
  radius: number,
  random: Random = Math.random,
): Point[] => {
  const room = roomFor(neighbours.length)
  const width = Math.sqrt(room / Math.PI + radius * radius) - radius
  const spread = () => (random() - 0.5) * Math.sqrt(room)
  return neighbours.map(near => {
    if (near.length > 0) {
      return {
        x: mean(near.map(({ x }) => x)) + spread(),
        y: mean(near.map(({ y }) => y)) + spread(),
      }
    }
    const angle = 2 * Math.PI * random()
    const distance = radius + Math.sqrt(random()) * width
    return { x: distance * Math.cos(angle), y: distance * Math.sin(angle) }
  })
}

export const placeNewNodes3D = (
  neighbours: readonly (readonly SpacePoint[])[],
  radius: number,
  random: Random = Math.random,
): SpacePoint[] => {
  const spread = Math.sqrt(roomFor(neighbours.length))
  return placeNewNodes(neighbours, radius, random).map(({ x, y }, i) => {
    const near = neighbours[i]!
    if (near.length > 0)
      return { x, y, z: mean(near.map(({ z }) => z)) + (random() - 0.5) * spread }
    const distance = Math.hypot(x, y)
    const height = 2 * random() - 1
    const angle = 2 * Math.PI * random()
    const across = Math.sqrt(1 - height * height) * distance
    return { x: across * Math.cos(angle), y: across * Math.sin(angle), z: height * distance }
  })
}

/** A node farther away than this on any axis is lost. */
export const farthestPlace = 1e6

const isOutlierPoint = ({ x, y, z = 0 }: Point & { readonly z?: number }): boolean =>
  Math.max(Math.abs(x), Math.abs(y), Math.abs(z)) > farthestPlace

/** Whether the layout has flown apart and should begin anew. */
export const hasOutliers = (positions: ReadonlyMap<string, Point>): boolean =>
  [...positions.values()].filter(isOutlierPoint).length > positions.size * 0.01

/** Makes a ball from the flat layout, which is always the same one. In space, y points up. */
export const liftTo3D = (positions: ReadonlyMap<string, Point>): Map<string, SpacePoint> => {
  let radius = 0
  for (const point of positions.values()) {
    if (!isOutlierPoint(point)) radius = Math.max(radius, Math.hypot(point.x, point.y))
  }
  return new Map(
    [...positions].map(([id, { x, y }]) => {
      const depth = Math.sqrt(Math.max(0, radius * radius - x * x - y * y))
      return [id, { x, y: -y, z: (2 * unitHash(id) - 1) * depth }]
    }),
  )
}
