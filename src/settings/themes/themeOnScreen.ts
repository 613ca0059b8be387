/** Reads a theme as the page draws it. */
import { readCssColor } from "#shared/lib/cssColorPixel.ts"
import { formatHexColor } from "#shared/lib/theme/hexColor.ts"
import {
  defaultRadius,
  fontIdFromStack,
  nearestRadius,
  type ThemeFonts,
} from "#shared/lib/theme/themeShape.ts"
import type { ColorScheme } from "#shared/lib/theme/themes.ts"
import { colorTokenNames } from "#shared/lib/theme/themeTokens.ts"
import type { ThemeColors, UserTheme } from "#shared/lib/theme/userTheme.ts"

type ThemeLook = Pick<UserTheme, "colors" | "fonts" | "radius">

interface Borrowed {
  readonly themeId: string
  readonly isDark: boolean
}

/**
 * Without an argument, the theme on the screen. Another one is put on for the length of this call,
 * which ends before anything is painted.
 */
export const readThemeTokens = (borrowed?: Borrowed): ThemeLook => {
  const root = document.documentElement
  const { theme, contrast } = root.dataset
  const wasDark = root.classList.contains("dark")
  if (borrowed) {
    root.dataset.theme = borrowed.themeId
    root.classList.toggle("dark", borrowed.isDark)
  }
  // A copy has the theme's own colours, not those with more contrast.
  delete root.dataset.contrast
  try {
    const style = getComputedStyle(root)
    const value = (name: string) => style.getPropertyValue(`--${name}`).trim()
    const fonts: ThemeFonts = {
      sans: fontIdFromStack("sans", value("app-font-sans")),
      heading: fontIdFromStack("heading", value("app-font-heading")),
      mono: fontIdFromStack("mono", value("app-font-mono")),
    }
    const radius = Number.parseFloat(value("radius"))
    return {
      colors: Object.fromEntries(
        colorTokenNames.map(name => [name, normalizeCssColor(value(name))]),
      ),
      fonts,
      radius: Number.isNaN(radius) ? defaultRadius : nearestRadius(radius),
    }
  } finally {
    if (theme === undefined) delete root.dataset.theme
    else root.dataset.theme = theme
    root.classList.toggle("dark", wasDark)
    if (contrast !== undefined) root.dataset.contrast = contrast
  }
}

const normalizeCssColor = (color: string): string => {
  const [red, green, blue, alpha] = readCssColor(color)
  return formatHexColor([red, green, blue, alpha])
}

export const defaultThemeColors = (scheme: ColorScheme): ThemeColors =>
  readThemeTokens({ themeId: "default", isDark: scheme === "dark" }).colors
