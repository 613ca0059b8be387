/** Draws the rings, beads and dots that mark selected notes. */

type Segment = readonly [x1: number, y1: number, x2: number, y2: number]

/** A dot that travels along a link. `t` is its place on the way, from 0 to 1. */
export interface Bead {
  readonly line: number
  t: number
  readonly speed: number
  readonly radius: number
}

export const makeBeads = (lines: number, random: () => number = Math.random): Bead[] =>
  Array.from({ length: Math.min(320, 8 * lines) }, (_, i) => ({
    line: i % lines,
    t: random(),
    speed: 0.1 + 0.1 * random(),
    radius: 1.8 + random(),
  }))

export const advanceBeads = (beads: readonly Bead[], seconds: number): void => {
  for (const bead of beads) bead.t = (bead.t + bead.speed * seconds) % 1
}

const fillCircle = (context: CanvasRenderingContext2D, x: number, y: number, radius: number) => {
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.fill()
}

const strokeCircle = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  width: number,
  color: string,
) => {
  context.strokeStyle = color
  context.lineWidth = width
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.stroke()
}

/** A null in `lines` stands for a link that isn't on the screen. */
export const drawBeads = (
  context: CanvasRenderingContext2D,
  lines: readonly (Segment | null)[],
  beads: readonly Bead[],
  color: string,
): void => {
  context.fillStyle = color
  for (const { line, t, radius } of beads) {
    const segment = lines[line]
    if (!segment) continue
    const [x1, y1, x2, y2] = segment
    context.globalAlpha = Math.sin(Math.PI * t)
    fillCircle(context, x1 + (x2 - x1) * t, y1 + (y2 - y1) * t, radius)
  }
  context.globalAlpha = 1
}

/** The part of a line between two circles that lies outside of both. */
export const trimSegment = (
  x1: number,
  y1: number,
  r1: number,
  x2: number,
  y2: number,
  r2: number,
): Segment | null => {
  const [dx, dy] = [x2 - x1, y2 - y1]
  const distance = Math.hypot(dx, dy)
  if (distance <= r1 + r2) return null
  const [from, to] = [r1 / distance, 1 - r2 / distance]
  return [x1 + dx * from, y1 + dy * from, x1 + dx * to, y1 + dy * to]
}

export const selectionRingRadius = (radius: number): number => Math.max(radius, 3) + 3

export const anchorRingRadius = (radius: number): number => selectionRingRadius(radius) + 4

/** Draws a ring with a gap between it and the node. */
export const drawSelectionRing = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  color: string,
  background: string,
): void => {
  const ring = selectionRingRadius(radius)
  strokeCircle(context, x, y, (ring + radius) / 2, ring - radius + 1, background)
  strokeCircle(context, x, y, ring, 2, color)
}

export const drawAnchorRing = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  color: string,
  background: string,
): void => {
  const ring = anchorRingRadius(radius)
  strokeCircle(context, x, y, ring - 1, 4, background)
  strokeCircle(context, x, y, ring, 1.25, color)
}

/** Marks a note that the user has looked at by a hole in its middle. */
export const drawSeenDot = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  color: string,
): void => {
  context.fillStyle = color
  fillCircle(context, x, y, Math.max(1.2, radius * 0.5))
}

export const drawCrosshair = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  color: string,
  opacity: number,
): void => {
  context.globalAlpha = opacity
  strokeCircle(context, x, y, 7, 1.5, color)
  context.fillStyle = color
  fillCircle(context, x, y, 1.25)
  context.globalAlpha = 1
}
