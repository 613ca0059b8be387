import { LogLevels } from "@powersync/common"
import { PowerSyncDatabase, type ResolvedWebSQLOpenOptions, WASQLiteVFS } from "@powersync/web"
import { isNewDevice } from "../account/accountSwitch.ts"
import { isDatabaseInIndexedDb } from "../open/storagePlace.ts"
import { takeFirstWorker } from "./firstWorker.ts"
import type { DatabaseFactory } from "./syncDatabase.ts"

/** Leaves it to the sync client to start a worker when the page has none. */
const startedWorker = () => {
  const worker = takeFirstWorker()
  if (!worker) return {}
  return {
    worker: (options: ResolvedWebSQLOpenOptions) => {
      // The client sends these options on to its other worker, and a function can't be sent.
      delete options.worker
      return worker
    },
  }
}

/** The device database, shared by all tabs. */
export const openWebDatabase: DatabaseFactory = ({ schema, fileName, logger, workerLogs }) => {
  const place = isDatabaseInIndexedDb()
    ? { vfs: WASQLiteVFS.IDBBatchAtomicVFS }
    : { vfs: WASQLiteVFS.OPFSCoopSyncVFS, ...startedWorker() }
  const database = new PowerSyncDatabase({
    schema,
    logger,
    database: { dbFilename: fileName, ...place },
    sync: { logLevel: workerLogs ? LogLevels.debug : LogLevels.warn },
  })
  // Private windows take a millisecond for each access to a file, however much it reads or writes:
  // large pages make their first sync three times faster. This counts only for a new file, and only
  // before anything is written to it, so it must be the first thing asked of the connection.
  if (isNewDevice) database.database.execute("PRAGMA page_size = 32768").catch(() => {})
  return database
}
