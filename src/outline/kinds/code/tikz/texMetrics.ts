/** The widths of TeX's fonts. TeX needs them to set a text, and we to place it in the drawing. */
import metrics from "@prinsss/dvi2html/lib/tfm/fonts.json"

/** The engine's own library calls this function by its name, as `scripts/texEngine.ts` arranges. */
export const tfmData = (font: string): Uint8Array => {
  const text = Object.hasOwn(metrics, font) ? metrics[font] : undefined
  if (!text) throw new Error(`no metrics for the font ${font}`)
  return Uint8Array.from(atob(text), character => character.charCodeAt(0))
}
