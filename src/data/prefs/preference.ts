/**
 * Three kinds of settings: `devicePref` for what belongs to this screen or browser, `accountPref` for one
 * small choice that follows the user (by `prefSync.ts`), and `sharedSetting` for lists and tables, in which
 * each device may change another entry (by `settingRows.ts`).
 */
import { createStateStore, type StateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { choiceOf, textsIn } from "#shared/lib/textOf.ts"
import { onStoredElsewhere, storedJson, storedText } from "./localValues.ts"

/** How a value is written to local storage as text; null means that no text is stored. */
export interface PrefCodec<T> {
  /** May throw: the preference then takes its fallback. */
  parse(raw: string | null): T
  serialize(value: T): string | null
  fallback(): T
}

export const textCodec = <T>(codec: {
  parse: (raw: string | null) => T
  serialize: (value: T) => string | null
  fallback?: () => T
}): PrefCodec<T> => ({ fallback: () => codec.parse(null), ...codec })

/** Stores one of several words. Any other stored text is read as the first of them. */
export const choiceCodec = <Choice extends string>(
  choices: readonly [Choice, ...(readonly Choice[])],
): PrefCodec<Choice> =>
  textCodec({ parse: raw => choiceOf(choices, raw), serialize: choice => choice })

/** `restore` must return a valid value for any input, including null. */
export const jsonCodec = <T>(restore: (value: unknown) => T): PrefCodec<T> => ({
  parse: raw => restore(parseJsonText(raw)),
  serialize: value => JSON.stringify(value),
  fallback: () => restore(null),
})

/** A small value of one user, kept under its key in local storage. */
export interface PrefDefinition<T> {
  readonly key: string
  /** "account" values follow the user to other devices. */
  readonly scope: "device" | "account"
  /** The name of the value's row in the account's settings; null for values of the device. */
  readonly item: string | null
  /** Whether changes from another device show at once, or only when the value is next read. */
  readonly followRemote: boolean
  readRaw(): string | null
  writeRaw(raw: string | null): boolean
  read(): T
  /** Unlike `read`, tells a value that can't be read from the default. */
  tryRead(): { ok: true; value: T } | { ok: false }
  /** Writes on this device only; `setPref` also saves to the account. */
  write(value: T): boolean
  toRaw(value: T): string | null
}

/** A preference of any type, for lists. */
// biome-ignore lint/suspicious/noExplicitAny: the value's type differs from entry to entry.
type AnyPref = PrefDefinition<any>

/** Used by `devicePref` and `accountPref`, which the rest of the application calls. */
export const definePref = <T>(
  codec: PrefCodec<T>,
  place: Pick<PrefDefinition<T>, "key" | "scope" | "item" | "followRemote">,
): PrefDefinition<T> => {
  const text = storedText(place.key)
  const tryRead: PrefDefinition<T>["tryRead"] = () => {
    const stored = text.tryRead()
    if (!stored.ok) return stored
    try {
      return { ok: true, value: codec.parse(stored.text) }
    } catch {
      return { ok: false }
    }
  }
  return {
    ...place,
    readRaw: text.read,
    writeRaw: text.write,
    tryRead,
    read: () => {
      const result = tryRead()
      return result.ok ? result.value : codec.fallback()
    },
    write: value => {
      try {
        return text.write(codec.serialize(value))
      } catch {
        return false
      }
    },
    toRaw: codec.serialize,
  }
}

export const devicePref = <T>(key: string, codec: PrefCodec<T>): PrefDefinition<T> =>
  definePref(codec, { key, scope: "device", item: null, followRemote: false })

// Values of the account

/** Access to the account's rows of preferences, as raw texts by item. */
export interface AccountPrefRows {
  /**
   * A null text is a row without text. Null instead of the map means that the account isn't known
   * yet.
   */
  load(): Promise<ReadonlyMap<string, string | null> | null>
  save(item: string, raw: string | null): Promise<void>
  watch(onChange: () => void): () => void
}

const unsyncedKeys = storedJson("plenk-os:prefs-unsynced", textsIn)

/**
 * The key of a value that was chosen before the sign-in. Whoever signs in begins with it, unless the account has its
 * own, and also on a device with the values of somebody else.
 */
export const chosenBeforeSignIn = storedText("plenk-os:pref-before-sign-in")

let accountRows: AccountPrefRows | null = null
/** How often each key was set in this page, so that only its last save marks it as synced. */
const writes = new Map<string, number>()

export const setAccountPrefRows = (rows: AccountPrefRows): void => {
  accountRows = rows
}

export const isUnsynced = (key: string): boolean => unsyncedKeys.read().includes(key)

export const prefWriteCount = (key: string): number => writes.get(key) ?? 0

export const takeUnsyncedKeys = (): string[] => {
  const keys = unsyncedKeys.read()
  unsyncedKeys.remove()
  return keys
}

/**
 * The key stays listed as unsynced until the account's row has its value. If the page closes before
 * that, the next one saves it, and rows that are read meanwhile don't overwrite it.
 */
export const saveAccountPref = async (
  key: string,
  item: string,
  raw: string | null,
): Promise<void> => {
  const write = prefWriteCount(key) + 1
  writes.set(key, write)
  if (!isUnsynced(key)) unsyncedKeys.write([...unsyncedKeys.read(), key])
  if (!accountRows) return
  try {
    await accountRows.save(item, raw)
  } catch {
    return
  }
  if (prefWriteCount(key) !== write) return
  const remaining = unsyncedKeys.read().filter(other => other !== key)
  if (remaining.length > 0) unsyncedKeys.write(remaining)
  else unsyncedKeys.remove()
}

// Following other devices

const followers = new Map<string, Set<() => void>>()

/** Runs the callback when another device has changed one of the preferences with `followRemote`. */
export const onPrefsFollowRemote = (
  prefs: readonly AnyPref[],
  callback: () => void,
): (() => void) => {
  const keys = prefs.filter(pref => pref.followRemote).map(pref => pref.key)
  for (const key of keys) {
    const callbacks = followers.get(key) ?? new Set()
    // Other tabs share local storage with this one, so their changes are heard there.
    if (!followers.has(key)) onStoredElsewhere(key, () => tellFollowers([key]))
    followers.set(key, callbacks.add(callback))
  }
  return () => {
    for (const key of keys) followers.get(key)?.delete(callback)
  }
}

/** Runs each callback once, however many of its preferences changed. */
export const tellFollowers = (changedKeys: Iterable<string>): void => {
  const callbacks = new Set<() => void>()
  for (const key of changedKeys) {
    for (const callback of followers.get(key) ?? []) callbacks.add(callback)
  }
  for (const callback of callbacks) callback()
}

// Live values

type LivePref<T> = StateStore<{ readonly value: T }>

const liveStores = new Map<string, LivePref<unknown>>()

/** The store behind `usePref`, made at the first use of the preference. */
export const livePref = <T>(pref: PrefDefinition<T>): LivePref<T> => {
  const known = liveStores.get(pref.key)
  if (known) return known as LivePref<T>
  const store = createStateStore({ value: pref.read() })
  liveStores.set(pref.key, store as LivePref<unknown>)
  onPrefsFollowRemote([pref], () => store.setState({ value: pref.read() }))
  return store
}

export const currentPref = <T>(pref: PrefDefinition<T>): T =>
  liveStores.has(pref.key) ? livePref(pref).getState().value : pref.read()

/** Stores the raw text on this device and, for a preference of the account, also in its row. */
const writePrefRaw = (pref: AnyPref, raw: string | null): void => {
  pref.writeRaw(raw)
  if (pref.item !== null) void saveAccountPref(pref.key, pref.item, raw)
}

export const setPref = <T>(pref: PrefDefinition<T>, value: T): void => {
  writePrefRaw(pref, pref.toRaw(value))
  if (liveStores.has(pref.key)) livePref(pref).setState({ value })
}

/** With `select`, the view is only drawn again when the selected part changes. */
export function usePref<T>(pref: PrefDefinition<T>): T
export function usePref<T, Part>(pref: PrefDefinition<T>, select: (value: T) => Part): Part
export function usePref<T>(
  pref: PrefDefinition<T>,
  select: (value: T) => unknown = value => value,
) {
  return useStateStore(livePref(pref), ({ value }) => select(value))
}
