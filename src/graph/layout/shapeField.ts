/** A field of forces that spreads nodes evenly over any shape. It is computed once, on a grid. */

// Reads outlines that are written as SVG paths, and finds out which points are inside

type Point = readonly [x: number, y: number]
type Polygon = readonly Point[]

/** The union of several polygons. */
type Shape = readonly Polygon[]

const curveSteps = 8

/** Reads a path with moves, lines, cubic curves and closing, in absolute and relative form. */
export const parsePathPolygons = (path: string): Shape => {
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
    return command === command.toLowerCase() ? [current[0] + x, current[1] + y] : [x, y]
  }
  while (next < tokens.length) {
    if (/[a-z]/i.test(tokens[next]!)) command = tokens[next++]!
    const kind = command.toUpperCase()
    if (kind === "Z") {
      finish()
      current = start
    } else if (kind === "M") {
      finish()
      start = current = take()
      polygon.push(current)
      // Further pairs of numbers after a move are lines.
      command = command === "M" ? "L" : "l"
    } else if (kind === "L") {
      current = take()
      polygon.push(current)
    } else if (kind === "C") {
      const [from, first, second, to] = [current, take(), take(), take()]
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

/** Uses the even-odd rule. */
const pointInPolygon = (polygon: Polygon, x: number, y: number): boolean => {
  let isIn = false
  let from = polygon.at(-1)
  for (const to of polygon) {
    const [ax, ay] = from!
    const [bx, by] = to
    if (ay > y !== by > y && x < ax + ((bx - ax) * (y - ay)) / (by - ay)) isIn = !isIn
    from = to
  }
  return isIn
}

const insideShape = (shape: Shape, x: number, y: number): boolean =>
  shape.some(polygon => pointInPolygon(polygon, x, y))

/** The field in units in which the shape has an area of 1 and its centre is at the origin. */
export interface BrainField {
  readonly cols: number
  readonly rows: number
  readonly cell: number
  /** The corner of the grid. */
  readonly x0: number
  readonly y0: number
  /** The force at the middle of each cell. */
  readonly fx: Float32Array
  readonly fy: Float32Array
  /** The distance of each cell from the shape. 0 inside. */
  readonly outside: Float32Array
  /** The radius of a disc with the same area as the shape. */
  readonly radius: number
}

/** The cells inside the shape, and the average of their centres. */
const fillRaster = (
  shape: Shape,
  cols: number,
  rows: number,
  left: number,
  top: number,
  step: number,
) => {
  const filled: number[] = []
  let [sumX, sumY] = [0, 0]
  for (let cell = 0; cell < cols * rows; cell++) {
    const x = left + ((cell % cols) + 0.5) * step
    const y = top + (Math.floor(cell / cols) + 0.5) * step
    if (!insideShape(shape, x, y)) continue
    filled.push(cell)
    sumX += x
    sumY += y
  }
  return { filled, centerX: sumX / filled.length, centerY: sumY / filled.length }
}

/** The distance of each cell to the nearest filled one, counted in cells. */
const distances = (filled: readonly number[], cols: number, rows: number): Float32Array => {
  const outside = new Float32Array(cols * rows)
  const source = new Int32Array(cols * rows).fill(-1)
  const queue = [...filled]
  for (const cell of filled) source[cell] = cell
  for (const cell of queue) {
    const from = source[cell]!
    const [column, row] = [cell % cols, Math.floor(cell / cols)]
    for (let y = Math.max(0, row - 1); y <= Math.min(rows - 1, row + 1); y++) {
      for (let x = Math.max(0, column - 1); x <= Math.min(cols - 1, column + 1); x++) {
        const next = y * cols + x
        if (source[next] !== -1) continue
        source[next] = from
        outside[next] = Math.hypot(x - (from % cols), y - Math.floor(from / cols))
        queue.push(next)
      }
    }
  }
  return outside
}

export const buildShapeField = (
  shape: Shape,
  { step = 8, margin = 0.3 }: { readonly step?: number; readonly margin?: number } = {},
): BrainField => {
  const isEmpty = new Error("外形是空的")
  const points = shape.flat()
  if (points.length === 0) throw isEmpty
  const span = (axis: 0 | 1) => {
    const values = points.map(point => point[axis])
    const [low, high] = [Math.min(...values), Math.max(...values)]
    const room = margin * (high - low)
    return { from: low - room, count: Math.ceil((high - low + 2 * room) / step) }
  }
  const [across, down] = [span(0), span(1)]
  const [cols, rows] = [across.count, down.count]
  const { filled, centerX, centerY } = fillRaster(shape, cols, rows, across.from, down.from, step)
  if (filled.length === 0) throw isEmpty

  const scale = 1 / Math.sqrt(filled.length * step * step)
  const cell = step * scale
  const [x0, y0] = [(across.from - centerX) * scale, (down.from - centerY) * scale]
  // Every filled cell attracts. Inside the shape these forces cancel each other out.
  const [fx, fy] = [new Float32Array(cols * rows), new Float32Array(cols * rows)]
  const [filledX, filledY] = [
    Int32Array.from(filled, at => at % cols),
    Int32Array.from(filled, at => Math.floor(at / cols)),
  ]
  for (let at = 0; at < cols * rows; at++) {
    const [column, row] = [at % cols, Math.floor(at / cols)]
    let [sumX, sumY] = [0, 0]
    for (let i = 0; i < filled.length; i++) {
      const [dx, dy] = [filledX[i]! - column, filledY[i]! - row]
      const squared = dx * dx + dy * dy
      if (squared === 0) continue
      sumX += dx / squared
      sumY += dy / squared
    }
    fx[at] = sumX / cell / filled.length
    fy[at] = sumY / cell / filled.length
  }
  const outside = distances(filled, cols, rows).map(distance => distance * cell)
  return { cols, rows, cell, x0, y0, fx, fy, outside, radius: Math.sqrt(1 / Math.PI) }
}

/**
 * Writes the force at a point into `out`. A new record for every node and tick
 * would make too much garbage.
 */
export const shapeFieldForce = (
  field: BrainField,
  x: number,
  y: number,
  out: { x: number; y: number },
): void => {
  const { cols, rows, cell, radius } = field
  const column = (x - field.x0) / cell
  const row = (y - field.y0) / cell
  let outside: number
  if (column >= 0.5 && row >= 0.5 && column <= cols - 0.5 && row <= rows - 0.5) {
    const left = Math.min(column - 0.5, cols - 1.001)
    const top = Math.min(row - 0.5, rows - 1.001)
    const [a, b] = [left % 1, top % 1]
    const at = Math.floor(top) * cols + Math.floor(left)
    const between = (values: Float32Array) =>
      (values[at]! * (1 - a) + values[at + 1]! * a) * (1 - b) +
      (values[at + cols]! * (1 - a) + values[at + cols + 1]! * a) * b
    out.x = between(field.fx)
    out.y = between(field.fy)
    outside = between(field.outside)
  } else {
    const squared = x * x + y * y || 1e-12
    out.x = -x / squared
    out.y = -y / squared
    outside = Math.max(0, Math.sqrt(squared) - radius)
  }
  if (outside > 0) {
    const pull = (1 + outside / radius) ** 2
    out.x *= pull
    out.y *= pull
  }
}
