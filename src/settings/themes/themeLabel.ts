/*
 * Gives a theme's display name: its own, or a translated label.
 */
import { translate } from "#model/i18n/translate.ts"
import type { ThemeDef } from "#shared/lib/theme/themes.ts"

export const themeLabel = (theme: ThemeDef): string =>
  "name" in theme ? theme.name : translate(theme.labelKey)
