/*
 * Draws a diagram's text anew as an SVG file and saves it under the language's name. TikZ has its
 * own lazily imported path, and everything else goes to Mermaid. Failures end in a warning and a
 * toast, not a rejection.
 */
import { translate } from "#model/i18n/translate.ts"
import { downloadBlob } from "#shared/lib/downloads.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { mermaidFileSvg } from "./mermaidRender.ts"

const svgFile = async (lang: string, text: string): Promise<Blob> =>
  lang === "tikz"
    ? (await import("./tikz/tikzFonts.ts")).tikzSvgFile(text)
    : new Blob([await mermaidFileSvg(text)], { type: "image/svg+xml" })

export const downloadDiagramSvg = async (lang: string, text: string): Promise<void> => {
  try {
    downloadBlob(await svgFile(lang, text), `${lang}.svg`)
  } catch (error) {
    console.warn("A diagram couldn't be downloaded", error)
    showErrorToast(translate("codeBlock.cannotDownloadDiagram"))
  }
}
