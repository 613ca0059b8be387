/** Stores the places of the graph's notes on this device. */
import { storedText } from "#data/prefs/localValues.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { GraphLayout } from "../layout/layoutMessages.ts"

export interface SavedPoint {
  readonly x: number
  readonly y: number
  readonly z?: number
}

interface SavedLayout {
  readonly positions: ReadonlyMap<string, SavedPoint>
  /** The heat of the layout when it was saved. 0 if it was at rest. */
  readonly alpha: number
  /** The law of repulsion that made the layout, for layouts in space. */
  readonly law?: number
}

const key = "plenk-os:graph-positions"

const graphPositionStores = {
  classic: storedText(key),
  brain: storedText(`${key}:brain`),
  "3d": storedText(`${key}:3d`),
} as const satisfies Readonly<Record<GraphLayout, unknown>>

/** The keys of the brain layout before 24 December 2026. The second one was written but never read. */
const legacyBrainStores = [storedText(`${key}:brain1`), storedText(`${key}:brain2`)] as const

const version = 4

/** Repulsion that falls with the square of the distance. */
export const squareLaw = 2

const parsePoint = (value: unknown): SavedPoint | null => {
  const [x, y, z] = Array.isArray(value) ? value : []
  if (!Number.isFinite(x) || !Number.isFinite(y)) return null
  return Number.isFinite(z) ? { x, y, z } : { x, y }
}

export const parseSavedPositions = (text: string | null): SavedLayout => {
  const record = parseJsonText(text)
  if (!isRecord(record) || record.v !== version || !isRecord(record.p)) {
    return { positions: new Map(), alpha: 0 }
  }
  const { p, a, l } = record
  const positions = new Map<string, SavedPoint>()
  for (const [id, value] of Object.entries(p)) {
    const point = parsePoint(value)
    if (point) positions.set(id, point)
  }
  const alpha = typeof a === "number" && a > 0 && a <= 1 ? a : 0
  return { positions, alpha, ...(typeof l === "number" && { law: l }) }
}

export const loadGraphPositions = (layout: GraphLayout = "classic"): SavedLayout => {
  const stored = graphPositionStores[layout].tryRead()
  const isOlder = stored.ok && stored.text === null && layout === "brain"
  return parseSavedPositions(isOlder ? legacyBrainStores[0].read() : stored.ok ? stored.text : null)
}

export const saveGraphPositions = (
  entries: Iterable<readonly [id: string, point: SavedPoint]>,
  alpha = 0,
  layout: GraphLayout = "classic",
): void => {
  const p: Record<string, readonly number[]> = {}
  for (const [id, { x, y, z }] of entries) {
    if (!Number.isFinite(x) || !Number.isFinite(y)) continue
    const hasDepth = z !== undefined && Number.isFinite(z)
    p[id] = (hasDepth ? [x, y, z] : [x, y]).map(Math.round)
  }
  if (layout === "brain" && !legacyBrainStores.every(store => store.remove())) return
  const record = {
    v: version,
    p,
    ...(alpha > 0 && { a: Math.round(alpha * 1000) / 1000 }),
    ...(layout === "3d" && { l: squareLaw }),
  }
  graphPositionStores[layout].write(JSON.stringify(record))
}

// Graphs of one note remember their places only until the page closes

type FlatPositions = ReadonlyMap<string, { readonly x: number; readonly y: number }>

const localLayoutCache = new Map<string, FlatPositions>()
const mostLocalLayouts = 40

export const getLocalLayout = (centerId: string): FlatPositions | undefined =>
  localLayoutCache.get(centerId)

export const putLocalLayout = (centerId: string, positions: FlatPositions): void => {
  localLayoutCache.delete(centerId)
  localLayoutCache.set(centerId, positions)
  const [oldest] = localLayoutCache.keys()
  if (localLayoutCache.size > mostLocalLayouts && oldest) localLayoutCache.delete(oldest)
}
