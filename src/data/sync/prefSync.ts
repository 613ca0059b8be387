import { createQueue } from "#shared/lib/queue.ts"
import { accountPrefTexts } from "../prefs/accountPrefs.ts"
import { storedText } from "../prefs/localValues.ts"
import {
  type AccountPrefRows,
  chosenBeforeSignIn,
  isUnsynced,
  prefWriteCount,
  saveAccountPref,
  setAccountPrefRows,
  takeUnsyncedKeys,
  tellFollowers,
} from "../prefs/preference.ts"
import { insertRow } from "../store/insertRow.ts"
import { syncDatabase, watchTable } from "./syncDatabase.ts"

/** The id of the user whose values are in local storage. */
const prefsOwner = storedText("plenk-os:prefs-owner")

let accountRows: AccountPrefRows | null = null

/**
 * Reads of the account's rows run one after another, so that older rows never replace newer ones.
 */
const inTurn = createQueue()

const pull = async (rows: AccountPrefRows, mayPush: boolean): Promise<void> => {
  const writesBefore = new Map(accountPrefTexts.map(pref => [pref.key, prefWriteCount(pref.key)]))
  const texts = await rows.load()
  if (!texts) return
  const changed: string[] = []
  const saves: Promise<void>[] = []
  for (const pref of accountPrefTexts) {
    const { key, item } = pref
    // A value that was set here and hasn't reached the account yet is newer than the row.
    if (isUnsynced(key) || prefWriteCount(key) !== writesBefore.get(key)) continue
    const local = pref.read()
    const remote = texts.get(item)
    if (remote === undefined && (mayPush || chosenBeforeSignIn.read() === key)) {
      if (local !== null) saves.push(saveAccountPref(key, item, local))
    } else if (local !== (remote ?? null) && pref.write(remote ?? null)) {
      changed.push(key)
    }
  }
  chosenBeforeSignIn.remove()
  tellFollowers(changed)
  await Promise.all(saves)
}

/** Takes over the account's values. Does nothing before the sync of preferences has started. */
export const pullAccountPrefs = (mayPush: boolean): Promise<void> => {
  const rows = accountRows
  return rows ? inTurn(() => pull(rows, mayPush)) : Promise.resolve()
}

/** Runs once per page. If local storage has another user's values, this user's replace them. */
export const startPrefSync = async (rows: AccountPrefRows, userId: string): Promise<void> => {
  if (accountRows) return
  accountRows = rows
  setAccountPrefRows(rows)
  const owner = prefsOwner.read()
  const sameOwner = owner === null || owner === userId
  prefsOwner.write(userId)
  const unsynced = takeUnsyncedKeys()
  if (sameOwner) {
    const waiting = accountPrefTexts.filter(({ key }) => unsynced.includes(key))
    await Promise.all(waiting.map(({ key, item, read }) => saveAccountPref(key, item, read())))
  }
  try {
    await pullAccountPrefs(sameOwner)
  } finally {
    rows.watch(() => pullAccountPrefs(true))
  }
}

/** Reads and writes the rows of `user_settings` that hold preferences. */
export const accountPrefRows: AccountPrefRows = {
  load: async () => {
    const rows = await syncDatabase.getAll<{ item: string | null; value: string }>(
      "SELECT item, value FROM user_settings WHERE key = 'prefs'",
    )
    const texts = new Map<string, string | null>()
    for (const { item, value } of rows) {
      try {
        const text: unknown = JSON.parse(value)
        texts.set(item ?? "", typeof text === "string" ? text : null)
      } catch {}
    }
    // No user means that another tab has signed out, and deleted the account's rows from this
    // device.
    const user = await syncDatabase.getOptional("SELECT 1 FROM users LIMIT 1")
    return user ? texts : null
  },

  save: async (item, raw) => {
    const value = JSON.stringify(raw)
    const now = new Date().toISOString()
    await syncDatabase.writeTransaction(async tx => {
      const row = await tx.getOptional<{ id: string; value: string }>(
        "SELECT id, value FROM user_settings WHERE key = 'prefs' AND item = ?",
        [item],
      )
      if (row) {
        if (row.value === value) return
        await tx.execute("UPDATE user_settings SET value = ?, updated_at = ? WHERE id = ?", [
          value,
          now,
          row.id,
        ])
        return
      }
      const user = await tx.getOptional<{ id: string }>("SELECT id FROM users LIMIT 1")
      if (!user) throw new Error("user not synced yet")
      const owned = { id: crypto.randomUUID(), user_id: user.id, version: 0, updated_at: now }
      await insertRow(tx, "user_settings", { ...owned, key: "prefs", item, value })
    })
  },

  watch: onChange => watchTable("user_settings", onChange, 300),
}
