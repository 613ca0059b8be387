/** Chooses the titles that fit on the screen, the most important ones first, and paints them. */
import { clamp01 } from "#shared/lib/clamp.ts"
import { isRightToLeft } from "#shared/lib/textDirection.ts"
import type { GraphPalette } from "./graphPalette.ts"

/** All lengths are in pixels of the screen. */
export interface LabelCandidate {
  readonly text: string
  /** The middle of the node, and its radius below. */
  readonly x: number
  readonly y: number
  readonly r: number
  /** The width of the text. */
  readonly width: number
  /** The title is placed even if it covers others. */
  readonly forced: boolean
  /** The title is placed even on a node that is too small for other titles. */
  readonly preferred: boolean
  /** The title is drawn on a background of its own. */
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

/** `y` is the upper edge of the text. */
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

/** Expects the most important candidates first. */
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
    // If the title must be shown, no other title may cover its node either.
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

/** Draws in the font of the context. A rim or a background separates each title from the graph. */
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

/** Titles fainter than this can't be read and would only be in the way. */
export const faintestTitle = 0.25

/** How clearly ordinary titles are drawn. From far away they are invisible. */
export const titleClarity = (scale: number): number => Math.sqrt(clamp01(Math.log2(scale) + 1))

/** Whether a local graph is small enough to show all titles that there is room for. */
export const showAllLocalLabels = (nodes: number, scale: number): boolean =>
  nodes <= 150 && scale >= 0.3
