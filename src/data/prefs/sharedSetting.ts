import { createStateStore, type StateStore } from "#model/store/stateStore.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { pause } from "#shared/lib/pause.ts"
import { showSaveFailure } from "../objects/recordChanges.ts"
import { dataStore } from "../store/dataStore.ts"
import type { SettingScope } from "../store/settingRows.ts"
import { watchTable } from "../sync/syncDatabase.ts"
import type { PrefDefinition } from "./preference.ts"

interface SettingOptions<T> {
  readonly key: string
  readonly scope: SettingScope
  /** Must return a valid value for any text; null means that nothing is stored. */
  readonly parse: (text: string | null) => T
  readonly serialize?: (value: T) => string
  /** A preference that keeps the last known value, to be shown until the database is read. */
  readonly copy?: PrefDefinition<T>
  /**
   * For values that change many times a second: milliseconds without a change before the value is
   * written.
   */
  readonly delay?: number
  readonly onFailure?: (error: unknown) => void
  /** Keeps a value that could not be saved, and saves it with the next change. */
  readonly keepsUnsaved?: true
}

export interface SharedSetting<T> {
  readonly store: StateStore<{
    readonly value: T
    /** False until the stored value was read; until then nothing is written. */
    readonly ready: boolean
  }>
  readonly get: () => T
  /** Resolves when the value was written, or taken back after a failure. */
  readonly set: (value: T) => Promise<void>
  readonly load: () => Promise<void>
  /** For settings of the user only: settings of the space are read again together. */
  readonly watch: () => () => void
}

interface Version<T> {
  readonly value: T
  /** The version before this change; null once the change is stored. */
  before: Version<T> | null
  isAsked: boolean
  hasFailed?: true
}

/** The newest version that didn't fail to be written, at or before the given one. */
const written = <T>(version: Version<T>): Version<T> =>
  version.hasFailed && version.before ? written(version.before) : version

/**
 * A setting that other devices and people may change too. A new value shows at once and is written
 * afterwards, without undoing what others have changed since it was read.
 */
export const sharedSetting = <T>({
  key,
  scope,
  parse,
  serialize = JSON.stringify,
  copy,
  delay = 0,
  onFailure = showSaveFailure,
  keepsUnsaved,
}: SettingOptions<T>): SharedSetting<T> => {
  const store = createStateStore<{ readonly value: T; readonly ready: boolean }>({
    value: copy ? copy.read() : parse(null),
    ready: false,
  })
  const get = () => store.getState().value
  let latest: Version<T> = { value: get(), before: null, isAsked: true }
  let timer: ReturnType<typeof setTimeout> | undefined

  const show = (version: Version<T>): void => {
    latest = version
    if (version.value !== get()) copy?.write(version.value)
    store.setState({ value: version.value })
  }

  const write = async (): Promise<void> => {
    const version = latest
    const { value, before } = version
    if (version.isAsked || !before || !store.getState().ready) return
    version.isAsked = true
    try {
      // Evaluated when the write's turn has come. A version that failed by then isn't in the
      // database, so its change is written again with this one.
      const seen = () => serialize(written(before).value)
      await dataStore.setSetting({ key, scope, value: serialize(value), seen })
      version.before = null
    } catch (error) {
      version.hasFailed = true
      if (latest === version && !keepsUnsaved) show(written(version))
      onFailure(error)
    }
  }

  const set = async (value: T): Promise<void> => {
    show({ value, before: latest.isAsked ? latest : latest.before, isAsked: false })
    if (!delay) return write()
    clearTimeout(timer)
    timer = setTimeout(write, delay)
  }
  if (delay) atPageEnd("save", write, write)

  const load = async (): Promise<void> => {
    while (!latest.isAsked && store.getState().ready) await pause(delay)
    const before = latest
    const { value: text } = await dataStore.getSetting({ key, scope })
    // The user has changed the value during the read, so the answer is outdated.
    if (latest !== before) return load()
    if (!before.isAsked) {
      store.setState({ ready: true })
      await write()
      return load()
    }
    const stored = parse(text)
    const isSame = serialize(stored) === serialize(get())
    show({ value: isSame ? get() : stored, before: null, isAsked: true })
    store.setState({ ready: true })
  }

  return { store, get, set, load, watch: () => watchTable("user_settings", load, 300) }
}
