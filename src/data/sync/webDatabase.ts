import { LogLevels } from "@powersync/common"
import { PowerSyncDatabase, WASQLiteVFS } from "@powersync/web"
import { isNewDevice } from "../account/accountSwitch.ts"
import { isDatabaseInIndexedDb } from "../open/storagePlace.ts"
import type { DatabaseFactory } from "./syncDatabase.ts"

/** The device database, shared by all tabs. */
export const openWebDatabase: DatabaseFactory = ({ schema, fileName, logger, workerLogs }) => {
  const vfs = isDatabaseInIndexedDb() ? WASQLiteVFS.IDBBatchAtomicVFS : WASQLiteVFS.OPFSCoopSyncVFS
  const database = new PowerSyncDatabase({
    schema,
    logger,
    database: { dbFilename: fileName, vfs },
    sync: { logLevel: workerLogs ? LogLevels.debug : LogLevels.warn },
  })
  // Private windows take a millisecond for each access to a file, however much it reads or writes:
  // large pages make their first sync three times faster. This counts only for a new file, and only
  // before anything is written to it, so it must be the first thing asked of the connection.
  if (isNewDevice) database.database.execute("PRAGMA page_size = 32768").catch(() => {})
  return database
}
