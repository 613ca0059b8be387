/** TeX's fonts for drawings, on the page and in files. */
import licence from "node-tikzjax/css/bakoma/LICENCE?raw"
import { dataUrlOf } from "#shared/lib/downloads.ts"
import { fetchBytes, renderTikz } from "./tikzEngine.ts"

const files = import.meta.glob<string>(
  "../../../../../node_modules/node-tikzjax/css/bakoma/ttf/*.ttf",
  { query: "?url", import: "default", eager: true },
)

const tikzFontFiles: ReadonlyMap<string, string> = new Map(
  Object.entries(files).map(([path, url]) => [/([^/]+)\.ttf$/.exec(path)![1]!, url]),
)

const fontsOf = (svg: string): { readonly name: string; readonly url: string }[] => {
  const names = new Set([...svg.matchAll(/font-family="([\w-]+)"/g)].map(([, name]) => name!))
  return [...names].flatMap(name => {
    const url = tikzFontFiles.get(name)
    return url ? [{ name, url }] : []
  })
}

const fontRule = (name: string, url: string): string =>
  `@font-face { font-family: ${name}; src: url("${url}"); }`

const declared = new Set<string>()
let style: HTMLStyleElement | null = null

/** The licence must be wherever the fonts are. */
const fontStyle = (): HTMLStyleElement => {
  if (style) return style
  style = document.createElement("style")
  style.dataset.tikzStyles = ""
  style.textContent = `/* TeX fonts used by TikZ diagrams:\n${licence.replaceAll("*/", "* /")}\n*/\n`
  document.head.append(style)
  return style
}

/** A font that can't be loaded is replaced by another one. */
export const loadFontsOf = async (svg: string): Promise<void> => {
  const fonts = fontsOf(svg)
  for (const { name, url } of fonts) {
    if (declared.has(name)) continue
    declared.add(name)
    fontStyle().append(`${fontRule(name, url)}\n`)
  }
  await Promise.allSettled(fonts.map(({ name }) => document.fonts.load(`10px ${name}`)))
}

const dataUrl = async (url: string): Promise<string> =>
  dataUrlOf(new Blob([await fetchBytes(url)], { type: "font/ttf" }))

/** An SVG file that contains its fonts, so that other programs can show it. */
export const tikzSvgFile = async (text: string): Promise<Blob> => {
  const result = await renderTikz(text)
  if ("problem" in result) throw new Error(result.problem.kind)
  const rules = await Promise.all(
    fontsOf(result.svg).map(async ({ name, url }) => fontRule(name, await dataUrl(url))),
  )
  const styles = `<defs><style>${rules.join("\n")}</style></defs>`
  // Other programs don't know HTML's names for characters.
  const svg = result.svg
    .replace(/^<svg\b[^>]*>/, tag => tag + styles)
    .replaceAll("&nbsp;", "&#160;")
  return new Blob([svg], { type: "image/svg+xml" })
}
