import { createStateStore, type StateStore } from "#model/store/stateStore.ts"
import { pause } from "#shared/lib/pause.ts"
import { showSaveFailure } from "../objects/recordChanges.ts"
import { dataStore } from "../store/dataStore.ts"
import type { SettingScope } from "../store/settingRows.ts"
import { watchTable } from "../sync/syncDatabase.ts"
import type { PrefDefinition } from "./preference.ts"

interface SettingOptions<T> {
  readonly key: string
  readonly scope: SettingScope
  /** Answers a valid value whatever is stored; null stands for nothing. */
  readonly parse: (text: string | null) => T
  readonly serialize?: (value: T) => string
  /** The value as this device last knew it, for the time before the stored one is read. */
  readonly copy?: PrefDefinition<T>
  /** For what changes many times a second: how long it has to rest before it is written. */
  readonly delay?: number
  readonly onFailure?: (error: unknown) => void
  /** What could not be saved stays, and is saved with the next change. */
  readonly keepsUnsaved?: true
}

export interface SharedSetting<T> {
  readonly store: StateStore<{
    readonly value: T
    /** False until the stored value was read. Nothing is written before. */
    readonly ready: boolean
  }>
  readonly get: () => T
  /** Ends when the value was written, or taken back after a failure. */
  readonly set: (value: T) => Promise<void>
  readonly load: () => Promise<void>
  /** For settings of the user. Those of the space are read again together. */
  readonly watch: () => () => void
}

interface Version<T> {
  readonly value: T
  /** What it was made from, until it is stored. */
  before: Version<T> | null
  isAsked: boolean
  hasFailed?: true
}

/** The last one that the database has, or will have when all that was asked before is done. */
const written = <T>(version: Version<T>): Version<T> =>
  version.hasFailed && version.before ? written(version.before) : version

/**
 * A setting that is also changed elsewhere: on the user's other devices, or by whoever shares the space.
 * It shows at once and is written afterwards. What others have changed since it was read stays.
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
      // Asked for in its turn: what failed until then is written with this one.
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
  if (delay) globalThis.addEventListener?.("pagehide", write)

  const load = async (): Promise<void> => {
    while (!latest.isAsked && store.getState().ready) await pause(delay)
    const before = latest
    const { value: text } = await dataStore.getSetting({ key, scope })
    // What was changed meanwhile is newer than the answer.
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
