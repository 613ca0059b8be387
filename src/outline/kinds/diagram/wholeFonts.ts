/**
 * Stands in for the part of the canvas's package that cuts fonts down to the letters of a preview: it
 * makes code out of text, which the policy of the page forbids. Fonts are in small files anyway.
 */
import { dataUrlOf } from "#shared/lib/downloads.ts"

export const subsetToBase64 = (font: ArrayBuffer): Promise<string> =>
  dataUrlOf(new Blob([font], { type: "font/woff2" }))

export const Commands = {}
