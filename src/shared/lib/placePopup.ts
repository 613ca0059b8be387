/**
 * Where popups open. All values are in pixels of the viewport; `top` and `bottom` bound the element
 * that the popup belongs to.
 */
import { clamp } from "./clamp.ts"

interface PopupAnchor {
  readonly x: number
  readonly top: number
  readonly bottom: number
}

interface ViewportSize {
  readonly width: number
  readonly height: number
}

type VerticalPlacement =
  | {
      readonly kind: "fixed"
      readonly offset: number
      readonly clamp?: readonly [min: number, max: number]
    }
  | {
      readonly kind: "flip"
      readonly gap: number
      /** The height that the popup needs below its element. */
      readonly need: number
      /** When the popup may open above instead: always, if there is more room, or only if it fits there. */
      readonly above: "any" | "roomier" | "fits"
      /** Whether exactly enough room counts as too little. */
      readonly shortAtEqual?: boolean
    }
  | {
      readonly kind: "roomier"
      readonly gap: number
      readonly margin: number
      /** With this much room below, the popup opens there whatever the room above. */
      readonly roomy: number
      readonly minHeight: number
      readonly viewTop: number
      readonly viewBottom: number
    }

export interface PopupPlacement {
  /** Keeps a popup of this width inside the viewport. */
  readonly clampX?: { readonly width: number; readonly margin: number }
  readonly vertical: VerticalPlacement
}

/** Style values for fixed positioning; `bottom` counts from the viewport's bottom edge. */
export type PopupPosition =
  | { readonly left: number; readonly top: number; readonly maxHeight?: number }
  | { readonly left: number; readonly bottom: number; readonly maxHeight?: number }

export const placePopup = (
  anchor: PopupAnchor,
  viewport: ViewportSize,
  { clampX, vertical }: PopupPlacement,
): PopupPosition => {
  const left = clampX
    ? clamp(anchor.x, clampX.margin, viewport.width - clampX.width - clampX.margin)
    : anchor.x
  if (vertical.kind === "fixed") {
    const top = anchor.bottom + vertical.offset
    const [min, max] = vertical.clamp ?? [top, top]
    return { left, top: clamp(top, min, max) }
  }
  const below = { left, top: anchor.bottom + vertical.gap }
  const above = { left, bottom: viewport.height - anchor.top + vertical.gap }
  if (vertical.kind === "flip") {
    const { need } = vertical
    const room = viewport.height - anchor.bottom
    const short = room < need || (vertical.shortAtEqual === true && room === need)
    const allowed =
      vertical.above === "any" || anchor.top > (vertical.above === "roomier" ? room : need)
    return short && allowed ? above : below
  }
  const { gap, margin, roomy, minHeight, viewTop, viewBottom } = vertical
  const roomBelow = viewBottom - anchor.bottom - gap - margin
  const roomAbove = anchor.top - gap - viewTop - margin
  return roomBelow >= roomy || roomBelow >= roomAbove
    ? { ...below, maxHeight: Math.max(roomBelow, minHeight) }
    : { ...above, maxHeight: Math.max(roomAbove, minHeight) }
}

/** For a menu at a link or button. It opens above only if there is more room. */
export const placeMenuAtAnchor = (
  anchor: Pick<DOMRectReadOnly, "left" | "top" | "bottom">,
  viewport: ViewportSize,
  { width, maxHeight }: { width: number; maxHeight: number },
): PopupPosition =>
  placePopup({ x: anchor.left, top: anchor.top, bottom: anchor.bottom }, viewport, {
    clampX: { width, margin: 8 },
    vertical: { kind: "flip", gap: 6, need: maxHeight + 12, above: "roomier" },
  })

/** For a list at the caret. It opens above only if the whole list fits there. */
export const placeListBelow = (
  anchor: PopupAnchor,
  viewport: ViewportSize,
  width: number,
  need: number,
): PopupPosition =>
  placePopup(anchor, viewport, {
    clampX: { width, margin: 8 },
    vertical: { kind: "flip", gap: 4, need, above: "fits" },
  })
