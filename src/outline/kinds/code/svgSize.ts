/*
 * Reads sizes from the opening svg tag with patterns, without parsing the markup.
 */
import type { Size } from "../../media/zoomView.ts"

const openingTag = (svg: string): string => /^\s*<svg\b[^>]*>/.exec(svg)?.[0] ?? ""

/** In pixels; undefined where the drawing doesn't say. */
export const svgNaturalWidth = (svg: string): number | undefined => {
  const tag = openingTag(svg)
  // A max-width in pixels wins over the width attribute, which may be just "100%".
  const most = /max-width:\s*([\d.]+)px/.exec(tag)
  if (most) return Math.round(Number(most[1]))
  const width = /\swidth=["']([\d.]+)(px|pt)?["']/.exec(tag)
  return width ? Math.round(Number(width[1]) * (width[2] === "pt" ? 4 / 3 : 1)) : undefined
}

export const svgViewBoxSize = (svg: string): Size | null => {
  const viewBox = /\sviewBox=["']([^"']+)["']/.exec(openingTag(svg))?.[1]
  // "-7 -7 40.5,20" gives 40.5 by 20. Missing or unreadable numbers fail the test below and give
  // null.
  const [, , w = 0, h = 0] =
    viewBox
      ?.trim()
      .split(/[\s,]+/)
      .map(Number) ?? []
  return w > 0 && h > 0 ? { w, h } : null
}
