import { randomUUID } from "node:crypto"
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import Database from "better-sqlite3"
import {
  checkDataFolder,
  databaseIn,
  fileFolders,
  lockDataFolder,
  noteSoundEnd,
} from "./dataFolder.ts"
import {
  accountSchema,
  historySchema,
  importSchema,
  upgradeHistory,
  uploadSchema,
} from "./ownTables.ts"
import { addNewColumns, createRowStore, type RowStore, rowStoreSchema } from "./rowStore.ts"

/**
 * Everything that the server keeps, in one SQLite file. What a transaction wrote is on the disk
 * when it returns, so an answered request outlives a kill or a power cut.
 */
export interface Store extends RowStore {
  /** For reading, and for tables of one's own. The synced tables are written by `writeRow` only. */
  readonly db: Database.Database
  /** Made with the database file: tells devices of a server that was set up afresh. */
  readonly databaseId: string
  /**
   * Runs `work` in one transaction and returns its result; a throw undoes all of it. A call within
   * a transaction joins it, and a throw that is caught outside the inner call undoes the inner part.
   */
  transaction<T>(work: () => T): T
  /**
   * The next number for the `version` column. One counter per space, or per user for rows that
   * belong to a user.
   */
  nextVersion(ownerId: string): number
  /** Hears after each commit the buckets that changed (see `buckets.ts`). Returns the way out. */
  onCommit(listener: (buckets: ReadonlySet<string>) => void): () => void
  /** Hears when a transaction, or a part of one, is undone: what was read in it may never have been. */
  onRollback(listener: () => void): void
  close(): void
}

const schema = `
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS versions (owner_id TEXT PRIMARY KEY, version INTEGER NOT NULL);
`

const prepareTables = (db: Database.Database): void => {
  // Holds for a new file only.
  db.pragma("auto_vacuum = INCREMENTAL")
  db.pragma("journal_mode = WAL")
  db.pragma("synchronous = FULL")
  db.pragma("cache_size = -65536")
  addNewColumns(db)
  upgradeHistory(db)
  db.exec(schema + rowStoreSchema + accountSchema + uploadSchema + importSchema + historySchema)
  db.prepare("INSERT OR IGNORE INTO meta (key, value) VALUES ('database_id', ?)").run(randomUUID())
}

export const openStore = (dataDir: string): Store => {
  for (const folder of fileFolders) {
    mkdirSync(join(dataDir, folder), { recursive: true, mode: 0o700 })
  }
  const db = new Database(databaseIn(dataDir), { timeout: 10_000 })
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

  const undoneListeners: (() => void)[] = []
  const attempt = <T>(write: () => unknown): T => {
    try {
      return write() as T
    } catch (error) {
      for (const listener of undoneListeners) listener()
      throw error
    }
  }

  const transaction = <T>(work: () => T): T => {
    if (db.inTransaction) return attempt(() => run(work))
    changed = new Set()
    const result = attempt<T>(() => run.immediate(work))
    if (changed.size > 0) for (const listener of [...listeners]) listener(changed)
    return result
  }

  // After a loss of data devices may know higher ones, and mustn't take new edits for known.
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
    writeRow: (table, row) => transaction(() => rows.writeRow(table, row)),
    removeRow: (table, id) => transaction(() => rows.removeRow(table, id)),
    nextVersion: ownerId => raiseVersion.get(ownerId, rows.firstVersion())!,
    onCommit: listener => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    onRollback: listener => {
      undoneListeners.push(listener)
    },
    close: () => db.close(),
  }
}

/** For a server, which must be the only one there. Fails with a `DataFolderError` for whoever started it. */
export const openOwnStore = (dataDir: string): Store => {
  const unlock = lockDataFolder(dataDir)
  try {
    checkDataFolder(dataDir)
    const store = openStore(dataDir)
    const close = () => {
      store.close()
      noteSoundEnd(dataDir)
      unlock()
    }
    return { ...store, close }
  } catch (error) {
    unlock()
    throw error
  }
}

/** Something made once for each store: prepared statements, or what is remembered of it. */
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
