/**
 * Replaces the part of the canvas's package that reduces fonts to the letters of a preview. That
 * part creates code from text, which the page's security policy forbids. The fonts come in small
 * files anyway.
 */
import { dataUrlOf } from "#shared/lib/downloads.ts"

export const subsetToBase64 = (font: ArrayBuffer): Promise<string> =>
  dataUrlOf(new Blob([font], { type: "font/woff2" }))

export const Commands = {}
