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
import { inAppShell } from "#shared/lib/platform.ts"
import { logText } from "#shared/lib/reporter.ts"
import { diagLine } from "#shared/lib/shellMessages.ts"
import { notesNotBack, uploadQueueTable } from "../schema/transactionMarks.ts"
import { isBrowserOnline, onBrowserNetwork } from "./browserOnline.ts"

/** The sync client together with the device database that it fills. */
export type SyncDatabase = CommonPowerSyncDatabase

interface DatabaseOptions {
  readonly schema: Schema
  readonly fileName: string
  readonly logger: PowerSyncLogger
  /** The sync client's workers pass their log lines on to the page. */
  readonly workerLogs: boolean
}

export type DatabaseFactory = (options: DatabaseOptions) => SyncDatabase

const databaseFileName = "plenk-os-cloud.sqlite"

/** The sync client counts its syncs in whole seconds. */
const pageStartSecond = Math.floor(Date.now() / 1000) * 1000

let factory: DatabaseFactory | null = null
let opened: SyncDatabase | null = null

/** The browser and Node have sync clients of their own; start-up says which one it is. */
export const setDatabaseFactory = (next: DatabaseFactory): void => {
  factory = next
}

/** The shells keep a log of their own, which the sync client's lines belong in. */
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
  // Every table is our own; the sync client only learns how to fill it.
  const schema = new Schema([])
  schema.withRawTables(rawTableStatements)
  const workerLogs = inAppShell()
  const logger = workerLogs ? shellLogger() : createConsoleLogger({ minLevel: LogLevels.warn })
  opened = factory({ schema, fileName: databaseFileName, logger, workerLogs })
  return opened
}

/** The page's one handle of the device database, made when a member is first used. */
export const syncDatabase: SyncDatabase = new Proxy({} as SyncDatabase, {
  get: (_, name) => {
    const database = openedDatabase()
    const member = Reflect.get(database, name, database) as unknown
    return typeof member === "function" ? member.bind(database) : member
  },
})

/** Other tabs may want it. The next use opens it again; whoever is reading now still gets an answer. */
export const closeSyncDatabase = async (): Promise<void> => {
  const database = opened
  opened = null
  await database?.writeLock(async () => {})
  await database?.close()
}

/** Until what could not be read, or not be shown yet, is looked at again: no further change may tell of it. */
export const refreshRetryMs = 2000

/** Runs the refresh after changes of one table; returns the function that ends the watch. */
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

/** How many local changes the server has yet to confirm. */
export const pendingChangeCount = async (): Promise<number> => {
  const queued = `SELECT count(*) FROM ${uploadQueueTable}`
  try {
    // A folded state can only be written once the user is known; before that it is not pending.
    return await countRows(`SELECT (${queued}) + iif(EXISTS (SELECT 1 FROM users),
      (SELECT count(*) FROM local_collapse_queue), 0) AS n`)
  } catch {
    return countRows(`SELECT (${queued}) AS n`)
  }
}

/**
 * All of such a note is here. To be asked after its lines were read: should they leave the device, then in
 * the moment in which the server's answer comes.
 */
export const createdHereNotBack = async (objectId: string): Promise<boolean> => {
  const row = await syncDatabase.getOptional(`${notesNotBack} AND data ->> 'id' = ? LIMIT 1`, [
    objectId,
  ])
  return row !== null
}

/** A connection may outlive the network for a while, and begins anew with every further body. */
export const requireOnline = (): void => {
  const { connected, dataFlowStatus } = syncDatabase.currentStatus
  const isReachable = connected || !dataFlowStatus.downloadError
  if (!isReachable || !isBrowserOnline()) throw new AppError("errors.needOnline")
}

/** How long the sync may take to begin anew. */
const reconnectMs = 3000

export const waitOnline = async (): Promise<void> => {
  requireOnline()
  await syncDatabase.waitForStatus(({ connected }) => connected, AbortSignal.timeout(reconnectMs))
  if (!syncDatabase.currentStatus.connected) throw new AppError("errors.needOnline")
}

const syncedSinceStart = ({ lastSyncedAt }: SyncStatus) =>
  lastSyncedAt !== undefined && lastSyncedAt.getTime() >= pageStartSecond

/** Resolves once a sync has completed since the page started. */
export const waitMetaReady = (): Promise<void> => syncDatabase.waitForStatus(syncedSinceStart)

/** Resolves once the device knows all that the server knows, or cannot learn it. */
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

// Whose notes these are

/** The home note until the space is known, and for good when no database can be opened. */
const fallbackHomeId = "3ecab890-b744-437e-ab34-16b316922858"

const current = { spaceId: "", userId: "", homeId: fallbackHomeId }

/** Empty until the space has been read. */
export const currentSpaceId = (): string => current.spaceId

/** Empty until the user has been read. */
export const currentUserId = (): string => current.userId

export const homeObjectId = (): string => current.homeId

/** To be called after the open, whose first sync brings the space. */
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
