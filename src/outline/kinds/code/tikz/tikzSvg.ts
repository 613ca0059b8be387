/** Makes a drawing safe to show: it comes from whatever text somebody has written. */
import DOMPurify from "dompurify"
import { hashText } from "#shared/lib/hashText.ts"

/** TikZ counts from one in every drawing, and a page may show several. */
export const scopeSvgIds = (svg: string): string => {
  const suffixes = new Set([...svg.matchAll(/\sid=["']pgf([\w:.-]+)["']/g)].map(([, id]) => id!))
  if (!suffixes.size) return svg
  // In one pass and the longest first, or "pgf1" would be found in "pgf12".
  const longestFirst = [...suffixes].sort((a, b) => b.length - a.length)
  const ids = new RegExp(`pgf(${longestFirst.join("|").replaceAll(".", "\\.")})`, "g")
  return svg.replace(ids, `pgf${hashText(svg).toString(36)}-$1`)
}

const localUrl = /^url\(\s*["']?#[\w:.-]+["']?\s*\)$/i

/** An attribute must not make the browser fetch anything, however the address is written. */
const leadsOut = (name: string, value: string): boolean => {
  if (name === "href" || name === "xlink:href") return !value.trim().startsWith("#")
  const calls = value.match(/url\s*\([^)]*\)?/gi) ?? []
  return value.includes("\\") || calls.some(call => !localUrl.test(call))
}

let purify: typeof DOMPurify | null = null

/** Rules hold for all users of an instance, so the drawings have their own. */
const purifier = (): typeof DOMPurify => {
  if (purify) return purify
  purify = DOMPurify(window)
  purify.addHook("afterSanitizeAttributes", element => {
    for (const { name, value } of [...element.attributes]) {
      if (leadsOut(name, value)) element.removeAttribute(name)
    }
  })
  return purify
}

/** Null when nothing is left of it. */
export const sanitizeTikzSvg = (markup: string): string | null => {
  const svg = scopeSvgIds(markup).replaceAll("&#173;", "&#172;")
  const safe = purifier().sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    // Patterns are drawn with it; it may refer only to what is in the drawing.
    ADD_TAGS: ["use"],
    ADD_ATTR: ["href", "xlink:href"],
    FORBID_TAGS: ["style", "foreignObject", "image", "feImage", "a", "script"],
    RETURN_DOM_FRAGMENT: true,
  })
  return safe?.querySelector("svg")?.outerHTML ?? null
}
