/*
 * Decides how the page looks from a theme, the user's colour mode and contrast choice, and what
 * the system prefers. Stored texts go through the normalizing functions first, which turn unknown
 * values into a default, and themeById finds the theme for an id. The functions that decide
 * between light and dark or on high contrast take the system's preference as an argument and don't
 * touch the page. showTheme reads the media queries, passes their state to these functions and
 * writes the results on the root element.
 */
import { mediaQuery } from "../platform.ts"
import { choiceOf } from "../textOf.ts"

export type ColorScheme = "light" | "dark"

/**
 * The first entry is what choiceOf falls back on, so a missing or unknown text means "system".
 */
const colorModes = ["system", "light", "dark"] as const

export type ColorMode = (typeof colorModes)[number]

/**
 * Here the fallback is "default", so without a stored choice the system's wish for contrast has no
 * effect.
 */
const contrastChoices = ["default", "high", "system"] as const

export type ContrastChoice = (typeof contrastChoices)[number]

/**
 * The keys of the user's choices in local storage, where they are plain text. The
 * Android shell reads the mode.
 */
export const themeKeys = {
  mode: "plenk-os:theme",
  contrast: "plenk-os:contrast",
  theme: "plenk-os:color-theme",
} as const

interface ThemeBase {
  readonly id: string
  /** One or both; a theme with one scheme shows it whatever the user's colour mode is. */
  readonly schemes: readonly ColorScheme[]
  /** The theme has its own fonts, which replace the user's reading font. */
  readonly fonts: boolean
}

const bothSchemes = ["light", "dark"] as const
const darkOnly = ["dark"] as const

/**
 * The first entry must stay the default theme, because themeById falls back on it by position.
 */
export const builtInThemes = [
  { id: "default", labelKey: "themeMenu.themeDefault", schemes: bothSchemes, fonts: false },
  { id: "matrix", labelKey: "themeMenu.themeMatrix", schemes: darkOnly, fonts: true },
  { id: "catppuccin", labelKey: "themeMenu.themeCatppuccin", schemes: bothSchemes, fonts: false },
  { id: "nord", labelKey: "themeMenu.themeNord", schemes: bothSchemes, fonts: false },
  { id: "solarized", labelKey: "themeMenu.themeSolarized", schemes: bothSchemes, fonts: false },
  { id: "dracula", labelKey: "themeMenu.themeDracula", schemes: darkOnly, fonts: false },
] as const satisfies readonly (ThemeBase & { labelKey: string })[]

type BuiltInTheme = (typeof builtInThemes)[number]
type BuiltInThemeId = BuiltInTheme["id"]

export interface UserThemeDef extends ThemeBase {
  readonly name: string
}

export type ThemeDef = BuiltInTheme | UserThemeDef

/**
 * Keeps user themes apart from built-in ones: a user theme with the id "nord" becomes "user-nord".
 */
const userPrefix = "user-"

export const isUserThemeId = (id: string): boolean => id.startsWith(userPrefix)

export const userThemeId = (theme: { readonly id: string }): string => userPrefix + theme.id

/**
 * Without a second argument only built-in themes are searched, so the id of a user theme then
 * gives the default theme.
 */
export const themeById = (id: string, themes: readonly ThemeDef[] = builtInThemes): ThemeDef =>
  themes.find(theme => theme.id === id) ?? builtInThemes[0]

export const validBuiltInThemeId = (id: string | null): BuiltInThemeId =>
  builtInThemes.find(theme => theme.id === id)?.id ?? "default"

export const fixedScheme = (theme: ThemeDef): ColorScheme | undefined =>
  theme.schemes.length === 1 ? theme.schemes[0] : undefined

/**
 * The theme's only scheme comes first, then the user's mode, and the system counts for "system"
 * alone. Matrix is dark even in mode "light".
 */
export const isDarkFor = (theme: ThemeDef, mode: ColorMode, systemDark: boolean): boolean =>
  (fixedScheme(theme) ?? (mode === "system" ? (systemDark ? "dark" : "light") : mode)) === "dark"

/**
 * Unlike isDarkFor, this keeps "system" as it is for a theme with both schemes.
 */
export const appearanceFor = (theme: ThemeDef, mode: ColorMode): ColorMode =>
  fixedScheme(theme) ?? mode

export const normalizeColorMode = (text: string | null): ColorMode => choiceOf(colorModes, text)

export const normalizeContrast = (text: string | null): ContrastChoice =>
  choiceOf(contrastChoices, text)

const highContrastApplies = (contrast: ContrastChoice, systemWantsMore: boolean): boolean =>
  contrast === "high" || (contrast === "system" && systemWantsMore)

export const systemDark = mediaQuery("(prefers-color-scheme: dark)")
export const systemContrast = mediaQuery("(prefers-contrast: more)")

const setAttribute = (root: Element, name: string, value: string | null) =>
  value === null ? root.removeAttribute(name) : root.setAttribute(name, value)

/** Marks the page's root element for the style sheet, which draws by these attributes. */
export const showTheme = (theme: ThemeDef, mode: ColorMode, contrast: ContrastChoice): void => {
  // The preference is read once per call, so a later change in the system shows only after another
  // call.
  const dark = isDarkFor(theme, mode, systemDark?.matches ?? false)
  const highContrast = highContrastApplies(contrast, systemContrast?.matches ?? false)
  const root = document.documentElement
  setAttribute(root, "data-theme", theme.id)
  setAttribute(root, "data-theme-fonts", theme.fonts ? "" : null)
  root.classList.toggle("dark", dark)
  root.style.colorScheme = dark ? "dark" : "light"
  setAttribute(root, "data-appearance", appearanceFor(theme, mode))
  setAttribute(root, "data-contrast", highContrast ? "high" : null)
  // The bar of the browser or window gets the colour of the page around the notes.
  const bars = document.querySelectorAll('meta[name="theme-color"]')
  // This must come after the attributes above are set, since the computed value depends on the
  // theme they select.
  const color = bars.length ? getComputedStyle(root).getPropertyValue("--sidebar") : ""
  if (color) for (const bar of bars) bar.setAttribute("content", color)
}
