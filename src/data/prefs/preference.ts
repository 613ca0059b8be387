import { createStateStore, type StateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { textsIn } from "#shared/lib/textOf.ts"
import { onStoredElsewhere, storedJson, storedText } from "./localValues.ts"

/** How a value lies in local storage; null stands for no text at all. */
export interface PrefCodec<T> {
  /** May throw; the preference then has its fallback. */
  parse(raw: string | null): T
  serialize(value: T): string | null
  fallback(): T
}

export const textCodec = <T>(codec: {
  parse: (raw: string | null) => T
  serialize: (value: T) => string | null
  fallback?: () => T
}): PrefCodec<T> => ({ fallback: () => codec.parse(null), ...codec })

/** `restore` answers a valid value whatever it is given, null included. */
export const jsonCodec = <T>(restore: (value: unknown) => T): PrefCodec<T> => ({
  parse: raw => restore(parseJsonText(raw)),
  serialize: value => JSON.stringify(value),
  fallback: () => restore(null),
})

/** A small value of one user, kept under its key in local storage. */
export interface PrefDefinition<T> {
  readonly key: string
  /** Values of the account follow the user to other devices. */
  readonly scope: "device" | "account"
  /** The name of its row among the account's settings. */
  readonly item: string | null
  /** Whether a change made on another device shows at once, or only at the next read. */
  readonly followRemote: boolean
  readRaw(): string | null
  writeRaw(raw: string | null): boolean
  read(): T
  /** Tells a value that cannot be read from the default. */
  tryRead(): { ok: true; value: T } | { ok: false }
  /** Writes on this device only; `setPref` also saves to the account. */
  write(value: T): boolean
  toRaw(value: T): string | null
}

/** For lists of preferences of all kinds. */
// biome-ignore lint/suspicious/noExplicitAny: the value's type differs from entry to entry.
type AnyPref = PrefDefinition<any>

/** For `devicePref` and `accountPref`. */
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

/** The account's rows of preferences: raw texts by item. */
export interface AccountPrefRows {
  /** Null stands for a row that holds no text, and in place of the map for an account that isn't here. */
  load(): Promise<ReadonlyMap<string, string | null> | null>
  save(item: string, raw: string | null): Promise<void>
  watch(onChange: () => void): () => void
}

const unsyncedKeys = storedJson("plenk-os:prefs-unsynced", textsIn)

let accountRows: AccountPrefRows | null = null
/** How often a preference was set in this page; only the last save of a key settles it. */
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
 * The key is listed as unsynced until its value has reached the account's row, so that a page that
 * closes meanwhile saves it next time, and rows read in between don't overwrite it.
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
  const left = unsyncedKeys.read().filter(other => other !== key)
  if (left.length > 0) unsyncedKeys.write(left)
  else unsyncedKeys.remove()
}

// Following other devices

const followers = new Map<string, Set<() => void>>()

/** Runs the callback when a change from another device reaches one of the following preferences. */
export const onPrefsFollowRemote = (
  prefs: readonly AnyPref[],
  callback: () => void,
): (() => void) => {
  const keys = prefs.filter(pref => pref.followRemote).map(pref => pref.key)
  for (const key of keys) {
    const callbacks = followers.get(key) ?? new Set()
    // The tabs of a browser share their values, so there is nothing new for them in the account's.
    if (!followers.has(key)) onStoredElsewhere(key, () => tellFollowers([key]))
    followers.set(key, callbacks.add(callback))
  }
  return () => {
    for (const key of keys) followers.get(key)?.delete(callback)
  }
}

/** Each callback runs once, however many of its preferences changed. */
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

/** The value as the running views see it, from the first use on. */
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

/** Stores the raw text here and, for a preference of the account, there too. */
const writePrefRaw = (pref: AnyPref, raw: string | null): void => {
  pref.writeRaw(raw)
  if (pref.item !== null) void saveAccountPref(pref.key, pref.item, raw)
}

export const setPref = <T>(pref: PrefDefinition<T>, value: T): void => {
  writePrefRaw(pref, pref.toRaw(value))
  if (liveStores.has(pref.key)) livePref(pref).setState({ value })
}

/** With `select`, the view is drawn again only when the selected part is another value. */
export function usePref<T>(pref: PrefDefinition<T>): T
export function usePref<T, Part>(pref: PrefDefinition<T>, select: (value: T) => Part): Part
export function usePref<T>(
  pref: PrefDefinition<T>,
  select: (value: T) => unknown = value => value,
) {
  return useStateStore(livePref(pref), ({ value }) => select(value))
}
