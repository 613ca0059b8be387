import { storedJson } from "./localValues.ts"

/** The account's rows of preferences: raw texts by item. */
export interface AccountPrefRows {
  /** Null stands for a row that holds no text, and in place of the map for an account that isn't here. */
  load(): Promise<ReadonlyMap<string, string | null> | null>
  save(item: string, raw: string | null): Promise<void>
  watch(onChange: () => void): () => void
}

const unsyncedKeys = storedJson("plenk-os:prefs-unsynced", (value): string[] =>
  Array.isArray(value) ? value.filter(key => typeof key === "string") : [],
)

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
