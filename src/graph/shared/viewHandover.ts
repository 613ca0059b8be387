/**
 * What the flat and the deep graph hand over to each other, so that one can
 * replace the other without a jump.
 */
import type { GraphShape } from "#core/navigation/notes/viewPreferences.ts"

export type FlatLayout = Exclude<GraphShape, "3d">

export interface FlatView {
  /** The point of the graph that is in the middle of the screen. */
  readonly cx: number
  readonly cy: number
  /** How many pixels a unit of the graph takes. */
  readonly scale: number
}

/** The state that a graph leaves for the next one. All places are on a plane with y downward. */
export interface GraphHandoff {
  readonly positions: ReadonlyMap<string, { readonly x: number; readonly y: number }>
  readonly view: FlatView
  readonly selected: string | null
  readonly anchor: string | null
  readonly seen: readonly string[]
}

export interface HandoffSlot {
  current: GraphHandoff | null
}

export const takeHandoff = (slot: HandoffSlot | undefined): GraphHandoff | null => {
  const handoff = slot?.current ?? null
  if (slot) slot.current = null
  return handoff
}

export const smallestScale = 1 / 128
export const largestScale = 8

/** The space around a graph that fits the screen, in pixels. */
const fitMargin = 56

/** The view that shows all points, but never enlarged. `points` holds x and y of each. */
export const fitView = (
  points: ArrayLike<number>,
  width: number,
  height: number,
  margin = fitMargin,
  smallest = smallestScale,
): FlatView => {
  let [left, right, top, bottom] = [Infinity, -Infinity, Infinity, -Infinity]
  for (let i = 0; i < points.length; i += 2) {
    const x = points[i]!
    const y = points[i + 1]!
    if (!Number.isFinite(x) || !Number.isFinite(y)) continue
    if (x < left) left = x
    if (x > right) right = x
    if (y < top) top = y
    if (y > bottom) bottom = y
  }
  if (left > right) return { cx: 0, cy: 0, scale: 1 }
  const room = (size: number) => Math.max(1, size - 2 * margin)
  const fit = Math.min(room(width) / (right - left), room(height) / (bottom - top), 1)
  return { cx: (left + right) / 2, cy: (top + bottom) / 2, scale: Math.max(smallest, fit) }
}

/**
 * The shape to show now, depending on the shape that the user wants and the shape on the screen.
 */
export const resolveShownShape = (
  wanted: GraphShape,
  shown: GraphShape,
  { playing, ready3D }: { readonly playing: boolean; readonly ready3D: boolean },
): GraphShape => {
  if (wanted === "3d") return ready3D ? wanted : shown
  // The deep graph stays until it has flattened itself.
  return shown === "3d" && !playing ? shown : wanted
}
