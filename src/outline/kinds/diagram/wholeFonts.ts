/**
 * Stands in for the part of the canvas's package that cuts fonts down to the letters of a preview: it
 * makes code out of text, which the policy of the page forbids. Fonts are in small files anyway.
 */
const toBase64 = (font: ArrayBuffer): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(new Blob([font], { type: "font/woff2" }))
  })

export const subsetToBase64 = toBase64

export const Commands = {}
