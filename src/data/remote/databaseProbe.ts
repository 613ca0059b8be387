/*
 * Asks the local database who owns it and what it holds. Selecting from a table that doesn't exist
 * fails in SQLite, so `hasMetaTable` comes before `owner`, and `hasSpacesTable` before `hasSpace`.
 */
import type { DatabaseProbe } from "../account/accountSwitch.ts"
import { pendingChangeCount, syncDatabase } from "../sync/syncDatabase.ts"

const finds = async (sql: string): Promise<boolean> =>
  (await syncDatabase.getOptional(sql)) !== null

const hasTable = (name: string) =>
  finds(`SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = '${name}'`)

export const databaseProbe: DatabaseProbe = {
  init: () => syncDatabase.waitForReady(),
  hasMetaTable: () => hasTable("local_meta"),
  owner: async () => {
    const sql = "SELECT value FROM local_meta WHERE key = 'user_id'"
    // Undefined when no owner is recorded.
    return (await syncDatabase.getOptional<{ value: string }>(sql))?.value
  },
  queued: pendingChangeCount,
  hasSpacesTable: () => hasTable("spaces"),
  hasSpace: () => finds("SELECT 1 FROM spaces LIMIT 1"),
}
