/**
 * Stands in the head of the page, so that it never first shows in other colours than the user's. The
 * theme of an own making follows once the application runs.
 */
import { storedText } from "#data/prefs/localValues.ts"
import { showTheme } from "#shared/lib/theme/showTheme.ts"
import {
  normalizeColorMode,
  normalizeContrast,
  themeById,
  themeKeys,
} from "#shared/lib/theme/themes.ts"

const read = (key: string) => storedText(key).read()

showTheme(
  themeById(read(themeKeys.theme) ?? ""),
  normalizeColorMode(read(themeKeys.mode)),
  normalizeContrast(read(themeKeys.contrast)),
)
