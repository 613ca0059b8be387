/** The user's own themes as this device last knew them. They can be shown before the database opens. */
import { storedJson } from "#data/prefs/localValues.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { UserThemeDef } from "#shared/lib/theme/themes.ts"

interface CachedThemes {
  readonly css: string
  readonly defs: readonly UserThemeDef[]
}

/**
 * Tested for each def, so one malformed entry is dropped and the others are kept.
 */
const isDef = (def: unknown): def is UserThemeDef =>
  isRecord(def) && typeof def.id === "string" && Array.isArray(def.schemes)

const userThemeCache = storedJson<CachedThemes>("plenk-os:user-themes", stored => {
  const { css, defs } = isRecord(stored) ? stored : {}
  if (typeof css !== "string" || !Array.isArray(defs)) return { css: "", defs: [] }
  return { css, defs: defs.filter(isDef) }
})

const styleId = "plenk-os-user-themes"

/**
 * Reuses the one element with this id, so new CSS replaces the old instead of piling up beside it.
 */
const setUserThemeStyle = (css: string): void => {
  let style = document.getElementById(styleId)
  if (!style) {
    style = document.createElement("style")
    style.id = styleId
    document.head.append(style)
  }
  style.textContent = css
}

export const showUserThemes = (themes: CachedThemes): void => {
  setUserThemeStyle(themes.css)
  userThemeCache.write(themes)
}

/**
 * The CSS is put in place before the defs are returned, so the rules exist by the time `initTheme`
 * shows a theme from them.
 */
export const loadCachedUserThemes = (): readonly UserThemeDef[] => {
  const { css, defs } = userThemeCache.read()
  if (css) setUserThemeStyle(css)
  return defs
}
