import {
  type CommonPowerSyncDatabase,
  createConsoleLogger,
  LogLevels,
  type PowerSyncLogger,
  Schema,
  type SyncStatus,
} from "@powersync/common"
import { rawTableStatements } from "#exchange/syncedTables.ts"
import { AppError } from "#model/errors/appError.ts"
import { createListeners } from "#shared/lib/listeners.ts"
import { inAppShell } from "#shared/lib/platform.ts"
import { logText } from "#shared/lib/reporter.ts"
import { diagLine } from "#shared/lib/shellMessages.ts"
import { storedText } from "../prefs/localValues.ts"
import { unconfirmedNotes, uploadQueueTable } from "../schema/transactionMarks.ts"
import { isBrowserOnline, onBrowserNetwork } from "./browserOnline.ts"

/** The sync client, which also gives access to the device's database. */
export type SyncDatabase = CommonPowerSyncDatabase

interface DatabaseOptions {
  readonly schema: Schema
  readonly fileName: string
  readonly logger: PowerSyncLogger
  /** Whether the workers of the sync client send their log lines to the page. */
  readonly workerLogs: boolean
}

export type DatabaseFactory = (options: DatabaseOptions) => SyncDatabase

/**
 * Counts how often the device has lost its database, because the browser has deleted the file or
 * because it was damaged. Each time a new file begins under the next name: other pages may still have
 * the old one open.
 */
const storedLosses = storedText("plenk-os:database-deletions")
const readLosses = (): number => Number(storedLosses.read()) || 0

/** As they were when this page started. */
const losses = readLosses()

/** The file of this page, and then all that the device had before, the latest first. */
export const [databaseFileName, ...earlierFileNames] = Array.from(
  { length: losses + 1 },
  (_, age) => (age === losses ? "plenk-os-cloud.sqlite" : `plenk-os-cloud-${losses - age}.sqlite`),
) as [string, ...string[]]

/** From now on all new pages begin with a new file. */
const giveUpFile = () => storedLosses.write(String(Math.max(readLosses(), losses + 1)))

/** The last one is the sync client's: it doesn't find its own notes about tables that are there. */
const damageMessage =
  /database disk image is malformed|malformed database schema|file is not a database|table ps_\w+ already exists/

let isDamaged = false
const damaged = createListeners()

/** Calls the listener when the database turns out to be damaged. */
export const onDamage = damaged.add

/**
 * Whether the error says that the database's file is damaged. The next page then begins a new one, with
 * everything that can still be read.
 */
export const checkDamage = (error: unknown): boolean => {
  if (!damageMessage.test(String((error as Error | undefined)?.message))) return false
  if (!isDamaged) {
    isDamaged = true
    giveUpFile()
    damaged.tell()
  }
  return true
}

/** In whole seconds, since the sync client gives the times of its syncs in those. */
const pageStartSecond = Math.floor(Date.now() / 1000) * 1000

let factory: DatabaseFactory | null = null
let opened: SyncDatabase | null = null

/** Set by start-up, as browsers and Node have different sync clients. */
export const setDatabaseFactory = (next: DatabaseFactory): void => {
  factory = next
}

/** Sends the sync client's log lines to the native shell, which keeps its own log. */
const shellLogger = (): PowerSyncLogger => {
  const log = createConsoleLogger()
  return {
    log: record => {
      log.log(record)
      if (record.level >= LogLevels.debug) {
        diagLine("ps", { level: record.level, m: logText(record.message) })
      }
    },
  }
}

const openedDatabase = (): SyncDatabase => {
  if (opened) return opened
  if (!factory) throw new Error("no database factory is set")
  // All tables are created by us. The sync client only learns the statements that fill them.
  const schema = new Schema([])
  schema.withRawTables(rawTableStatements)
  const workerLogs = inAppShell()
  const logger = workerLogs ? shellLogger() : createConsoleLogger({ minLevel: LogLevels.warn })
  opened = factory({ schema, fileName: databaseFileName, logger, workerLogs })
  return opened
}

const watched = (answer: Promise<unknown>) =>
  answer.catch(error => {
    checkDamage(error)
    throw error
  })

/** The page's only access to the device's database, which is opened at first use. */
export const syncDatabase: SyncDatabase = new Proxy({} as SyncDatabase, {
  get: (_, name) => {
    const database = openedDatabase()
    const member = Reflect.get(database, name, database) as unknown
    if (typeof member !== "function") return member
    return (...args: unknown[]) => {
      const answer: unknown = member.apply(database, args)
      return answer instanceof Promise ? watched(answer) : answer
    }
  },
})

/**
 * Closes the database after the running read, so that other tabs can use it. The next use opens it
 * again.
 */
export const closeSyncDatabase = async (): Promise<void> => {
  const database = opened
  opened = null
  await database?.writeLock(async () => {})
  await database?.close()
}

let hasSeenFile = false

export type DatabaseLoss = "deleted" | "damaged"

/**
 * How the open database was lost, if it was. Browsers delete its file when the user clears the site's
 * data. Writes still succeed then, but they are lost with the page. A database that isn't in the
 * browser's file system is never called deleted.
 */
export const databaseLoss = async (): Promise<DatabaseLoss | null> => {
  try {
    const files = await globalThis.navigator?.storage?.getDirectory()
    await files.getFileHandle(databaseFileName)
    hasSeenFile = true
  } catch (error) {
    const isMissing = error instanceof DOMException && error.name === "NotFoundError"
    if (hasSeenFile && isMissing) {
      giveUpFile()
      return "deleted"
    }
  }
  // Another page may have found the damage.
  return readLosses() > losses ? "damaged" : null
}

/**
 * How long until data that could not be read or shown is looked at again. No further change may
 * announce it.
 */
export const refreshRetryMs = 2000

/** Runs `refresh` after changes of the table. Returns a function that ends the watch. */
export const watchTable = (
  table: string,
  refresh: () => unknown,
  throttleMs = 300,
): (() => void) => {
  let isWatching = true
  const onChange = async () => {
    if (!isWatching) return
    try {
      await refresh()
    } catch (error) {
      console.error("[remote] refresh failed", error)
      setTimeout(onChange, refreshRetryMs)
    }
  }
  const stop = syncDatabase.onChange({ onChange }, { tables: [table], throttleMs })
  return () => {
    isWatching = false
    stop()
  }
}

const countRows = async (sql: string) => (await syncDatabase.get<{ n: number }>(sql)).n

/** How many changes of this device the server hasn't confirmed yet. */
export const pendingChangeCount = async (): Promise<number> => {
  const queued = `SELECT count(*) FROM ${uploadQueueTable}`
  try {
    // Folded blocks become settings only once the user is known, and don't count before.
    return await countRows(`SELECT (${queued}) + iif(EXISTS (SELECT 1 FROM users),
      (SELECT count(*) FROM local_collapse_queue), 0) AS n`)
  } catch {
    return countRows(`SELECT (${queued}) AS n`)
  }
}

/**
 * Whether the note was made here and hasn't come back from the server, which means that its whole
 * text is here. Must be asked after reading its lines, since these may leave the device when the
 * server's answer comes.
 */
export const isUnconfirmedNote = async (objectId: string): Promise<boolean> => {
  const row = await syncDatabase.getOptional(`${unconfirmedNotes} AND data ->> 'id' = ? LIMIT 1`, [
    objectId,
  ])
  return row !== null
}

/**
 * Throws when the server can't be reached. A connection may seem open for a while after the network
 * is gone, and it also closes for a moment whenever another note is followed.
 */
export const requireOnline = (): void => {
  const { connected, dataFlowStatus } = syncDatabase.currentStatus
  const isReachable = connected || !dataFlowStatus.downloadError
  if (!isReachable || !isBrowserOnline()) throw new AppError("errors.needOnline")
}

/** How long the sync client may take to reconnect. */
const reconnectMs = 3000

export const waitOnline = async (): Promise<void> => {
  requireOnline()
  await syncDatabase.waitForStatus(({ connected }) => connected, AbortSignal.timeout(reconnectMs))
  if (!syncDatabase.currentStatus.connected) throw new AppError("errors.needOnline")
}

const syncedSinceStart = ({ lastSyncedAt }: SyncStatus) =>
  lastSyncedAt !== undefined && lastSyncedAt.getTime() >= pageStartSecond

/** Resolves once a sync has been completed since the page was loaded. */
export const waitMetaReady = (): Promise<void> => syncDatabase.waitForStatus(syncedSinceStart)

/** Resolves once the device has everything that the server has, or is offline. */
export const waitCaughtUp = async (): Promise<void> => {
  if (!isBrowserOnline()) return
  const offline = new AbortController()
  const stopListening = onBrowserNetwork("offline", () => offline.abort())
  try {
    // An aborted wait resolves as well.
    await syncDatabase.waitForStatus(
      status => status.connected && syncedSinceStart(status) && !status.downloading,
      offline.signal,
    )
  } finally {
    stopListening()
  }
}

// The current space and user

/** The home note while the space is unknown, and in a page that can't open the database. */
const fallbackHomeId = "3ecab890-b744-437e-ab34-16b316922858"

const current = { spaceId: "", userId: "", homeId: fallbackHomeId }

/** Empty until the space has been read. */
export const currentSpaceId = (): string => current.spaceId

/** Empty until the user has been read. */
export const currentUserId = (): string => current.userId

export const homeObjectId = (): string => current.homeId

/** Called after the database was opened, since the space arrives with the first sync. */
export const readSpaceAndUser = async (): Promise<void> => {
  const space = await syncDatabase.getOptional<{ id: string; home_object_id: string | null }>(
    "SELECT id, home_object_id FROM spaces ORDER BY created_at LIMIT 1",
  )
  if (!space) throw new AppError("errors.databaseNotOpen")
  const user = await syncDatabase.getOptional<{ id: string }>("SELECT id FROM users LIMIT 1")
  current.spaceId = space.id
  if (space.home_object_id) current.homeId = space.home_object_id
  current.userId = user?.id ?? ""
}
