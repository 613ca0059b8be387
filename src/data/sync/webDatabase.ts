import { LogLevels } from "@powersync/common"
import { WASQLiteVFS, WebPowerSyncDatabase } from "@powersync/web"
import { isNewDevice } from "../account/accountSwitch.ts"
import { isDatabaseInIndexedDb } from "../open/storagePlace.ts"
import type { DatabaseFactory } from "./syncDatabase.ts"

/**
 * The sync client prepares its own tables at each start, which takes as long as showing a note. Here it
 * begins with that when something is first written or synced. Reads only wait for the file: whether that
 * has our tables is for the open to find out.
 */
class DeviceDatabase extends WebPowerSyncDatabase {
  #begin = () => {}
  readonly #begun = new Promise<void>(resolve => {
    this.#begin = resolve
  })

  override async _initialize() {
    // Called by the constructor of the class above: the members of this one are there after the wait.
    await super._initialize()
    if (!isNewDevice) await this.resolveOfflineSyncStatus().catch(() => {})
    await this.#begun
  }

  override waitForReady() {
    this.#begin()
    return super.waitForReady()
  }

  override getAll<Row>(sql: string, parameters?: unknown[]): Promise<Row[]> {
    return this.database.getAll<Row>(sql, parameters)
  }

  override getOptional<Row>(sql: string, parameters?: unknown[]): Promise<Row | null> {
    return this.database.getOptional<Row>(sql, parameters)
  }

  override get<Row>(sql: string, parameters?: unknown[]): Promise<Row> {
    return this.database.get<Row>(sql, parameters)
  }
}

/** The device database, shared by all tabs. */
export const openWebDatabase: DatabaseFactory = ({ schema, fileName, logger, workerLogs }) => {
  const vfs = isDatabaseInIndexedDb() ? WASQLiteVFS.IDBBatchAtomicVFS : WASQLiteVFS.OPFSCoopSyncVFS
  const database = new DeviceDatabase({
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
