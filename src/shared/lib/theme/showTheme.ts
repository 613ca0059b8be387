import { mediaQuery } from "../platform.ts"
import {
  appearanceFor,
  type ColorMode,
  type ContrastChoice,
  highContrastApplies,
  isDarkFor,
  type ThemeDef,
} from "./themes.ts"

export const systemDark = mediaQuery("(prefers-color-scheme: dark)")
export const systemContrast = mediaQuery("(prefers-contrast: more)")

const setAttribute = (root: Element, name: string, value: string | null) =>
  value === null ? root.removeAttribute(name) : root.setAttribute(name, value)

/** The style sheet draws by what is written here on the page's root element. */
export const showTheme = (theme: ThemeDef, mode: ColorMode, contrast: ContrastChoice): void => {
  const dark = isDarkFor(theme, mode, systemDark?.matches ?? false)
  const highContrast = highContrastApplies(contrast, systemContrast?.matches ?? false)
  const root = document.documentElement
  setAttribute(root, "data-theme", theme.id)
  setAttribute(root, "data-theme-fonts", theme.fonts ? "" : null)
  root.classList.toggle("dark", dark)
  root.style.colorScheme = dark ? "dark" : "light"
  setAttribute(root, "data-appearance", appearanceFor(theme, mode))
  setAttribute(root, "data-contrast", highContrast ? "high" : null)
  // The bar of the browser or of the window takes the colour of the page around the notes.
  const bars = document.querySelectorAll('meta[name="theme-color"]')
  const color = bars.length ? getComputedStyle(root).getPropertyValue("--sidebar") : ""
  if (color) for (const bar of bars) bar.setAttribute("content", color)
}
