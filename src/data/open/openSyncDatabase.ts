import { type LockContext, SyncStreamConnectionMethod } from "@powersync/common"
import { dailyNoteIdIn } from "#exchange/deterministicIds.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { hashText } from "#shared/lib/hashText.ts"
import { currentAccount } from "../account/account.ts"
import {
  type DatabaseProbe,
  forgetDbOwner,
  holdAccountSwitch,
  rememberDbOwner,
  tellNotesLeave,
} from "../account/accountSwitch.ts"
import { removeLocalFiles } from "../assets/assetFiles.ts"
import { forgetKnownFiles } from "../assets/lostFiles.ts"
import { countListedAssets } from "../assets/uploadList.ts"
import {
  followTogether,
  subscribeBody,
  trimCarriedBodies,
  waitForTemplateBodies,
} from "../bodies/bodySubscriptions.ts"
import { syncTemplateBodies } from "../bodies/laterBodies.ts"
import {
  forgetOldDeletions,
  metaStatements,
  moveUntypedRows,
  reshapeTables,
  schemaStatements,
  schemaVersion,
} from "../schema/schemaStatements.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"
import { hasReturnedSince, onReturn } from "../sync/browserOnline.ts"
import { SyncConnector } from "../sync/connector.ts"
import {
  beginFirstSync,
  endFirstSync,
  firstSyncReason,
  reconnectFirstSync,
  showFirstSync,
} from "../sync/firstSync.ts"
import { askForLostRows } from "../sync/restoredServer.ts"
import { pendingChangeCount, syncDatabase } from "../sync/syncDatabase.ts"
import { retryUploadNow } from "../sync/uploadBackoff.ts"
import {
  insertFound,
  latestNotes,
  readDamagedDatabase,
  removeEarlierFiles,
  tellRestored,
} from "./damagedDatabase.ts"
import { checkLocalDbMarker } from "./localDbMarker.ts"
import { enterOpenStage, finishOpenStages } from "./openStages.ts"

const connect = (connector = new SyncConnector()) =>
  syncDatabase.connect(connector, {
    connectionMethod: SyncStreamConnectionMethod.WEB_SOCKET,
    // Uploads begin at once; this short wait only collects changes of the same moment.
    crudUploadThrottleMs: 20,
  })

let connected = false

/** Starts the connection without waiting for it, since the device may be offline for days. */
export const connectOnce = ({ isAwaited = false } = {}): void => {
  if (connected) return
  connected = true
  const connector = new SyncConnector()
  if (isAwaited) connector.requestAhead()
  void connect(connector)
}

export const reconnectSync = async (): Promise<void> => {
  reconnectFirstSync()
  retryUploadNow()
  connected = true
  await connect()
}

/** A connection that ended while a phone slept may say so this much later. */
const lateMs = 5000

/**
 * The sync client waits for five seconds between its attempts. Who looks at the phone for a moment has gone by
 * then, so it tries again at once when the page or the network comes back.
 */
export const reconnectOnReturn = (): void => {
  let mayReconnect = false
  const look = () => {
    if (!mayReconnect || !hasReturnedSince(Date.now() - lateMs)) return
    const { connected, connecting, dataFlowStatus } = syncDatabase.currentStatus
    if (connecting || (connected && !dataFlowStatus.uploadError)) return
    mayReconnect = false
    retryUploadNow()
    void connect()
  }
  onReturn(() => {
    mayReconnect = true
    look()
  })
  syncDatabase.registerListener({ statusChanged: look })
}

/**
 * Sends all statements at once: waiting for each answer takes the page longer than the statements
 * themselves.
 */
const executeAll = (tx: LockContext, statements: readonly string[]) =>
  Promise.all(statements.map(statement => tx.execute(statement)))

const runStatements = (statements: readonly string[]) =>
  syncDatabase.writeTransaction(tx => executeAll(tx, statements))

/** Deleting rows fires triggers that queue the deletions, which must not reach the server. */
const clearSyncedData = async (...ownTables: string[]) => {
  await syncDatabase.disconnectAndClear()
  const tables = [
    uploadQueueTable,
    "local_atomic_tx",
    "local_quiet_tx",
    "local_uploaded",
    "local_deletions",
    "local_own_words",
    "local_texts",
    ...ownTables,
  ]
  await runStatements(tables.map(table => `DELETE FROM ${table}`))
  // Deleted text would stay readable in the file until it is compacted.
  await syncDatabase.execute("VACUUM").catch(error => console.error("[open]", error))
}

/**
 * The notes that an empty device will open first. The sync client reconnects at every change of the
 * followed notes, so these are named before its first download.
 */
const followFirstNotes = (firstId: string) => {
  const space = currentAccount()?.space
  const ids = [firstId, space?.homeObjectId, space && dailyNoteIdIn(space.id, todayString())]
  for (const id of ids) if (id) subscribeBody(id)
}

const storedOperations = async (): Promise<number> =>
  (await syncDatabase.get<{ n: number }>("SELECT count(*) AS n FROM ps_oplog")).n

/** A new or emptied database has nothing to show until the first sync is complete. */
const fillDatabase = async (meta: ReadonlyMap<string, string>, userId: string, firstId: string) => {
  // Rows that a page downloaded before it was closed too early.
  const kept = meta.size ? await storedOperations() : 0
  followFirstNotes(firstId)
  connectOnce()
  beginFirstSync(firstSyncReason(meta, userId, schemaVersion), Date.now(), { kept })
  const stopShowing = showFirstSync()
  await syncDatabase.waitForFirstSync()
  await syncTemplateBodies()
  await waitForTemplateBodies()
  stopShowing()
  endFirstSync()
}

/**
 * The hash of the statements that were run last, so that the same ones don't run at every start.
 */
const schemaHashKey = "schema_hash"
const schemaHash = String(hashText([schemaVersion, ...metaStatements, ...schemaStatements].join()))

const writeSchema = async (tx: LockContext) => {
  await reshapeTables(tx)
  await executeAll(tx, schemaStatements)
  await moveUntypedRows(tx)
  await tx.execute("INSERT OR REPLACE INTO local_meta (key, value) VALUES (?, ?)", [
    schemaHashKey,
    schemaHash,
  ])
}

/**
 * Remembers which version of the sync client has last prepared its own tables, since we read those
 * as well.
 */
const nameSyncClient = `INSERT INTO local_meta (key, value)
  VALUES ('sync_client', powersync_rs_version())
  ON CONFLICT (key) DO UPDATE SET value = excluded.value WHERE value <> excluded.value`

/**
 * Empty after an update of the sync client, whose tables are then still those of the old version.
 */
const readMeta = async (): Promise<Map<string, string>> => {
  const rows = await syncDatabase.getAll<{ key: string; value: string }>(
    "SELECT * FROM local_meta WHERE key <> 'sync_client' OR value = powersync_rs_version()",
  )
  return new Map(rows.map(({ key, value }) => [key, value]))
}

/** Whether all tables exist with the columns of this version, or of a later one. */
const hasOurTables = (meta: ReadonlyMap<string, string>): boolean =>
  meta.get(schemaHashKey) === schemaHash || Number(meta.get("schema_version")) > schemaVersion

/** Whether the notes can be read at once: they belong to this user, and no table has to be changed. */
const isReadable = (meta: ReadonlyMap<string, string>, userId: string): boolean =>
  meta.has("sync_client") && hasOurTables(meta) && meta.get("user_id") === userId

/**
 * Creates the tables of a database that belongs to nobody yet; an existing schema stays as it is.
 */
export const prepareSyncDatabase = async (): Promise<void> => {
  await syncDatabase.waitForReady()
  // In one transaction, since a part of the tables would look like somebody's notes.
  await syncDatabase.writeTransaction(async tx => {
    await executeAll(tx, metaStatements)
    const isNew = (await tx.getOptional("SELECT 1 FROM local_meta LIMIT 1")) === null
    if (isNew) await writeSchema(tx)
  })
}

/**
 * Deletes old rows from the tables that only remember the last ones, and sorts in what a tab of an
 * earlier version has received for later tables.
 */
export const tidyMetaTables = (): Promise<unknown> =>
  syncDatabase.writeTransaction(async tx => {
    await executeAll(tx, [...metaStatements, ...forgetOldDeletions, nameSyncClient])
    await moveUntypedRows(tx)
  })

/** What the database says about itself when it is opened. */
interface StoredState {
  readonly meta: ReadonlyMap<string, string>
  /** True also when only the tables exist. */
  readonly isNew: boolean
  readonly owner: string | undefined
  /** See `hasOurTables`. */
  readonly hasTables: boolean
}

/** Empty for a new file, which has no such table yet. */
const readKnownMeta = async () => readMeta().catch(() => new Map<string, string>())

const readStoredState = async (userId: string): Promise<StoredState> => {
  enterOpenStage("connect")
  await (syncDatabase.database as { init?: () => Promise<void> }).init?.()
  enterOpenStage("known")
  let meta = await readKnownMeta()
  // Users who return to their own notes can read them before the sync client has prepared its
  // tables.
  if (!isReadable(meta, userId)) {
    enterOpenStage("init")
    await syncDatabase.waitForReady()
    enterOpenStage("tables")
    await runStatements(metaStatements)
    enterOpenStage("meta")
    meta = await readMeta()
  }
  finishOpenStages()
  const hasTables = hasOurTables(meta)
  meta.delete(schemaHashKey)
  return { meta, isNew: meta.size === 0, owner: meta.get("user_id"), hasTables }
}

/** How many changes and files only this device has. */
const countUnsent = async () => (await pendingChangeCount()) + (await countListedAssets())

const removeOwnersFiles = () => Promise.all([removeLocalFiles(), removeEarlierFiles()])

/**
 * Empties the database for the next user. First asks what to do with changes that only this device
 * has.
 */
const leaveToNext = async ({ isNew, owner, hasTables }: StoredState, userId: string) => {
  const countPending = async () =>
    isNew ? 0 : (await countUnsent()) + (await askForLostRows(syncDatabase))
  await holdAccountSwitch(owner ?? "", userId, countPending)
  tellNotesLeave()
  if (owner) await removeOwnersFiles()
  if (isNew) return
  // `clearSyncedData` uses our tables, so they must exist.
  if (!hasTables) await syncDatabase.writeTransaction(writeSchema)
  await clearSyncedData("local_collapse_queue")
  // Emptying the database has ended the connection.
  connected = false
}

const nameOwner = async (tx: LockContext, userId: string) => {
  await tx.execute(nameSyncClient)
  await tx.execute(
    `INSERT INTO local_meta (key, value) VALUES ('schema_version', ?) ON CONFLICT (key)
      DO UPDATE SET value = excluded.value WHERE CAST(value AS INTEGER) < ${schemaVersion}`,
    [String(schemaVersion)],
  )
  await tx.execute("INSERT OR REPLACE INTO local_meta (key, value) VALUES ('user_id', ?)", [userId])
}

/** Adds the columns of this version, and stores who owns the tables. */
const claimTables = ({ hasTables }: StoredState, userId: string) =>
  syncDatabase.writeTransaction(async tx => {
    if (!hasTables) await writeSchema(tx)
    await nameOwner(tx, userId)
  })

/**
 * If the device's last database was damaged, fills the new one from it, and gives it the same owner.
 * Returns whether it did.
 */
const restoreDamaged = async (): Promise<boolean> => {
  // The list of files to send was in the old database, whatever else can be read from that.
  forgetKnownFiles()
  const found = await readDamagedDatabase()
  if (!found) return false
  await syncDatabase.writeTransaction(async tx => {
    // Another tab may have filled the database meanwhile.
    if (await tx.getOptional("SELECT 1 FROM local_meta WHERE key = 'user_id'")) return
    await writeSchema(tx)
    await insertFound(tx, found)
    await nameOwner(tx, found.owner)
  })
  await followTogether(latestNotes(found))
  return true
}

const open = async (userId: string, firstId: string) => {
  let stored = await readStoredState(userId)
  const isRestored = stored.isNew && (await restoreDamaged())
  if (isRestored) stored = await readStoredState(userId)
  const { meta, isNew, hasTables } = stored
  const isOthers = stored.owner !== userId
  if (isOthers) await leaveToNext(stored, userId)

  if (!isNew) await trimCarriedBodies()
  if (isOthers || !hasTables) {
    const claimed = claimTables(stored, userId)
    // The connection starts now because it takes time. Rows can only be stored once the tables are
    // ready.
    if (isNew) {
      followFirstNotes(firstId)
      connectOnce({ isAwaited: true })
    }
    await claimed
  }

  rememberDbOwner(userId)
  checkLocalDbMarker(meta, userId)
  const hasSpace = !isNew && (await syncDatabase.getOptional("SELECT 1 FROM spaces LIMIT 1"))
  if (!hasSpace) await fillDatabase(meta, userId, firstId)
  if (isRestored && !isOthers) tellRestored()
}

let opening: Promise<void> | null = null

/**
 * Opens the database for the user, and fills it when it is new. `firstId` is the note in the page's
 * address. Only the first call of a page counts; later ones get its outcome.
 */
export const openSyncDatabase = (userId: string, firstId = ""): Promise<void> => {
  opening ??= open(userId, firstId)
  return opening
}

/** For signing out: the file stays, without any notes or owner. */
export const resetSyncDatabase = async (): Promise<void> => {
  await clearSyncedData()
  // The owner is forgotten only after the files: if the page is closed in between, the next user's
  // page still deletes them.
  await removeOwnersFiles()
  await syncDatabase.execute("DELETE FROM local_meta WHERE key = 'user_id'")
  forgetDbOwner()
  tellNotesLeave()
}

const finds = async (sql: string): Promise<boolean> =>
  (await syncDatabase.getOptional(sql)) !== null

const hasTable = (name: string) =>
  finds(`SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = '${name}'`)

export const databaseProbe: DatabaseProbe = {
  init: () => syncDatabase.waitForReady(),
  hasMetaTable: () => hasTable("local_meta"),
  owner: async () => {
    const sql = "SELECT value FROM local_meta WHERE key = 'user_id'"
    return (await syncDatabase.getOptional<{ value: string }>(sql))?.value
  },
  queued: countUnsent,
  hasSpacesTable: () => hasTable("spaces"),
  hasSpace: () => finds("SELECT 1 FROM spaces LIMIT 1"),
}
