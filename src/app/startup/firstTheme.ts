/**
 * This script is in the head of the page, so that the page never appears in other colours than the
 * user's.
 */
import { loadCachedUserThemes } from "#core/navigation/theme/userThemeCache.ts"
import { storedText } from "#data/prefs/localValues.ts"
import {
  builtInThemes,
  normalizeColorMode,
  normalizeContrast,
  showTheme,
  themeById,
  themeKeys,
} from "#shared/lib/theme/themes.ts"

const read = (key: string) => storedText(key).read()

showTheme(
  themeById(read(themeKeys.theme) ?? "", [...builtInThemes, ...loadCachedUserThemes()]),
  normalizeColorMode(read(themeKeys.mode)),
  normalizeContrast(read(themeKeys.contrast)),
)
