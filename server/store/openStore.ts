import { randomUUID } from "node:crypto"
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import Database from "better-sqlite3"
import {
  checkDataFolder,
  closeToOthers,
  databaseIn,
  fileFolders,
  lockDataFolder,
  recordCleanClose,
} from "./dataFolder.ts"
import {
  accountSchema,
  historySchema,
  importSchema,
  upgradeConflicts,
  upgradeDuplicates,
  upgradeHistory,
  upgradeSessions,
  uploadSchema,
} from "./ownTables.ts"
import { addNewColumns, createRowStore, type RowStore, rowStoreSchema } from "./rowStore.ts"

/**
 * All data of the server in one SQLite file. A transaction is on the disk when it returns, so no answered
 * request is lost by a crash or a power cut.
 */
export interface Store extends RowStore {
  /** For reads, and for tables that aren't synced. Synced ones need `writeRow` and `removeRow`. */
  readonly db: Database.Database
  /** Created with the database file. Devices learn by it that a server was set up anew. */
  readonly databaseId: string
  /**
   * Runs `work` in a transaction and returns its result. If it throws, all of its changes are undone. A
   * call inside of a transaction becomes a part of it, which is undone alone if the error is caught.
   */
  transaction<T>(work: () => T): T
  /**
   * The next number for a `version` column. Spaces have their own counters, and so have users for rows
   * that belong to a user.
   */
  nextVersion(ownerId: string): number
  /**
   * Calls the listener after each commit with the changed buckets (see `buckets.ts`). Returns the function
   * that removes it.
   */
  onCommit(listener: (buckets: ReadonlySet<string>) => void): () => void
  close(): void
}

const schema = `
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS versions (owner_id TEXT PRIMARY KEY, version INTEGER NOT NULL);
`

const prepareTables = (db: Database.Database): void => {
  // Only has an effect on a new file.
  db.pragma("auto_vacuum = INCREMENTAL")
  db.pragma("journal_mode = WAL")
  db.pragma("synchronous = FULL")
  db.pragma("cache_size = -65536")
  addNewColumns(db)
  upgradeHistory(db)
  upgradeConflicts(db)
  upgradeDuplicates(db)
  upgradeSessions(db)
  db.exec(schema + rowStoreSchema + accountSchema + uploadSchema + importSchema + historySchema)
  db.prepare("INSERT OR IGNORE INTO meta (key, value) VALUES ('database_id', ?)").run(randomUUID())
}

export const openStore = (dataDir: string): Store => {
  for (const folder of fileFolders) {
    mkdirSync(join(dataDir, folder), { recursive: true, mode: 0o700 })
  }
  const db = new Database(databaseIn(dataDir), { timeout: 10_000 })
  // Somebody may have made the folder, and let others in. SQLite's log gets the rights of the database.
  closeToOthers(databaseIn(dataDir))
  try {
    prepareTables(db)
  } catch (error) {
    db.close()
    throw error
  }

  let changed = new Set<string>()
  const listeners = new Set<(buckets: ReadonlySet<string>) => void>()
  const rows = createRowStore(db, bucket => changed.add(bucket))
  const run = db.transaction((work: () => unknown) => work())

  const transaction = <T>(work: () => T): T => {
    if (db.inTransaction) return run(work) as T
    changed = new Set()
    const result = run.immediate(work) as T
    if (changed.size > 0) for (const listener of [...listeners]) listener(changed)
    return result
  }

  /**
   * For a single row, which gets no savepoint in the transaction around it: SQLite would copy all pages that
   * the row changes, which takes as long as the writing. An error undoes the transaction.
   */
  const inTransaction = (write: () => void): void =>
    db.inTransaction ? write() : transaction(write)

  // Devices can know higher versions from before a loss of data. New edits must not look like those.
  const raiseVersion = db
    .prepare<[string, number], number>(
      `INSERT INTO versions (owner_id, version) VALUES (?, ?)
       ON CONFLICT (owner_id) DO UPDATE SET version = max(version + 1, excluded.version)
       RETURNING version`,
    )
    .pluck()

  return {
    ...rows,
    db,
    databaseId: db
      .prepare<[], string>("SELECT value FROM meta WHERE key = 'database_id'")
      .pluck()
      .get()!,
    transaction,
    writeRow: (table, row) => inTransaction(() => rows.writeRow(table, row)),
    removeRow: (table, id) => inTransaction(() => rows.removeRow(table, id)),
    nextVersion: ownerId => raiseVersion.get(ownerId, rows.firstVersion())!,
    onCommit: listener => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    close: () => db.close(),
  }
}

/**
 * Opens the store for a server, which must be the only one with this folder. Throws a `DataFolderError` if
 * it can't be used.
 */
export const openOwnStore = (dataDir: string): Store => {
  const unlock = lockDataFolder(dataDir)
  try {
    checkDataFolder(dataDir)
    const store = openStore(dataDir)
    const close = () => {
      store.close()
      recordCleanClose(dataDir)
      unlock()
    }
    return { ...store, close }
  } catch (error) {
    unlock()
    throw error
  }
}

/** Makes a value once for each store, such as prepared statements or a cache. */
export const perStore = <T, S extends object = Store>(make: (store: S) => T): ((store: S) => T) => {
  const made = new WeakMap<S, T>()
  return store => {
    let value = made.get(store)
    if (value === undefined) {
      value = make(store)
      made.set(store, value)
    }
    return value
  }
}
