/** Reads any colour that style sheets know, `oklch` and names included, as red, green and blue. */

/** Each from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number]

let pixel: CanvasRenderingContext2D | null = null

const fallback: Rgb = [124, 58, 237]

/** The browser paints one pixel with it. What isn't a colour is black. The last is the alpha. */
export const readCssColor = (color: string): readonly [...Rgb, number] => {
  pixel ??= document.createElement("canvas").getContext("2d", { willReadFrequently: true })
  if (!pixel) return [...fallback, 1]
  pixel.clearRect(0, 0, 1, 1)
  pixel.fillStyle = "#000"
  pixel.fillStyle = color
  pixel.fillRect(0, 0, 1, 1)
  const [red = 0, green = 0, blue = 0, alpha = 0] = pixel.getImageData(0, 0, 1, 1).data
  return [red, green, blue, alpha / 255]
}

export const cssColourToRgb = (color: string): Rgb => {
  const [red, green, blue] = readCssColor(color)
  return [red, green, blue]
}

export const rgbToHex = (rgb: Rgb): string =>
  `#${rgb.map(part => Math.round(part).toString(16).padStart(2, "0")).join("")}`

export const rgbToInt = (rgb: Rgb): number =>
  rgb.reduce((sum, part) => sum * 256 + Math.round(part), 0)

/** Of a colour written as #rrggbb. */
export const hexToRgb = (hex: string): Rgb => {
  const value = Number.parseInt(hex.slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}
