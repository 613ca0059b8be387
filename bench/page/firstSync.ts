// A page that does nothing but fill its database. `?memory` keeps that out of the file system.
import { PowerSyncDatabase, WASQLiteVFS } from "@powersync/web"
import { fetchAccount } from "#data/account/account.ts"
import { openSyncDatabase } from "#data/open/openSyncDatabase.ts"
import { setDatabaseFactory, syncDatabase } from "#data/sync/syncDatabase.ts"
import { openWebDatabase } from "#data/sync/webDatabase.ts"

/**
 * Compared as a whole: `?memory&x=1` would get the ordinary web database.
 */
const inMemory = location.search === "?memory"

// Must be set before `run()` below opens the database.
setDatabaseFactory(
  inMemory
    ? ({ schema, fileName }) =>
        new PowerSyncDatabase({
          schema,
          database: { dbFilename: fileName, vfs: WASQLiteVFS.InMemoryVfs },
        })
    : openWebDatabase,
)

const run = async () => {
  const account = await fetchAccount()
  // The clock starts once the account is there, and stops before the rows are counted, so neither
  // request is part of the time.
  const start = performance.now()
  await openSyncDatabase(account?.user.id ?? "")
  const ms = performance.now() - start
  const { rows } = await syncDatabase.get<{ rows: number }>("SELECT count(*) AS rows FROM objects")
  return { ms, rows }
}

// Holds a promise, which whoever drives the page has to await.
Object.assign(globalThis, { firstSync: run() })
