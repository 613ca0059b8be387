/** The themes that the user made: they follow the user to all devices. */
import { closeSettingsDialog, themeEditor } from "#core/navigation/dialogs/dialogStores.ts"
import {
  isDark,
  setColorTheme,
  setUserThemeDefs,
  themeStore,
} from "#core/navigation/theme/themeStore.ts"
import { showUserThemes } from "#core/navigation/theme/userThemeCache.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { watchTable } from "#data/sync/syncDatabase.ts"
import { translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { downloadBlob } from "#shared/lib/downloads.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { hasOwnFonts } from "#shared/lib/theme/themeShape.ts"
import { type UserThemeDef, userThemeId } from "#shared/lib/theme/themes.ts"
import type { UserTheme } from "#shared/lib/theme/userTheme.ts"
import { showToast } from "#shared/lib/toasts.ts"
import {
  parseThemeFile,
  type ThemeFileError,
  toThemeFile,
  uniqueThemeName,
  userThemeCss,
  validateThemeFile,
} from "./themeFile.ts"
import { defaultThemeColors, readThemeTokens } from "./themeOnScreen.ts"

export const userThemesStore = createStateStore<{ readonly list: readonly UserTheme[] }>({
  list: [],
})

const setting = { key: "userThemes", scope: "user" } as const

const defOf = (theme: UserTheme): UserThemeDef => ({
  id: userThemeId(theme),
  name: theme.name,
  schemes: [theme.scheme],
  fonts: hasOwnFonts(theme.fonts),
})

const applyUserThemes = (list: readonly UserTheme[]): void => {
  userThemesStore.setState({ list })
  const defs = list.map(defOf)
  showUserThemes({ css: list.map(userThemeCss).join("\n"), defs })
  setUserThemeDefs(defs)
}

// Saving

/** A stored theme that this version cannot read. It stays where it was, for the one that can. */
interface UnreadTheme {
  readonly index: number
  readonly entry: unknown
}

let unread: readonly UnreadTheme[] = []

/** Before the first reading nobody knows what there is, so nothing is written over it. */
let isLoaded = false

/** What the list was read from; undefined once it was changed here. */
let readFrom: string | null | undefined

/** What this page has last read or written. Other devices may have added to it since. */
let known = "[]"

const saveDelay = 300
let timer: ReturnType<typeof setTimeout> | undefined
/** Quick changes may be written one behind the other. */
let writing = 0

const write = async (): Promise<void> => {
  clearTimeout(timer)
  timer = undefined
  if (!isLoaded) return
  const stored: unknown[] = userThemesStore
    .getState()
    .list.map(theme => ({ ...toThemeFile(theme), id: theme.id }))
  for (const { index, entry } of unread) stored.splice(index, 0, entry)
  const value = JSON.stringify(stored)
  const seen = known
  // The next write follows this one, also when it begins before this one has ended.
  known = value
  writing += 1
  try {
    await dataStore.setSetting({ ...setting, value, seen })
  } catch (error) {
    if (known === value) known = seen
    throw error
  } finally {
    writing -= 1
  }
}

globalThis.addEventListener?.("pagehide", () => {
  if (timer !== undefined) void write()
})

export const saveUserThemes = (list: readonly UserTheme[]): void => {
  readFrom = undefined
  applyUserThemes(list)
  clearTimeout(timer)
  timer = setTimeout(() => void write(), saveDelay)
}

// Loading

const idPattern = /^[a-z0-9]{1,24}$/

const readStored = (stored: unknown): UserTheme | null => {
  if (!isRecord(stored) || typeof stored.id !== "string" || !idPattern.test(stored.id)) return null
  const read = validateThemeFile(stored, defaultThemeColors)
  if (!read.ok) return null
  const name = read.theme.name || translate("themeMenu.myTheme")
  return { ...read.theme, name, id: stored.id }
}

export const loadUserThemes = async (): Promise<void> => {
  const { value } = await dataStore.getSetting(setting)
  // What was changed meanwhile is newer, and its own writing brings the next reading. Most changes
  // of the account's settings are about something else.
  if (isLoaded && (timer !== undefined || writing > 0 || value === readFrom)) return
  const stored = parseJsonText(value)
  const entries: readonly unknown[] = Array.isArray(stored) ? stored : []
  const themes = entries.map(readStored)
  unread = entries.flatMap((entry, index) => (themes[index] ? [] : { index, entry }))
  const list = themes.filter(theme => theme !== null)
  const madeBefore = isLoaded ? [] : userThemesStore.getState().list
  isLoaded = true
  known = value ?? "[]"
  if (madeBefore.length) {
    saveUserThemes([...list, ...madeBefore])
    return
  }
  readFrom = value
  // Also when there are none: the device may still show themes that were deleted elsewhere.
  applyUserThemes(list)
}

export const watchUserThemes = (): (() => void) => watchTable("user_settings", loadUserThemes, 300)

// Editing

export const updateUserTheme = (id: string, change: (theme: UserTheme) => UserTheme): void =>
  saveUserThemes(
    userThemesStore.getState().list.map(theme => (theme.id === id ? change(theme) : theme)),
  )

const newThemeId = (): string => {
  const random = [...crypto.getRandomValues(new Uint8Array(8))].map(byte =>
    (byte % 36).toString(36),
  )
  return random.join("") + Date.now().toString(36).slice(-4)
}

const add = (theme: Omit<UserTheme, "id">, name: string): UserTheme => {
  const { list } = userThemesStore.getState()
  const taken = list.map(other => other.name)
  const added = { ...theme, id: newThemeId(), name: uniqueThemeName(name, taken) }
  saveUserThemes([...list, added])
  setColorTheme(userThemeId(added))
  return added
}

export const createThemeFromCurrent = (): UserTheme => {
  const name = translate("themeMenu.myTheme")
  const scheme = isDark() ? "dark" : "light"
  return add({ name, scheme, edited: [], ...readThemeTokens() }, name)
}

/** Answers why a file was refused. */
export const importThemeFile = async (file: File): Promise<ThemeFileError | null> => {
  const read = parseThemeFile(await file.text(), defaultThemeColors)
  if (!read.ok) return read.error
  const stem = file.name.replace(/(?:\.(?:morvi|plenk)-os-theme)?\.json$/i, "")
  add(read.theme, read.theme.name || stem || translate("themeMenu.myTheme"))
  return null
}

export const exportThemeFile = (theme: UserTheme): void => {
  const text = JSON.stringify(toThemeFile(theme), null, 2)
  const name = theme.name.replace(/[\\/:*?"<>|]/g, "_")
  downloadBlob(new Blob([text], { type: "application/json" }), `${name}.morvi-os-theme.json`)
}

export const openThemeEditor = (id: string): void => {
  closeSettingsDialog()
  setColorTheme(userThemeId({ id }))
  themeEditor.open(id)
}

export const deleteUserTheme = (id: string): void => {
  const { list } = userThemesStore.getState()
  const index = list.findIndex(theme => theme.id === id)
  const theme = list[index]
  if (!theme) return
  const wasActive = themeStore.getState().theme === userThemeId(theme)
  if (themeEditor.store.getState().themeId === id) themeEditor.close()
  saveUserThemes(list.toSpliced(index, 1))
  if (wasActive) setColorTheme("default")
  showToast(translate("themeMenu.themeDeleted", { name: theme.name }), {
    action: {
      label: translate("themeMenu.undo"),
      run: () => {
        saveUserThemes(userThemesStore.getState().list.toSpliced(index, 0, theme))
        if (wasActive) setColorTheme(userThemeId(theme))
      },
    },
  })
}
