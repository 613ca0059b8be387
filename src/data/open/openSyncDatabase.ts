import { type LockContext, type SyncStatus, SyncStreamConnectionMethod } from "@powersync/common"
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
import {
  subscribeBody,
  trimCarriedBodies,
  waitForTemplateBodies,
} from "../bodies/bodySubscriptions.ts"
import { syncTemplateBodies } from "../bodies/laterBodies.ts"
import {
  metaStatements,
  moveUntypedGuideRows,
  reshapeTables,
  schemaStatements,
  schemaVersion,
} from "../schema/schemaStatements.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"
import { SyncConnector } from "../sync/connector.ts"
import {
  beginFirstSync,
  endFirstSync,
  firstSyncReason,
  reconnectFirstSync,
  updateFirstSync,
} from "../sync/firstSync.ts"
import { askForLostRows } from "../sync/restoredServer.ts"
import { pendingChangeCount, syncDatabase } from "../sync/syncDatabase.ts"
import { retryUploadNow } from "../sync/uploadBackoff.ts"
import { checkLocalDbMarker } from "./localDbMarker.ts"
import { enterOpenStage, finishOpenStages } from "./openStages.ts"

const connect = (connector = new SyncConnector()) =>
  syncDatabase.connect(connector, {
    connectionMethod: SyncStreamConnectionMethod.WEB_SOCKET,
    // A change goes out at once; this only gathers what is written in the same moment.
    crudUploadThrottleMs: 20,
  })

let connected = false

/** Starts the connection and doesn't wait for it: the device may be offline for days. */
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

/** Returns the function that ends the forwarding. */
const showInFirstSync = () =>
  syncDatabase.registerListener({ statusChanged: (status: SyncStatus) => updateFirstSync(status) })

/** Sent together: to wait for each answer takes the page longer than the statements themselves. */
const executeAll = (tx: LockContext, statements: readonly string[]) =>
  Promise.all(statements.map(statement => tx.execute(statement)))

const runStatements = (statements: readonly string[]) =>
  syncDatabase.writeTransaction(tx => executeAll(tx, statements))

/** Clearing fires triggers; what they queued must not reach the server. */
const clearSyncedData = async (...ownTables: string[]) => {
  await syncDatabase.disconnectAndClear()
  const tables = [
    uploadQueueTable,
    "local_atomic_tx",
    "local_quiet_tx",
    "local_uploaded",
    "local_deletions",
    "local_written_notes",
    "local_own_words",
    ...ownTables,
  ]
  await runStatements(tables.map(table => `DELETE FROM ${table}`))
  // Deleted text stays readable in the file until that is packed.
  await syncDatabase.execute("VACUUM").catch(error => console.error("[open]", error))
}

/**
 * The sync client connects anew for each change of what it follows, so the notes that an empty device
 * opens first come with its first download.
 */
const followFirstNotes = (firstId: string) => {
  const space = currentAccount()?.space
  const ids = [firstId, space?.homeObjectId, space && dailyNoteIdIn(space.id, todayString())]
  for (const id of ids) if (id) subscribeBody(id)
}

const storedOperations = async (): Promise<number> =>
  (await syncDatabase.get<{ n: number }>("SELECT count(*) AS n FROM ps_oplog")).n

/** A new or cleared file holds nothing to show until the first sync is complete. */
const fillDatabase = async (meta: ReadonlyMap<string, string>, userId: string, firstId: string) => {
  // A page that was closed meanwhile may have brought a part.
  const kept = meta.size ? await storedOperations() : 0
  followFirstNotes(firstId)
  connectOnce()
  beginFirstSync(firstSyncReason(meta, userId, schemaVersion), Date.now(), { kept })
  const stopShowing = showInFirstSync()
  await syncDatabase.waitForFirstSync()
  await syncTemplateBodies()
  await waitForTemplateBodies()
  stopShowing()
  endFirstSync()
}

/** Names the statements that were run last; the same ones need not run at every opening. */
const schemaHashKey = "schema_hash"
const schemaHash = String(hashText([schemaVersion, ...metaStatements, ...schemaStatements].join()))

const writeSchema = async (tx: LockContext) => {
  await reshapeTables(tx)
  await executeAll(tx, schemaStatements)
  await moveUntypedGuideRows(tx)
  await tx.execute("INSERT OR REPLACE INTO local_meta (key, value) VALUES (?, ?)", [
    schemaHashKey,
    schemaHash,
  ])
}

/** Names the sync client that has prepared its own tables last, which we read as well. */
const nameSyncClient = `INSERT INTO local_meta (key, value)
  VALUES ('sync_client', powersync_rs_version())
  ON CONFLICT (key) DO UPDATE SET value = excluded.value WHERE value <> excluded.value`

/** After an update of the sync client, its tables are still those of the one before. */
const readMeta = async (): Promise<Map<string, string>> => {
  const rows = await syncDatabase.getAll<{ key: string; value: string }>(
    "SELECT * FROM local_meta WHERE key <> 'sync_client' OR value = powersync_rs_version()",
  )
  return new Map(rows.map(({ key, value }) => [key, value]))
}

/** All tables are there, of today's shape, and hold the notes of this user. */
const isReadable = (meta: ReadonlyMap<string, string>, userId: string): boolean =>
  meta.has("sync_client") &&
  meta.get(schemaHashKey) === schemaHash &&
  meta.get("user_id") === userId

/** Makes the tables of a database that is still nobody's; one that has any is left alone. */
export const prepareSyncDatabase = async (): Promise<void> => {
  await syncDatabase.waitForReady()
  // In one step: half of the tables would look like somebody's notes.
  await syncDatabase.writeTransaction(async tx => {
    await executeAll(tx, metaStatements)
    const isNew = (await tx.getOptional("SELECT 1 FROM local_meta LIMIT 1")) === null
    if (isNew) await writeSchema(tx)
  })
}

/** Lets go of what is only remembered for a while. */
export const tidyMetaTables = (): Promise<unknown> =>
  runStatements([...metaStatements, nameSyncClient])

/** What the database says of itself when it is opened. */
interface StoredState {
  readonly meta: ReadonlyMap<string, string>
  /** Also when only its tables have been prepared. */
  readonly isNew: boolean
  readonly owner: string | undefined
  /** All tables are there, and of today's shape. */
  readonly hasTables: boolean
}

/** A new file has no table of that name yet. */
const readKnownMeta = async () => readMeta().catch(() => new Map<string, string>())

const readStoredState = async (userId: string): Promise<StoredState> => {
  enterOpenStage("connect")
  await (syncDatabase.database as { init?: () => Promise<void> }).init?.()
  enterOpenStage("known")
  let meta = await readKnownMeta()
  // Whoever comes back to their own notes can read them before the sync client has prepared its tables.
  if (!isReadable(meta, userId)) {
    enterOpenStage("init")
    await syncDatabase.waitForReady()
    enterOpenStage("tables")
    await runStatements(metaStatements)
    enterOpenStage("meta")
    meta = await readMeta()
  }
  finishOpenStages()
  const hasTables = meta.get(schemaHashKey) === schemaHash
  meta.delete(schemaHashKey)
  return { meta, isNew: meta.size === 0, owner: meta.get("user_id"), hasTables }
}

/** Nothing that only this device knows goes unasked. */
const leaveToNext = async ({ isNew, owner }: StoredState, userId: string) => {
  const countPending = async () =>
    isNew ? 0 : (await pendingChangeCount()) + (await askForLostRows(syncDatabase))
  await holdAccountSwitch(owner ?? "", userId, countPending)
  tellNotesLeave()
  if (owner) await removeLocalFiles()
  if (isNew) return
  // The clear runs statements on our tables, so they must be there.
  await syncDatabase.writeTransaction(writeSchema)
  await clearSyncedData("local_collapse_queue")
  // The clear has ended the connection, also one that the user asked for.
  connected = false
}

/** Gives the tables today's shape and writes down whose they are. */
const claimTables = ({ hasTables }: StoredState, userId: string) =>
  syncDatabase.writeTransaction(async tx => {
    if (!hasTables) await writeSchema(tx)
    await tx.execute(nameSyncClient)
    await tx.execute(
      "INSERT OR REPLACE INTO local_meta (key, value) VALUES ('schema_version', ?), ('user_id', ?)",
      [String(schemaVersion), userId],
    )
  })

const open = async (userId: string, firstId: string) => {
  const stored = await readStoredState(userId)
  const { meta, isNew, hasTables } = stored
  const isOthers = stored.owner !== userId
  if (isOthers) await leaveToNext(stored, userId)

  if (!isNew) await trimCarriedBodies()
  if (isOthers || !hasTables) {
    const claimed = claimTables(stored, userId)
    // The first rows can only be stored behind the schema, but it takes time to reach the server.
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
}

let opening: Promise<void> | null = null

/**
 * Opens the database for this user and fills it when it is new, `firstId` being the note
 * that the address names. The first call decides; every later
 * one in the page gets the same outcome.
 */
export const openSyncDatabase = (userId: string, firstId = ""): Promise<void> => {
  opening ??= open(userId, firstId)
  return opening
}

/** For sign-out: the file stays and belongs to nobody. */
export const resetSyncDatabase = async (): Promise<void> => {
  await clearSyncedData()
  // As long as the owner is known, the next one removes what a page that is closed now leaves.
  await removeLocalFiles()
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
  queued: pendingChangeCount,
  hasSpacesTable: () => hasTable("spaces"),
  hasSpace: () => finds("SELECT 1 FROM spaces LIMIT 1"),
}
