import { LogLevels } from "@powersync/common"
import { WASQLiteVFS, WebPowerSyncDatabase } from "@powersync/web"
import { isNewDevice } from "../account/accountSwitch.ts"
import { isDatabaseInIndexedDb } from "../open/storagePlace.ts"
import type { DatabaseFactory } from "./syncDatabase.ts"

/**
 * The sync client prepares its own tables at each start, which takes as long as showing a note.
 * This class delays that until something is written or synced. Reads only wait for the file to be
 * open, and the caller must know whether it has our tables.
 */
class DeviceDatabase extends WebPowerSyncDatabase {
  #begin = () => {}
  readonly #begun = new Promise<void>(resolve => {
    this.#begin = resolve
  })

  override async _initialize() {
    // The constructor of the parent class calls this, so the members of this class exist only after
    // the first wait.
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

/** Opens the device's database, which all tabs share. */
export const openWebDatabase: DatabaseFactory = ({ schema, fileName, logger, workerLogs }) => {
  const vfs = isDatabaseInIndexedDb() ? WASQLiteVFS.IDBBatchAtomicVFS : WASQLiteVFS.OPFSCoopSyncVFS
  const database = new DeviceDatabase({
    schema,
    logger,
    database: { dbFilename: fileName, vfs },
    sync: { logLevel: workerLogs ? LogLevels.debug : LogLevels.warn },
  })
  // In private windows each access to the file takes a millisecond, whatever its size, and large
  // pages make the first sync three times faster. The size can only be set for a new file, so this
  // must be the first statement.
  if (isNewDevice) database.database.execute("PRAGMA page_size = 32768").catch(() => {})
  return database
}
