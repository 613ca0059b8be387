/** The user's own themes, which follow the user to all devices. */
import { flushSync } from "react-dom"
import { closeSettingsDialog, themeEditor } from "#core/navigation/dialogs/dialogStores.ts"
import {
  isDark,
  setColorTheme,
  setUserThemeDefs,
  themeStore,
} from "#core/navigation/theme/themeStore.ts"
import { showUserThemes } from "#core/navigation/theme/userThemeCache.ts"
import { sharedSetting } from "#data/prefs/sharedSetting.ts"
import { translate } from "#model/i18n/translate.ts"
import { downloadBlob } from "#shared/lib/downloads.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { formatHexColor, readCssColor } from "#shared/lib/theme/hexColor.ts"
import {
  type ColorScheme,
  type ThemeDef,
  type UserThemeDef,
  userThemeId,
} from "#shared/lib/theme/themes.ts"
import { colorTokenNames } from "#shared/lib/theme/themeTokens.ts"
import {
  defaultRadius,
  fontIdFromStack,
  hasOwnFonts,
  nearestRadius,
  type ThemeColors,
  type ThemeFonts,
  type UserTheme,
} from "#shared/lib/theme/userTheme.ts"
import { showToast } from "#shared/lib/toasts.ts"
import {
  parseThemeFile,
  type ThemeFileError,
  toThemeFile,
  uniqueThemeName,
  userThemeCss,
  validateThemeFile,
} from "./themeFile.ts"

/**
 * Themes with a name of their own show it untranslated; the others have a key that is looked up in
 * the current language.
 */
export const themeLabel = (theme: ThemeDef): string =>
  "name" in theme ? theme.name : translate(theme.labelKey)

// Reading the values of a theme from the page

type ThemeLook = Pick<UserTheme, "colors" | "fonts" | "radius">

/**
 * Both fields are needed, as a theme can look different in its light and dark schemes.
 */
interface Borrowed {
  readonly themeId: string
  readonly isDark: boolean
}

/**
 * Reads the theme on the screen, or briefly applies another one to read that. The call ends before
 * the browser paints.
 */
export const readThemeTokens = (borrowed?: Borrowed): ThemeLook => {
  const root = document.documentElement
  // Remembered for the finally block, which restores the root exactly. An undefined value means
  // that the attribute was absent.
  const { theme, contrast } = root.dataset
  const wasDark = root.classList.contains("dark")
  if (borrowed) {
    root.dataset.theme = borrowed.themeId
    root.classList.toggle("dark", borrowed.isDark)
  }
  // Reads the theme's own colours, and not those for high contrast.
  delete root.dataset.contrast
  // The computed style is live, so all values must be read in here, before the attributes are put
  // back. The finally block also restores the page if reading throws.
  try {
    const style = getComputedStyle(root)
    const value = (name: string) => style.getPropertyValue(`--${name}`).trim()
    const fonts: ThemeFonts = {
      sans: fontIdFromStack("sans", value("app-font-sans")),
      heading: fontIdFromStack("heading", value("app-font-heading")),
      mono: fontIdFromStack("mono", value("app-font-mono")),
    }
    // parseFloat drops the unit, so 0.625rem gives 0.625. A missing property is empty text and
    // gives NaN, which becomes the default radius below.
    const radius = Number.parseFloat(value("radius"))
    return {
      colors: Object.fromEntries(
        colorTokenNames.map(name => [name, normalizeCssColor(value(name))]),
      ),
      fonts,
      radius: Number.isNaN(radius) ? defaultRadius : nearestRadius(radius),
    }
  } finally {
    // Assigning undefined to a dataset entry would store the text "undefined", so an attribute
    // that was absent is deleted instead.
    if (theme === undefined) delete root.dataset.theme
    else root.dataset.theme = theme
    root.classList.toggle("dark", wasDark)
    if (contrast !== undefined) root.dataset.contrast = contrast
  }
}

/**
 * A custom property keeps the notation it was written in, so each colour is read into its channels
 * and written again in one hex form.
 */
const normalizeCssColor = (color: string): string => {
  const [red, green, blue, alpha] = readCssColor(color)
  return formatHexColor([red, green, blue, alpha])
}

/**
 * Fills the gaps of imported and stored themes. It reads the page at each call, so the colours are
 * those of the default theme's current stylesheet.
 */
const defaultThemeColors = (scheme: ColorScheme): ThemeColors =>
  readThemeTokens({ themeId: "default", isDark: scheme === "dark" }).colors

/**
 * The id becomes part of a CSS selector and of the root's data-theme, so quotes, brackets and
 * spaces must not get through.
 */
const idPattern = /^[a-z0-9]{1,24}$/

/**
 * Gives a list of one theme or none, so that flatMap drops what can't be read. An entry has to
 * pass the checks for files as well as that of its id.
 */
const readStored = (stored: unknown): UserTheme[] => {
  if (!isRecord(stored) || typeof stored.id !== "string" || !idPattern.test(stored.id)) return []
  const read = validateThemeFile(stored, defaultThemeColors)
  if (!read.ok) return []
  const name = read.theme.name || translate("themeMenu.myTheme")
  return [{ ...read.theme, name, id: stored.id }]
}

/** Themes that this version can't read stay stored for newer versions. */
export const userThemes = sharedSetting<readonly UserTheme[]>({
  key: "userThemes",
  scope: "user",
  // Text that is missing, broken or not an array gives an empty list, while one unreadable entry
  // doesn't cost the others.
  parse: text => {
    const stored = parseJsonText(text)
    return Array.isArray(stored) ? stored.flatMap(readStored) : []
  },
  // toThemeFile leaves out the id, so it is added here. Without it readStored would drop the theme
  // at the next load.
  serialize: list => JSON.stringify(list.map(theme => ({ ...toThemeFile(theme), id: theme.id }))),
  delay: 300,
  keepsUnsaved: true,
})

/**
 * A user theme has colours for one scheme, so schemes has a single entry. The id changes form on
 * the way: abc becomes user-abc.
 */
const defOf = (theme: UserTheme): UserThemeDef => ({
  id: userThemeId(theme),
  name: theme.name,
  schemes: [theme.scheme],
  fonts: hasOwnFonts(theme.fonts),
})

// Also runs when there are no themes, since the device may still have a copy of themes that were
// deleted elsewhere.
userThemes.store.subscribe(({ value }) => {
  // The CSS and the definitions come from the same list, so a theme isn't offered without its
  // rules.
  const defs = value.map(defOf)
  showUserThemes({ css: value.map(userThemeCss).join("\n"), defs })
  setUserThemeDefs(defs)
})

// Editing

export const updateUserTheme = (id: string, change: (theme: UserTheme) => UserTheme): void =>
  void userThemes.set(userThemes.get().map(theme => (theme.id === id ? change(theme) : theme)))

/**
 * Eight random characters and the last four of the time in base 36, twelve in all, which idPattern
 * accepts. The remainder keeps each byte to one character: 255 % 36 is 3.
 */
const newThemeId = (): string => {
  const random = [...crypto.getRandomValues(new Uint8Array(8))].map(byte =>
    (byte % 36).toString(36),
  )
  return random.join("") + Date.now().toString(36).slice(-4)
}

/**
 * Both creating and importing end here. The theme enters the list before it is chosen, so that the
 * choice falls on one that is already known.
 */
const add = (theme: Omit<UserTheme, "id">, name: string): UserTheme => {
  const list = userThemes.get()
  const taken = list.map(other => other.name)
  // The id and name stand after the spread, so the unique name replaces the one that came with the
  // theme.
  const added = { ...theme, id: newThemeId(), name: uniqueThemeName(name, taken) }
  void userThemes.set([...list, added])
  setColorTheme(userThemeId(added))
  return added
}

/**
 * Copies the computed values of the theme on the screen, in the current scheme only. The copy
 * therefore doesn't follow later changes to the theme it was made from.
 */
export const createThemeFromCurrent = (): UserTheme => {
  const name = translate("themeMenu.myTheme")
  const scheme = isDark() ? "dark" : "light"
  return add({ name, scheme, edited: [], ...readThemeTokens() }, name)
}

/** Returns the reason if the file was refused. */
export const importThemeFile = async (file: File): Promise<ThemeFileError | null> => {
  // A refused file ends here, before the list or the chosen theme has changed.
  const read = parseThemeFile(await file.text(), defaultThemeColors)
  if (!read.ok) return read.error
  // Takes off .json in any case of letters, along with a theme marker before it: ink.json gives
  // ink. The rest serves as the name only if the file contains none.
  const stem = file.name.replace(/(?:\.(?:morvi|plenk)-os-theme)?\.json$/i, "")
  add(read.theme, read.theme.name || stem || translate("themeMenu.myTheme"))
  return null
}

export const exportThemeFile = (theme: UserTheme): void => {
  const text = JSON.stringify(toThemeFile(theme), null, 2)
  // Windows doesn't allow these characters in file names. Each becomes an underscore, so A/B is
  // saved as A_B.
  const name = theme.name.replace(/[\\/:*?"<>|]/g, "_")
  downloadBlob(new Blob([text], { type: "application/json" }), `${name}.morvi-os-theme.json`)
}

export const openThemeEditor = (id: string): void => {
  // At once: an open dialog would take the focus back from the editor.
  flushSync(closeSettingsDialog)
  // The edited theme is also the chosen one, so the page shows it while the editor is open.
  setColorTheme(userThemeId({ id }))
  themeEditor.open(id)
}

/**
 * Deletes without asking and offers to undo it in a toast. The theme and its place stay in this
 * closure, which is all that the undo needs.
 */
export const deleteUserTheme = (id: string): void => {
  const list = userThemes.get()
  // For an unknown id this is -1 and the theme is undefined. The return below matters then,
  // because toSpliced(-1, 1) would remove the last theme.
  const index = list.findIndex(theme => theme.id === id)
  const theme = list[index]
  if (!theme) return
  // Noted before anything changes, since both the deletion and its undo depend on whether the
  // theme was in use.
  const wasActive = themeStore.getState().theme === userThemeId(theme)
  // Goes before the removal, so that the editor isn't left open on a theme that the list no longer
  // has.
  if (themeEditor.store.getState().themeId === id) themeEditor.close()
  void userThemes.set(list.toSpliced(index, 1))
  if (wasActive) setColorTheme("default")
  showToast(translate("themeMenu.themeDeleted", { name: theme.name }), {
    action: {
      label: translate("themeMenu.undo"),
      // Starts from the list at the time of the press, so themes added since the deletion stay. If
      // the list has become shorter than the old index, toSpliced puts the theme at the end.
      run: () => {
        void userThemes.set(userThemes.get().toSpliced(index, 0, theme))
        if (wasActive) setColorTheme(userThemeId(theme))
      },
    },
  })
}
