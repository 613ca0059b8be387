import { join } from "node:path"
import { fileURLToPath } from "node:url"
import {
  type BatchedUpdateNotification,
  type CommonPowerSyncDatabase,
  DBAdapter,
  LockContext,
  type PowerSyncLogger,
  type RawQueryResult,
  type Schema,
} from "@powersync/common"
import { PowerSyncDatabase } from "@powersync/node"
import Database from "better-sqlite3"

export interface NodeDatabaseOptions {
  readonly schema: Schema
  readonly folder: string
  /** The sync client uses this as the name of a lock for the whole process. */
  readonly name: string
  readonly logger?: PowerSyncLogger
}

export interface NodeDatabase {
  readonly database: CommonPowerSyncDatabase
  /** Closes the database between two statements, like a crash. */
  kill(): void
}

/** The package has this function too, but doesn't export it. */
const extensionPath = () => {
  const system = { linux: "linux.so", darwin: "macos.dylib" }[process.platform as string]
  const folder = fileURLToPath(new URL(".", import.meta.resolve("@powersync/node")))
  return join(
    folder,
    system
      ? `libpowersync_${process.arch === "arm64" ? "aarch64" : "x64"}.${system}`
      : `powersync_${process.arch === "arm64" ? "aarch64" : "x64"}.dll`,
  )
}

class Connection extends LockContext {
  readonly handle: Database.Database
  private readonly statements = new Map<string, Database.Statement>()

  constructor(path: string, options: Database.Options) {
    super()
    this.handle = new Database(path, options)
    // The package's types lack the second argument, the extension's entry point.
    const load = this.handle.loadExtension as (path: string, entry: string) => unknown
    load.call(this.handle, extensionPath(), "sqlite3_powersync_init")
  }

  async executeRaw(query: string, params: unknown[] = []): Promise<RawQueryResult> {
    // Calls of a killed client neither succeed nor fail.
    if (!this.handle.open) return new Promise(() => {})
    let statement = this.statements.get(query)
    if (!statement) {
      statement = this.handle.prepare(query)
      if (statement.reader) statement.raw()
      this.statements.set(query, statement)
    }
    if (!statement.reader) {
      const { changes, lastInsertRowid } = statement.run(params)
      return {
        rowsAffected: changes,
        insertId: Number(lastInsertRowid),
        rawRows: [],
        columnNames: [],
      }
    }
    const rawRows = statement.all(params) as RawQueryResult["rawRows"]
    return { rowsAffected: 0, rawRows, columnNames: statement.columns().map(({ name }) => name) }
  }
}

/** Lets one caller at a time use the connection, in the order of their requests. */
class Turn {
  private last: Promise<unknown> = Promise.resolve()

  /** When `gone` resolves, the next callers needn't wait for this work any longer. */
  take<T>(work: () => Promise<T>, gone?: Promise<unknown>): Promise<T> {
    const result = this.last.then(work)
    this.last = Promise.race(gone ? [result, gone] : [result]).catch(() => {})
    return result
  }
}

/** What all connections to the same file share. */
export class SharedFile {
  readonly writing = new Turn()
  readonly users = new Set<LocalConnections>()
}

/**
 * Both connections run in the test's own thread. So a client opens in a few milliseconds, and can
 * be killed between any two statements.
 */
export class LocalConnections extends DBAdapter {
  readonly name: string
  private readonly writer: Connection
  private readonly reader: Connection
  private readonly file: SharedFile
  private readonly reading: Turn
  private tellKilled = () => {}
  private readonly killed = new Promise<void>(resolve => {
    this.tellKilled = resolve
  })

  constructor(name: string, path: string, file = new SharedFile()) {
    super()
    this.name = name
    this.file = file
    file.users.add(this)
    this.writer = new Connection(path, {})
    this.writer.handle.pragma("journal_mode = WAL")
    this.writer.handle.pragma("synchronous = OFF")
    this.writer.handle.exec("SELECT powersync_update_hooks('install')")
    // A database in memory can only have one connection.
    const shared = path === ":memory:"
    this.reader = shared ? this.writer : new Connection(path, { readonly: true })
    this.reading = shared ? file.writing : new Turn()
  }

  readLock<T>(work: (context: LockContext) => Promise<T>): Promise<T> {
    return this.reading.take(() => work(this.reader))
  }

  writeLock<T>(work: (context: LockContext) => Promise<T>): Promise<T> {
    return this.file.writing.take(async () => {
      try {
        return await work(this.writer)
      } finally {
        const { rawRows } = await this.writer.executeRaw("SELECT powersync_update_hooks('get')")
        const tables = JSON.parse(String(rawRows[0]?.[0])) as BatchedUpdateNotification["tables"]
        if (tables.length) {
          for (const user of this.file.users) {
            user.iterateListeners(listener => listener.tablesUpdated?.({ tables }))
          }
        }
      }
    }, this.killed)
  }

  async refreshSchema() {}

  async close() {
    await this.file.writing.take(async () => this.kill(), this.killed)
  }

  /** As in a crash, an open transaction is lost. */
  kill() {
    this.file.users.delete(this)
    this.reader.handle.close()
    this.writer.handle.close()
    this.tellKilled()
  }
}

const openLocal = (options: NodeDatabaseOptions, path: string): NodeDatabase => {
  const { schema, name, logger } = options
  const opened = new LocalConnections(name, path)
  const database = new PowerSyncDatabase({ schema, opened, ...(logger && { logger }) })
  return { database, kill: () => opened.kill() }
}

export const openLocalDatabase = (options: NodeDatabaseOptions): NodeDatabase =>
  openLocal(options, join(options.folder, options.name))

export const openMemoryDatabase = (options: NodeDatabaseOptions): NodeDatabase =>
  openLocal(options, ":memory:")
