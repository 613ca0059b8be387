/** Reads and changes SVG pictures as text, so that no document is needed. */

export const svgMime = "image/svg+xml"

const svgTag = /<svg\b[^<>]*>/i

const attribute = (tag: string, name: string): string | undefined =>
  new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, "i")
    .exec(tag)
    ?.slice(1)
    .find(value => value !== undefined)

/** Sets the filter of a tag. An old one is removed, since a repeated attribute makes a picture unreadable. */
const withFilter = (tag: string, filter: string): string =>
  tag
    .replace(/\sfilter\s*=\s*(?:"[^"]*"|'[^']*')/i, "")
    .replace(/^<\w+/, name => `${name} filter="${filter}"`)

export const svgSize = (svg: string): { width: number; height: number } | null => {
  const tag = svgTag.exec(svg)?.[0] ?? ""
  const width = Number(attribute(tag, "width"))
  const height = Number(attribute(tag, "height"))
  return width > 0 && height > 0 && Number.isFinite(width * height) ? { width, height } : null
}

/** The width at which a rendered diagram looks as its author meant it, in pixels. */
export const svgDisplayWidth = (svg: string): number | null => {
  const tag = /^\s*<svg\b[^<>]*>/i.exec(svg)?.[0] ?? ""
  const widest = /max-width:\s*(\d+(?:\.\d+)?)px/i.exec(attribute(tag, "style") ?? "")?.[1]
  if (widest) return Math.round(+widest)
  const width = /^\s*(\d+(?:\.\d+)?)(pt|px)?\s*$/i.exec(attribute(tag, "width") ?? "")
  if (!width) return null
  return Math.round(width[2]?.toLowerCase() === "pt" ? (+width[1]! * 4) / 3 : +width[1]!)
}

const darkDrawing = "invert(93%) hue-rotate(180deg)"
const uninvertedImage = "invert(100%) hue-rotate(180deg) saturate(1.25)"

/**
 * A drawing for dark appearance: its colours are turned, and those of the photos in it turned back.
 * Images that are drawings themselves stay turned.
 */
export const darkPreviewSvg = (svg: string): string => {
  const drawnImages = new Set<string>()
  for (const part of svg.split(/<symbol(?=\s)/i).slice(1)) {
    const symbol = part.split("</symbol>", 1)[0]!
    const id = attribute(symbol.slice(0, symbol.indexOf(">")), "id")
    if (id && /<image\b[^<>]*\bhref\s*=\s*["']data:image\/svg\+xml/i.test(symbol)) {
      drawnImages.add(id)
    }
  }
  return svg
    .replace(/<use\b[^<>]*>/gi, tag => {
      const target = /^#(.+)$/.exec(attribute(tag, "(?:xlink:)?href") ?? "")?.[1]
      return target && !drawnImages.has(target) ? withFilter(tag, uninvertedImage) : tag
    })
    .replace(svgTag, tag => withFilter(tag, darkDrawing))
}

/** How much an exported image can be enlarged before browsers refuse to draw it. */
export const exportScale = (width: number, height: number, max = 2): number => {
  if (!(width > 0 && height > 0)) return 1
  const largest = Math.min(
    max,
    16_384 / Math.max(width, height),
    Math.sqrt(64_000_000 / (width * height)),
  )
  return Math.max(0.1, largest)
}

/** A file name that every system accepts. */
export const exportFileName = (
  caption: string | null | undefined,
  noteTitle: string | null | undefined,
  fallback: string,
  extension: string,
): string => {
  const name = (caption || noteTitle || fallback).replace(/[/\\:*?"<>|\n\r\t]/g, "-").trim()
  const short = [...name].slice(0, 100).join("").trim()
  return `${short || fallback}.${extension}`
}
