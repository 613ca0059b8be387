/** Draws diagrams that are written in Mermaid. The package loads with the first of them. */

import { isDark } from "#core/navigation/theme/themeStore.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { cssColourToRgb, rgbToHex } from "#shared/lib/theme/hexColor.ts"

interface MermaidOptions {
  /** Uses the light colours of printed pages. */
  readonly print: boolean
  /** For a file: other programs have neither the fonts nor the CSS variables of this page. */
  readonly forFile?: boolean
}

/** Mermaid's colours, by the variables of the theme that the user has chosen. */
const themeColours = {
  background: "--background",
  primaryColor: "--muted",
  primaryTextColor: "--foreground",
  primaryBorderColor: "--border",
  secondaryColor: "--accent",
  tertiaryColor: "--card",
  lineColor: "--muted-foreground",
  textColor: "--foreground",
} as const

const mermaidThemeConfig = (print: boolean) => {
  const root = document.documentElement
  const isPlain = (root.getAttribute("data-theme") ?? "default") === "default"
  const darkMode = isDark() && !print
  if (print || isPlain) return { theme: darkMode ? "dark" : "default" } as const
  const style = getComputedStyle(root)
  const colours = Object.entries(themeColours).map(([name, token]) => [
    name,
    rgbToHex(cssColourToRgb(style.getPropertyValue(token).trim())),
  ])
  return { theme: "base", themeVariables: { darkMode, ...Object.fromEntries(colours) } } as const
}

const fileFonts =
  '-apple-system, BlinkMacSystemFont, "PingFang SC", "Microsoft YaHei", "Noto Sans SC", sans-serif'

const drawNow = async (
  id: string,
  text: string,
  { print, forFile = false }: MermaidOptions,
): Promise<string> => {
  const { default: mermaid } = await import("mermaid")
  mermaid.initialize({
    startOnLoad: false,
    // No scripts run, and the package sanitises its drawings.
    securityLevel: "strict",
    ...mermaidThemeConfig(print),
    // The package measures texts with this font, which doesn't work with "inherit".
    fontFamily: forFile ? fileFonts : getComputedStyle(document.body).fontFamily,
    output: { cssVariables: !forFile },
  })
  try {
    return (await mermaid.render(id, text)).svg
  } catch (error) {
    document.getElementById(`d${id}`)?.remove()
    throw error
  }
}

const inTurn = createQueue()

/** Drawings are made one after another, since they share the package's settings. */
export const renderMermaid = (id: string, text: string, options: MermaidOptions): Promise<string> =>
  inTurn(() => drawNow(id, text, options))

let files = 0

export const mermaidFileSvg = (text: string): Promise<string> =>
  renderMermaid(`mermaid-file-${++files}`, text, { print: true, forFile: true })
