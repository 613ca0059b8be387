/*
 * Defines the highlight and text colours and maps stored or foreign values onto them. A highlight
 * is stored as a palette value but drawn through a CSS variable, while a text colour is known by
 * its name. Foreign CSS is first looked up as a keyword, then parsed into channels and sorted by
 * lightness, saturation and hue. The last picked highlight lives in an account preference that
 * accepts only palette values.
 */
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { setPref, textCodec } from "#data/prefs/preference.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { tablePalette } from "#model/kinds/table.ts"

interface HighlightColor {
  readonly name: MessageKey
  /** The stored value. Themes draw it with the CSS variable. */
  readonly value: string
  readonly variable: string
}

/**
 * The position pairs each name with an entry of tablePalette, so a new order here would give the
 * names other values. The first one is also the default.
 */
const highlightNames = ["yellow", "green", "blue", "pink", "purple"] as const

/** In the order of the menus. Table cells have the same colours. */
export const highlightPalette: readonly HighlightColor[] = highlightNames.map((name, index) => ({
  name: `schema.${name}`,
  value: tablePalette[index]!,
  variable: `--note-hl-${name}`,
}))

const defaultHighlight = highlightPalette[0]!

/**
 * Compares exactly, whereas highlightCssColor trims and lowercases first.
 */
export const isPaletteHighlight = (value: unknown): value is string =>
  highlightPalette.some(color => color.value === value)

/**
 * Checks the characters rather than the meaning: "#12345" passes. Names, units and nested calls
 * such as url() don't.
 */
const cssColorLiteral = /^(#[0-9a-f]{3,8}|(rgb|hsl)a?\([\d\s.,%/]+\))$/

/** The CSS colour of a highlight. Stored values that aren't colours become yellow. */
export const highlightCssColor = (value: unknown): string => {
  const color = typeof value === "string" ? value.trim().toLowerCase() : ""
  // The palette is searched first, because its values are colour literals too and would otherwise
  // bypass the theme's variable.
  const known = highlightPalette.find(row => row.value === color)
  return !known && cssColorLiteral.test(color)
    ? color
    : `var(${(known ?? defaultHighlight).variable})`
}

/** The colours of text, with the values that other applications get. */
export const textColorHex = {
  red: "#dc2626",
  orange: "#ea580c",
  green: "#16a34a",
  blue: "#2563eb",
  purple: "#9333ea",
  gray: "#6b7280",
} as const

export type TextColor = keyof typeof textColorHex

export const textColorNames = Object.keys(textColorHex) as readonly TextColor[]

/**
 * Object.hasOwn refuses inherited names such as "toString", which the in operator would accept.
 */
export const isTextColor = (value: unknown): value is TextColor =>
  typeof value === "string" && Object.hasOwn(textColorHex, value)

/**
 * The words must be in lower case with single spaces between them, as they are split and looked up
 * that way. A word in two lists would count for the later one.
 */
const keywords: Record<TextColor, string> = {
  red: "red darkred firebrick crimson maroon tomato salmon indianred pink hotpink deeppink",
  orange: "orange darkorange orangered coral gold yellow goldenrod brown chocolate sienna",
  green: "green darkgreen forestgreen seagreen limegreen lime olive teal",
  blue: "blue darkblue navy mediumblue royalblue dodgerblue steelblue deepskyblue skyblue cyan aqua",
  purple:
    "purple violet orchid magenta fuchsia indigo blueviolet darkviolet mediumpurple rebeccapurple slateblue",
  gray: "gray grey dimgray dimgrey darkgray darkgrey slategray slategrey silver",
}

const cssColorNames: ReadonlyMap<string, TextColor> = new Map(
  textColorNames.flatMap(color => keywords[color].split(" ").map(word => [word, color] as const)),
)

type Rgb = readonly [red: number, green: number, blue: number]

const hexChannels = (digits: string): Rgb => {
  // Doubles each digit of the short form, so "f80" becomes "ff8800".
  const pairs = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits
  const channel = (at: number) => Number.parseInt(pairs.slice(at, at + 2), 16) / 255
  return [channel(0), channel(2), channel(4)]
}

/** The channels from 0 to 1. Null for other notations and for transparent colours. */
export const parseCssRgb = (css: string): Rgb | null => {
  const text = css.trim().toLowerCase()
  const hex = /^#([0-9a-f]{6}|[0-9a-f]{3})$/.exec(text)
  if (hex) return hexChannels(hex[1]!)
  const call = /^rgb(a?)\(([^()]{1,100})\)$/.exec(text)
  if (!call) return null
  const inner = call[2]!.trim()
  // The slash is tried together with the spaces around it, so "100% 50% 0% / 0.5" gives four parts
  // and no empty ones.
  const parts = inner.includes(",") ? inner.split(",") : inner.split(/\s*\/\s*|\s+/)
  // Four parts are always accepted, three only for rgb without the "a".
  if (parts.length !== 4 && (parts.length !== 3 || call[1])) return null
  const values = parts.map((part, index) => {
    // Signs, exponents and words become NaN, which fails the range check below.
    const number = /^(\d+(?:\.\d*)?|\.\d+)(%?)$/.exec(part.trim())
    if (!number) return Number.NaN
    // Percentages are divided by 100 and channels by 255. A plain alpha at index 3 is already
    // between 0 and 1.
    return Number(number[1]) / (number[2] ? 100 : index === 3 ? 1 : 255)
  })
  if (!values.every(value => value >= 0 && value <= 1) || values[3] === 0) return null
  return [values[0]!, values[1]!, values[2]!]
}

/** The hue of each colour in degrees. If two are equally near, the first one counts. */
const hueAnchors: readonly (readonly [TextColor, number])[] = [
  ["red", 0],
  ["orange", 28],
  ["green", 140],
  ["blue", 220],
  ["purple", 275],
]

/**
 * The spread must not be 0. For #ff8000 the red branch gives 0.502 sixths, or about 30 degrees.
 * Adding 360 lifts negative hues: rgb(255, 0, 128) moves from -30 to 330.
 */
const hueOf = ([red, green, blue]: Rgb, max: number, spread: number): number => {
  const sixth =
    max === red
      ? (green - blue) / spread
      : max === green
        ? (blue - red) / spread + 2
        : (red - green) / spread + 4
  return (sixth * 60 + 360) % 360
}

/** The text colour that is nearest to a CSS colour. Null for black and white. */
export const textColorFromCss = (css: string): TextColor | null => {
  const keyword = cssColorNames.get(css.trim().toLowerCase())
  if (keyword) return keyword
  const rgb = parseCssRgb(css)
  if (!rgb) return null
  const max = Math.max(...rgb)
  const spread = max - Math.min(...rgb)
  const lightness = max - spread / 2
  if (lightness > 0.9 || lightness < 0.12) return null
  // A spread of 0 skips the division and counts as no saturation. So #808080, with a lightness of
  // 0.502, becomes gray.
  const saturation = spread && spread / (1 - Math.abs(2 * lightness - 1))
  if (saturation < 0.18) return lightness >= 0.35 && lightness <= 0.7 ? "gray" : null
  const hue = hueOf(rgb, max, spread)
  // Pink tones count as red. Without this line a hue of 310 would go to purple, which is 35
  // degrees away, while red is 50.
  if (hue >= 300 && hue <= 345) return "red"
  const distance = (anchor: number) => {
    const apart = Math.abs(hue - anchor)
    // Takes the shorter way round the circle: 350 is 10 degrees from red, not 350.
    return Math.min(apart, 360 - apart)
  }
  return hueAnchors.reduce((best, next) => (distance(next[1]) < distance(best[1]) ? next : best))[0]
}

// The colour of new highlights, which is the last one that was picked

const highlightColorPref = accountPref<string>(
  "highlightColor",
  textCodec({
    // A stored value that isn't in the palette is read as the default.
    parse: raw => (isPaletteHighlight(raw) ? raw : defaultHighlight.value),
    serialize: value => value,
  }),
)

export const currentHighlightColor = (): string => highlightColorPref.read()

export const rememberHighlightColor = (value: string): void => {
  // Skips the write when nothing would change.
  if (isPaletteHighlight(value) && value !== currentHighlightColor()) {
    setPref(highlightColorPref, value)
  }
}
