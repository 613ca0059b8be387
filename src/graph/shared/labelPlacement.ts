/** Chooses which titles fit on the screen, the most important first, and paints them. */
import { clamp01 } from "#shared/lib/clamp.ts"
import { isRightToLeft } from "#shared/lib/textDirection.ts"
import type { GraphPalette } from "./graphPalette.ts"

/** In pixels of the screen. */
export interface LabelCandidate {
  readonly text: string
  /** The middle of the node and its radius. */
  readonly x: number
  readonly y: number
  readonly r: number
  /** Of the text. */
  readonly width: number
  /** Placed in any case. */
  readonly forced: boolean
  /** Also on nodes that are too small for others to have one. */
  readonly preferred: boolean
  /** On a plate of its own. */
  readonly strong: boolean
  readonly dim: boolean
  readonly alpha?: number
}

export interface LabelOptions {
  readonly width: number
  readonly height: number
  readonly minRadius: number
  readonly limit: number
}

/** Its `y` is the upper edge of the text. */
type PlacedLabel = Pick<LabelCandidate, "text" | "x" | "y" | "width" | "strong" | "dim" | "alpha">

interface Box {
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
}

const lineHeight = 16
const gap = 3
const bucketSize = 64

const overlap = (a: Box, b: Box): boolean =>
  a.left < b.right && a.right > b.left && a.top < b.bottom && a.bottom > b.top

/** The squares of the screen that the box touches. */
const bucketsOf = ({ left, right, top, bottom }: Box): number[] => {
  const keys: number[] = []
  for (let column = Math.floor(left / bucketSize); column <= right / bucketSize; column++) {
    for (let row = Math.floor(top / bucketSize); row <= bottom / bucketSize; row++) {
      keys.push(column * 100_003 + row)
    }
  }
  return keys
}

/** The candidates come in the order of their importance. */
export const placeLabels = <Candidate extends LabelCandidate>(
  candidates: Iterable<Candidate>,
  { width, height, minRadius, limit }: LabelOptions,
): Candidate[] => {
  const taken = new Map<number, Box[]>()
  const placed: Candidate[] = []
  for (const candidate of candidates) {
    const { text, x, y, r, forced, preferred } = candidate
    if (!text) continue
    if (!forced && (placed.length >= limit || (!preferred && r < minRadius))) continue
    const reach = candidate.width / 2 + gap
    const top = y + r + gap
    // Nothing lies over a node whose title is a must, either.
    const upper = forced ? y - r : top
    const box = { left: x - reach, right: x + reach, top: upper, bottom: top + lineHeight }
    if (box.right < 0 || box.left > width || box.bottom < 0 || top > height) continue
    const buckets = bucketsOf(box)
    const isBlocked = () => buckets.some(key => taken.get(key)?.some(other => overlap(box, other)))
    if (!forced && isBlocked()) continue
    for (const key of buckets) {
      const boxes = taken.get(key)
      if (boxes) boxes.push(box)
      else taken.set(key, [box])
    }
    placed.push({ ...candidate, y: top })
  }
  return placed
}

/** In the font that the context has, each on a rim or a plate that keeps it apart from the graph. */
export const drawLabels = (
  context: CanvasRenderingContext2D,
  labels: readonly PlacedLabel[],
  palette: GraphPalette,
): void => {
  context.textAlign = "center"
  context.textBaseline = "middle"
  context.lineJoin = "round"
  context.lineWidth = 3
  context.strokeStyle = palette.background
  for (const isStrong of [false, true]) {
    for (const { text, x, y, width, strong, dim, alpha = 1 } of labels) {
      if (strong !== isStrong) continue
      context.globalAlpha = alpha
      context.direction = isRightToLeft(text) ? "rtl" : "ltr"
      if (strong) {
        context.fillStyle = palette.background
        context.beginPath()
        context.roundRect(x - width / 2 - 5, y - 1, width + 10, 18, 4)
        context.fill()
      } else context.strokeText(text, x, y + lineHeight / 2)
      context.fillStyle = dim ? palette.labelDim : palette.label
      context.fillText(text, x, y + lineHeight / 2)
    }
  }
  context.globalAlpha = 1
}

/** Fainter titles couldn't be made out, only be in the way. */
export const faintestTitle = 0.25

/** How clearly titles show that nobody asked for: from afar not at all. */
export const titleClarity = (scale: number): number => Math.sqrt(clamp01(Math.log2(scale) + 1))

/** A small local graph names all of its notes that there is room for, whichever one is looked at. */
export const showAllLocalLabels = (nodes: number, scale: number): boolean =>
  nodes <= 150 && scale >= 0.3
