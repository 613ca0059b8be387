/** How the main area and the right panel share the width of the window. All widths are in CSS pixels. */
import { clamp } from "#shared/lib/clamp.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"

const narrowest = 300
/** The least width of the main area, as long as the panel still has its own. */
const mainWidth = 420
const defaultWidth = 380
/** How near to equal columns a drag snaps to them, and how far it must move to leave them again. */
const snapDistance = 16
const releaseDistance = 36

const clampRatio = (ratio: number): number => clamp(ratio, 0.05, 0.95)

export const panelWidthBounds = (total: number): { min: number; max: number } => ({
  min: narrowest,
  max: Math.max(narrowest, total - mainWidth),
})

export const clampPanelWidth = (width: number, total: number): number => {
  const { min, max } = panelWidthBounds(total)
  return clamp(width, min, max)
}

/** The panel's share of the total width, within its limits. */
const ratioOfWidth = (width: number, total: number): number => clampRatio(width / total)

const defaultRatio = (total: number): number =>
  ratioOfWidth(clampPanelWidth(defaultWidth, total), total)

const evenWidth = (total: number): number => clampPanelWidth(total / 2, total)

interface DraggedSplit {
  readonly ratio: number
  readonly snapped: boolean
}

export const dragPanelRatio = (
  wantedWidth: number,
  total: number,
  wasSnapped: boolean,
): DraggedSplit => {
  const width = clampPanelWidth(wantedWidth, total)
  const even = evenWidth(total)
  const snapped = Math.abs(width - even) <= (wasSnapped ? releaseDistance : snapDistance)
  return { ratio: ratioOfWidth(snapped ? even : width, total), snapped }
}

export const evenRatio = (total: number): number => ratioOfWidth(evenWidth(total), total)

/** Equal columns, or the default width if the columns are equal already. */
export const evenOrDefaultRatio = (ratio: number, total: number): number => {
  const even = evenRatio(total)
  return Math.abs(ratio - even) * total < 2 ? defaultRatio(total) : even
}

/** Reads a stored share. Versions before 22 December 2026 stored the width in pixels. */
export const storedPanelRatio = (
  stored: { readonly ratio?: unknown; readonly width?: unknown },
  total: number,
): number => {
  if (Number.isFinite(stored.ratio)) return clampRatio(stored.ratio as number)
  if (!Number.isFinite(stored.width)) return defaultRatio(total)
  return ratioOfWidth(clampPanelWidth(stored.width as number, total), total)
}

/** The total width before anything is drawn: that of the window without the sidebar. */
export const defaultSplitTotal = (): number =>
  typeof window === "undefined" ? 1400 : Math.max(800, window.innerWidth - 280)

interface PanelSplit {
  readonly width: number
  readonly total: number
  /** Where the handle is while the columns are equal. */
  readonly middle: number
}

/** Null while one side isn't drawn or has no width, as in a hidden window. */
export const measurePanelSplit = (): PanelSplit | null => {
  const panel = document.querySelector(attributeSelector("rightPanel"))
  const main = document.querySelector('[data-slot="sidebar-inset"]')
  if (!panel || !main) return null
  const { width } = panel.getBoundingClientRect()
  const { left, width: rest } = main.getBoundingClientRect()
  const total = rest + width
  return total > 0 ? { width, total, middle: left + total / 2 + 4 } : null
}
