/** Reads outlines drawn as SVG paths, and tells what lies inside them. */

type Point = readonly [x: number, y: number]
type Polygon = readonly Point[]

/** A point is inside when it is inside any of the polygons. */
export type Shape = readonly Polygon[]

const curveSteps = 8

/** Knows moves, lines, cubic curves and closing, absolute and relative. */
export const parsePathPolygons = (path: string): Shape => {
  // Numbers may follow each other without a separator: "c-31-2" gives "c", "-31" and "-2".
  const tokens = path.match(/[a-z]|-?\d*\.?\d+(?:e-?\d+)?/gi) ?? []
  const shape: Polygon[] = []
  let polygon: Point[] = []
  let [start, current]: [Point, Point] = [
    [0, 0],
    [0, 0],
  ]
  let command = ""
  let next = 0
  const finish = () => {
    if (polygon.length > 0) shape.push(polygon)
    polygon = []
  }
  const take = (): Point => {
    const [x, y] = [Number(tokens[next++]), Number(tokens[next++])]
    // Relative pairs count from `current`, which moves only after a whole command. All three
    // points of a relative curve are thus measured from its beginning.
    return command === command.toLowerCase() ? [current[0] + x, current[1] + y] : [x, y]
  }
  while (next < tokens.length) {
    // Without a new letter the last command goes on, so one "c" can be followed by many curves.
    if (/[a-z]/i.test(tokens[next]!)) command = tokens[next++]!
    const kind = command.toUpperCase()
    if (kind === "Z") {
      finish()
      current = start
    } else if (kind === "M") {
      finish()
      start = current = take()
      polygon.push(current)
      // Further pairs are lines.
      command = command === "M" ? "L" : "l"
    } else if (kind === "L") {
      current = take()
      polygon.push(current)
    } else if (kind === "C") {
      const [from, first, second, to] = [current, take(), take(), take()]
      // Begins at 1, since the polygon already contains the start of the curve. Halfway, at t =
      // 0.5, the four points weigh 1/8, 3/8, 3/8 and 1/8.
      for (let step = 1; step <= curveSteps; step++) {
        const t = step / curveSteps
        const s = 1 - t
        const mix = (axis: 0 | 1) =>
          s * s * s * from[axis] +
          3 * s * s * t * first[axis] +
          3 * s * t * t * second[axis] +
          t * t * t * to[axis]
        polygon.push([mix(0), mix(1)])
      }
      current = to
    } else throw new Error(`不认识的路径命令：${command}`)
  }
  finish()
  return shape
}

/** By the even-odd rule. */
const pointInPolygon = (polygon: Polygon, x: number, y: number): boolean => {
  let isIn = false
  // Starting from the last point closes the polygon.
  let from = polygon.at(-1)
  for (const to of polygon) {
    const [ax, ay] = from!
    const [bx, by] = to
    // The first test skips level edges, so `by - ay` is never 0 in the division. It also counts a
    // corner shared by a rising pair of edges only once.
    if (ay > y !== by > y && x < ax + ((bx - ax) * (y - ay)) / (by - ay)) isIn = !isIn
    from = to
  }
  return isIn
}

export const insideShape = (shape: Shape, x: number, y: number): boolean =>
  shape.some(polygon => pointInPolygon(polygon, x, y))
