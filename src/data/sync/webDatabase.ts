import { LogLevels } from "@powersync/common"
import { PowerSyncDatabase, WASQLiteVFS } from "@powersync/web"
import type { DatabaseFactory } from "./syncDatabase.ts"

/** The device database in the browser's private file system, shared by all tabs. */
export const openWebDatabase: DatabaseFactory = ({ schema, fileName, logger, workerLogs }) =>
  new PowerSyncDatabase({
    schema,
    logger,
    database: { dbFilename: fileName, vfs: WASQLiteVFS.OPFSCoopSyncVFS },
    sync: { logLevel: workerLogs ? LogLevels.debug : LogLevels.warn },
  })
