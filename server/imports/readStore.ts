import Database from "better-sqlite3"
import type { Store } from "../store/openStore.ts"
import { createRowStore } from "../store/rowStore.ts"

/** The server's database for other threads and processes, which can only read it. */
export type ReadStore = Pick<Store, "db" | "readRow">

export const openReadStore = (file: string): ReadStore => {
  const db = new Database(file, { readonly: true, timeout: 10_000 })
  return { db, readRow: createRowStore(db, () => {}).readRow }
}

const clearingPauseMs = 1000

/**
 * Returns a function that writes SQLite's log into the database, at most once a second. This takes longer
 * than the writing itself, so an import's process does it and not the server.
 */
export const createLogClearing = (file: string): ((isLast?: boolean) => void) => {
  const db = new Database(file, { timeout: 10_000 })
  let clearedAt = Date.now()
  return (isLast = false) => {
    if (!isLast && Date.now() - clearedAt < clearingPauseMs) return
    db.pragma("wal_checkpoint(PASSIVE)")
    clearedAt = Date.now()
  }
}
