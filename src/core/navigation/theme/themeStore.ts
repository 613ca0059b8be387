import { useSyncExternalStore } from "react"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { onStoredElsewhere } from "#data/prefs/localValues.ts"
import {
  devicePref,
  onPrefsFollowRemote,
  type PrefDefinition,
  setPref,
  textCodec,
} from "#data/prefs/preference.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import {
  builtInThemes,
  type ColorMode,
  type ContrastChoice,
  isUserThemeId,
  normalizeColorMode,
  normalizeContrast,
  showTheme,
  systemContrast,
  systemDark,
  type ThemeDef,
  themeById,
  themeKeys,
  type UserThemeDef,
  validBuiltInThemeId,
} from "#shared/lib/theme/themes.ts"

const colorModePref = devicePref<ColorMode>(
  themeKeys.mode,
  textCodec({ parse: normalizeColorMode, serialize: mode => mode }),
)

const contrastPref = accountPref<ContrastChoice>(
  "contrast",
  textCodec({ parse: normalizeContrast, serialize: contrast => contrast }),
)

/**
 * The id of the chosen theme. It is kept even while a user theme hasn't been synced to this device:
 * until then the default theme shows.
 */
export const colorThemePref = accountPref<string>(
  "colorTheme",
  textCodec({
    parse: id => (id !== null && isUserThemeId(id) ? id : validBuiltInThemeId(id)),
    serialize: id => id,
  }),
)

interface ThemeState {
  readonly mode: ColorMode
  readonly contrast: ContrastChoice
  readonly theme: string
}

const storedState = (): ThemeState => ({
  mode: colorModePref.read(),
  contrast: contrastPref.read(),
  theme: colorThemePref.read(),
})

export const themeStore = createStateStore(storedState())

onPrefsFollowRemote([colorThemePref, contrastPref], () => {
  themeStore.setState(storedState())
  applyTheme()
})

let userThemeDefs: readonly UserThemeDef[] = []

export const allThemes = (): readonly ThemeDef[] => [...builtInThemes, ...userThemeDefs]

export const setUserThemeDefs = (defs: readonly UserThemeDef[]): void => {
  userThemeDefs = defs
  applyTheme()
}

const applyTheme = (): void => {
  const { mode, contrast, theme } = themeStore.getState()
  showTheme(themeById(theme, allThemes()), mode, contrast)
}

// Setters

const choose = <Field extends keyof ThemeState>(
  field: Field,
  value: ThemeState[Field],
  pref: PrefDefinition<ThemeState[Field]>,
): void => {
  themeStore.setState({ [field]: value } as Pick<ThemeState, Field>)
  setPref(pref, value)
  applyTheme()
}

export const setColorMode = (mode: ColorMode): void => choose("mode", mode, colorModePref)

export const setContrast = (contrast: ContrastChoice): void =>
  choose("contrast", contrast, contrastPref)

export const setColorTheme = (id: string): void => choose("theme", id, colorThemePref)

export const isDark = (): boolean => document.documentElement.classList.contains("dark")

export const isHighContrast = (): boolean =>
  document.documentElement.getAttribute("data-contrast") === "high"

export const toggleDarkMode = (): void => setColorMode(isDark() ? "light" : "dark")

export const toggleHighContrast = (): void => setContrast(isHighContrast() ? "default" : "high")

// Start-up

/**
 * Runs before the first paint. `loadCachedUserThemes` adds the user's own themes as this device last
 * knew them, since the database isn't open yet.
 */
export const initTheme = (loadCachedUserThemes: () => readonly UserThemeDef[]): void => {
  setUserThemeDefs(loadCachedUserThemes())
  systemDark?.addEventListener("change", applyTheme)
  systemContrast?.addEventListener("change", applyTheme)
  onStoredElsewhere(themeKeys.mode, () => {
    themeStore.setState({ mode: colorModePref.read() })
    applyTheme()
  })
}

// For components

/**
 * Watches the attributes of the root element. Printing and previews of themes
 * change them without the store.
 */
const rootWatch =
  (attributeFilter: readonly string[]) =>
  (listener: () => void): (() => void) => {
    const observer = new MutationObserver(listener)
    observer.observe(document.documentElement, { attributeFilter: [...attributeFilter] })
    return () => observer.disconnect()
  }

const watchScheme = rootWatch(["class"])
const watchLook = rootWatch(["class", "data-theme", "data-contrast"])

const themeSignature = (): string => {
  const root = document.documentElement
  const theme = root.getAttribute("data-theme") ?? ""
  const contrast = root.getAttribute("data-contrast") ?? ""
  return `${theme}|${isDark() ? "dark" : "light"}|${contrast}`
}

/** For components that draw without the style sheet. */
export const useIsDark = (): boolean => useSyncExternalStore(watchScheme, isDark, () => false)

/** Changes whenever the colours may have changed. */
export const useThemeSignature = (): string =>
  useSyncExternalStore(watchLook, themeSignature, () => "")
