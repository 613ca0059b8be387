/** The metrics of the fonts: TeX reads them to set text, and the drawings to place it. */
import metrics from "@prinsss/dvi2html/lib/tfm/fonts.json"

/** The engine's own library asks for them by this name, as scripts/texEngine.ts arranges. */
export const tfmData = (font: string): Uint8Array => {
  const text = Object.hasOwn(metrics, font) ? metrics[font] : undefined
  if (!text) throw new Error(`no metrics for the font ${font}`)
  return Uint8Array.from(atob(text), character => character.charCodeAt(0))
}
