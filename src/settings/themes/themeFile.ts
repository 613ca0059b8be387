/** Reads and writes themes as files, which may contain anything. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { isHexColor } from "#shared/lib/theme/hexColor.ts"
import { type ColorScheme, userThemeId } from "#shared/lib/theme/themes.ts"
import {
  type ColorTokenName,
  colorTokenNames,
  isColorToken,
} from "#shared/lib/theme/themeTokens.ts"
import {
  defaultRadius,
  defaultThemeFonts,
  fontSlots,
  fontStack,
  isFontId,
  radiusSteps,
  type ThemeColors,
  type ThemeFonts,
  type UserTheme,
} from "#shared/lib/theme/userTheme.ts"

const fileKind = "plenk-os-theme"
/**
 * The highest format number that is accepted. Lower numbers pass too, so a file with 0 is read by
 * the same rules as one with 1.
 */
const themeApi = 1

export const longestThemeName = 40

export type ThemeFileError = "json" | "kind" | "version" | "values"

type ReadTheme = Omit<UserTheme, "id">

type ThemeFileResult =
  | { readonly ok: true; readonly theme: ReadTheme }
  | { readonly ok: false; readonly error: ThemeFileError }

const refused = (error: ThemeFileError): ThemeFileResult => ({ ok: false, error })

/**
 * Lays the file's colours over a copy of base. Names that aren't tokens are ignored, but a single
 * bad value for a token gives null and so refuses the whole file.
 */
const readColors = (stored: unknown, base: ThemeColors): ThemeColors | null => {
  const values = isRecord(stored) ? stored : {}
  const colors: Partial<Record<ColorTokenName, string>> = { ...base }
  for (const name of colorTokenNames) {
    // Only an absent token counts as a gap. One that is present with null goes on to the check
    // below.
    if (!Object.hasOwn(values, name)) continue
    const value = values[name]
    if (!isHexColor(value)) return null
    colors[name] = value.toLowerCase()
  }
  return colors
}

/**
 * Slots that the file leaves out keep their default font. One unknown font id among the given
 * slots gives null for all of them.
 */
const readFonts = (stored: unknown): ThemeFonts | null => {
  const values = isRecord(stored) ? stored : {}
  const given = fontSlots.filter(slot => Object.hasOwn(values, slot))
  if (!given.every(slot => isFontId(slot, values[slot]))) return null
  return { ...defaultThemeFonts, ...Object.fromEntries(given.map(slot => [slot, values[slot]])) }
}

/** `base` provides the colours that are missing in the file. */
export const validateThemeFile = (
  value: unknown,
  base: (scheme: ColorScheme) => ThemeColors,
): ThemeFileResult => {
  if (!isRecord(value) || value.kind !== fileKind) return refused("kind")
  // A missing number is refused like one that is too high, since the comparison alone would let
  // undefined through.
  if (typeof value.themeApi !== "number" || value.themeApi > themeApi) return refused("version")
  const { scheme, name, edited } = value
  if (scheme !== "light" && scheme !== "dark") return refused("values")
  const colors = readColors(value.colors, base(scheme))
  const fonts = readFonts(value.fonts)
  // The radius must equal one of the steps and is never rounded here, so 0.5 is refused. Only a
  // missing or null radius becomes the default.
  const radius = radiusSteps.find(step => step === (value.radius ?? defaultRadius))
  // The radius is compared with undefined because a plain falsy test would also refuse a step of
  // 0.
  if (!colors || !fonts || radius === undefined) return refused("values")
  // Spreading splits the name into code points, so the cut at 40 can't halve a character that
  // takes two UTF-16 units. A name that is missing or blank becomes empty text, which callers
  // replace with one of their own.
  const title = typeof name === "string" ? [...name.trim()].slice(0, longestThemeName).join("") : ""
  return {
    ok: true,
    theme: {
      name: title,
      scheme,
      colors,
      fonts,
      radius,
      edited: Array.isArray(edited) ? edited.filter(isColorToken) : [],
    },
  }
}

export const parseThemeFile = (
  text: string,
  base: (scheme: ColorScheme) => ThemeColors,
): ThemeFileResult => {
  try {
    return validateThemeFile(JSON.parse(text), base)
  } catch {
    return refused("json")
  }
}

/**
 * Picks the fields by name, so the id of a UserTheme doesn't get into the file. Whoever needs the
 * id, as the stored list does, has to add it again.
 */
export const toThemeFile = ({ name, scheme, colors, fonts, radius, edited }: ReadTheme) => ({
  kind: fileKind,
  themeApi,
  name,
  scheme,
  colors,
  fonts,
  radius,
  edited,
})

/** The CSS of a theme. Values that aren't colours are skipped. */
export const userThemeCss = (theme: UserTheme): string => {
  const lines = [
    ...colorTokenNames.flatMap(name => {
      const value = theme.colors[name]
      return isHexColor(value) ? `--${name}: ${value};` : []
    }),
    ...fontSlots.map(slot => `--app-font-${slot}: ${fontStack(slot, theme.fonts[slot])};`),
    `--radius: ${theme.radius}rem;`,
  ]
  // The rule matches only while the root's data-theme names this theme, so the rules of several
  // themes can stand side by side. Being limited to screens, it leaves printed pages alone.
  return `@media screen { :root[data-theme='${userThemeId(theme)}'] {\n${lines.join("\n")}\n} }`
}

/**
 * A free name comes back unchanged. Otherwise numbers are tried from 2 upwards: with Ink and Ink 2
 * taken, Ink becomes Ink 3.
 */
export const uniqueThemeName = (name: string, taken: readonly string[]): string => {
  let free = name
  for (let number = 2; taken.includes(free); number++) free = `${name} ${number}`
  return free
}
