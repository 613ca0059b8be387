/** Zooming and panning a picture in a viewport: pure arithmetic, in CSS pixels. */
import { clamp } from "#shared/lib/clamp.ts"

export interface Size {
  readonly w: number
  readonly h: number
}

/** The position of the content's top left corner in the viewport, and its scale. */
export interface ZoomView {
  readonly scale: number
  readonly x: number
  readonly y: number
}

const clampZoomScale = (scale: number): number => clamp(scale, 0.1, 8)

export const centeredView = (viewport: Size, size: Size, wanted: number): ZoomView => {
  const scale = clampZoomScale(wanted)
  return { scale, x: (viewport.w - size.w * scale) / 2, y: (viewport.h - size.h * scale) / 2 }
}

/** Shows the whole content with some space around it. */
export const fitView = (viewport: Size, size: Size, padding = 24, maxScale = 8): ZoomView => {
  if (!(size.w > 0 && size.h > 0)) return { scale: 1, x: 0, y: 0 }
  const scale = Math.min(
    (viewport.w - 2 * padding) / size.w,
    (viewport.h - 2 * padding) / size.h,
    maxScale,
  )
  return centeredView(viewport, size, scale)
}

/** Zooms so that the given point of the content stays in its place. */
export const zoomAbout = (
  { scale: before, x, y }: ZoomView,
  factor: number,
  pointX: number,
  pointY: number,
): ZoomView => {
  const scale = clampZoomScale(before * factor)
  const ratio = scale / before
  return { scale, x: pointX - (pointX - x) * ratio, y: pointY - (pointY - y) * ratio }
}

export interface Point {
  readonly x: number
  readonly y: number
}

const middleOf = (points: readonly Point[]): Point => ({
  x: points.reduce((sum, { x }) => sum + x, 0) / points.length,
  y: points.reduce((sum, { y }) => sum + y, 0) / points.length,
})

const spanOf = ([a, b]: readonly Point[]): number =>
  a && b ? Math.max(1, Math.hypot(a.x - b.x, a.y - b.y)) : 1

/** The view after a drag: one pointer moves the content, two also zoom it. */
export const dragView = (
  view: ZoomView,
  from: readonly Point[],
  to: readonly Point[],
): ZoomView => {
  const [start, end] = [middleOf(from), middleOf(to)]
  const { scale, x, y } = zoomAbout(view, spanOf(to) / spanOf(from), start.x, start.y)
  return { scale, x: x + end.x - start.x, y: y + end.y - start.y }
}

/** The natural size of a drawing, read from its SVG. */
export const svgViewBoxSize = (svg: string): Size | null => {
  const opening = /<svg\b[^>]*>/i.exec(svg)?.[0]
  const viewBox = opening && /\sviewBox\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(opening)
  const numbers = (viewBox?.[1] ?? viewBox?.[2] ?? "")
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  const [, , w = 0, h = 0] = numbers
  return numbers.length === 4 && w > 0 && h > 0 ? { w, h } : null
}
