import Database from "better-sqlite3"
import type { Store } from "../store/openStore.ts"
import { createRowStore } from "../store/rowStore.ts"

/** The server's database as another thread may have it: it sees what was written, and writes nothing. */
export type ReadStore = Pick<Store, "db" | "readRow">

export const openReadStore = (file: string): ReadStore => {
  const db = new Database(file, { readonly: true, timeout: 10_000 })
  return { db, readRow: createRowStore(db, () => {}).readRow }
}

const clearingPauseMs = 1000

/**
 * What is written stands in a log first, and has to be brought to its place in the database now and
 * then. That takes longer than the writing, so an import's thread does it and not the server's own.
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
