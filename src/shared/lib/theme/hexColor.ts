/** Red, green and blue from 0 to 255, alpha from 0 to 1. */
import { clamp, clamp01 } from "../clamp.ts"

type ColorChannels = readonly [red: number, green: number, blue: number, alpha: number]

const hexColorPattern = /^#(?:[0-9a-f]{6}|[0-9a-f]{8})$/i

/** Themes store their colours as #rrggbb or #rrggbbaa. */
export const isHexColor = (value: unknown): value is string =>
  typeof value === "string" && hexColorPattern.test(value)

/** The channels of a theme colour. Anything else becomes opaque black. */
export const parseHexColor = (value: unknown): ColorChannels => {
  if (!isHexColor(value)) return [0, 0, 0, 1]
  const pair = (index: number) => Number.parseInt(value.slice(index, index + 2), 16)
  return [pair(1), pair(3), pair(5), value.length === 9 ? pair(7) / 255 : 1]
}

const hexPair = (value: number) =>
  Math.round(clamp(value, 0, 255))
    .toString(16)
    .padStart(2, "0")

/** Opaque colours go without the alpha pair. */
export const formatHexColor = ([red, green, blue, alpha]: ColorChannels): string => {
  const alphaPair = hexPair(alpha * 255)
  return `#${hexPair(red)}${hexPair(green)}${hexPair(blue)}${alphaPair === "ff" ? "" : alphaPair}`
}

/** `weight` is the share of the first colour. */
export const mixColors = (first: unknown, second: unknown, weight: number): string => {
  const a = parseHexColor(first)
  const b = parseHexColor(second)
  const mix = (index: 0 | 1 | 2 | 3) => a[index] * weight + b[index] * (1 - weight)
  return formatHexColor([mix(0), mix(1), mix(2), mix(3)])
}

export const withAlpha = (color: unknown, alpha: number): string => {
  const [red, green, blue] = parseHexColor(color)
  return formatHexColor([red, green, blue, clamp01(alpha)])
}

export const opaqueHex = (color: string): string => color.slice(0, 7)

const linear = (channel: number) => {
  const share = channel / 255
  return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
}

const luminance = (color: unknown) => {
  const [red, green, blue] = parseHexColor(color)
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue)
}

/** The contrast from 1 to 21, by WCAG 2.0. Alpha doesn't count. */
export const contrastRatio = (first: unknown, second: unknown): number => {
  const a = luminance(first)
  const b = luminance(second)
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
}

// Reads any colour that style sheets know, also `oklch` and names

/** Each from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number]

let pixel: CanvasRenderingContext2D | null = null

const fallback: Rgb = [124, 58, 237]

/** The colour's channels and its alpha, read from a pixel that the browser paints. Anything else is black. */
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

/** The channels of a colour that is written as #rrggbb. */
export const hexToRgb = (hex: string): Rgb => {
  const value = Number.parseInt(hex.slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}
