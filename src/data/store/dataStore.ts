import { currentAccount } from "../account/account.ts"
import {
  calendarContent,
  notePreviews,
  objectsWithNotesContent,
  relatedNotes,
  searchBlocks,
  searchGroups,
  searchInObjects,
  unlinkedMentions,
} from "../api/readEndpoints.ts"
import { openSyncDatabase } from "../connection/openSyncDatabase.ts"
import { currentSpaceId, readSpaceAndUser } from "../sync/currentSpace.ts"
import { syncDatabase, waitCaughtUp, waitMetaReady } from "../sync/syncDatabase.ts"
import {
  apply,
  getBlocks,
  keepBody,
  loadBlocks,
  readBlocks,
  seedBody,
  settleBody,
  waitBody,
} from "./blockRows.ts"
import { deleteClass, listClasses, saveClass } from "./classRows.ts"
import { uploadOvertaken } from "./editBases.ts"
import {
  backlinks,
  blockBacklinks,
  blockRefCounts,
  graphConnections,
  incomingLinkSources,
  linkingObjects,
  tagRefs,
} from "./linkQueries.ts"
import {
  createObject,
  deleteObjectForever,
  deleteObjectsForever,
  findDated,
  listObjects,
  objectRedirects,
  updateObject,
  updateObjects,
} from "./objectRows.ts"
import { dataStoreQueue } from "./requestQueue.ts"
import { getSetting, setSetting } from "./settingRows.ts"

const open = async (): Promise<{ sqliteVersion: string }> => {
  await openSyncDatabase(currentAccount()?.user.id ?? "")
  await readSpaceAndUser()
  return syncDatabase.get("SELECT sqlite_version() AS sqliteVersion")
}

/** Waits for the first sync of this page. */
const metaReady = async (): Promise<{ spaceId: string }> => {
  await waitMetaReady()
  return { spaceId: currentSpaceId() }
}

/** Waits until the device knows all that the server knows, or is offline. */
const caughtUp = async () => {
  await waitCaughtUp()
  return {}
}

/** Parameters are asked for when the statement's turn has come, after all writes before it. */
interface Statement {
  readonly sql: string
  readonly params?: () => readonly unknown[]
}

const queryRows = async <Row>({ sql, params }: Statement): Promise<{ rows: Row[] }> => ({
  rows: await syncDatabase.getAll<Row>(sql, [...(params?.() ?? [])]),
})

const executeSql = async ({ sql, params }: Statement) => {
  await syncDatabase.execute(sql, [...(params?.() ?? [])])
  return {}
}

const liveObjectIds = async () => {
  const rows = await syncDatabase.getAll<{ id: string }>(
    "SELECT id FROM objects WHERE deleted_at IS NULL",
  )
  return rows.map(({ id }) => id)
}

type SnapshotWrites = typeof import("./snapshotWrites.ts")
type ArgsOf<Name extends keyof SnapshotWrites> = Parameters<SnapshotWrites[Name]>[0]

/** Merging and converting take much code and are rare. */
const snapshotWrites = (): Promise<SnapshotWrites> => import("./snapshotWrites.ts")

const operations = {
  open,
  metaReady,
  caughtUp,

  listObjects,
  createObject,
  findDated,
  updateObject,
  updateObjects,
  objectRedirects,
  deleteObjectForever,
  deleteObjectsForever,

  loadBlocks,
  waitBody,
  settleBody,
  readBlocks,
  keepBody,
  seedBody,
  apply,
  uploadOvertaken,
  getBlocks,

  listClasses,
  saveClass,
  deleteClass,
  getSetting,
  setSetting,

  incomingLinkSources,
  blockRefCounts,
  graphConnections,
  tagRefs,
  linkingObjects,
  backlinks,
  blockBacklinks,

  searchBlocks,
  searchGroups,
  searchInObjects,
  unlinkedMentions,
  notePreviews,
  calendarContent,
  relatedNotes,
  objectsWithNotesContent: () => objectsWithNotesContent(liveObjectIds),

  mergeSnapshot: async (args: ArgsOf<"mergeSnapshot">) =>
    (await snapshotWrites()).mergeSnapshot(args),
  mergeObjects: async (args: ArgsOf<"mergeObjects">) => (await snapshotWrites()).mergeObjects(args),
  mergeHistory: async (args: ArgsOf<"mergeHistory">) => (await snapshotWrites()).mergeHistory(args),
  convertSnapshot: async (args: ArgsOf<"convertSnapshot">) =>
    (await snapshotWrites()).convertSnapshot(args),
  convertApply: async (args: ArgsOf<"convertApply">) => (await snapshotWrites()).convertApply(args),

  queryRows,
  executeSql,
}

/**
 * All that screens and commands do with the device database, and what they ask the server. The
 * operations run one after another; `requestQueue.ts` says which don't.
 */
export const dataStore = Object.fromEntries(
  Object.entries(operations).map(([name, run]) => [
    name,
    (args: never) => dataStoreQueue({ name, args }, run as (args: never) => Promise<unknown>),
  ]),
) as typeof operations

const nothing = async () => ({})

/** For a page that may keep nothing: from now on it is answered as if its changes were written. */
export const stopWriting = (): void => {
  const answers = {
    createObject: nothing,
    updateObject: nothing,
    updateObjects: nothing,
    deleteObjectForever: nothing,
    deleteObjectsForever: nothing,
    seedBody: async () => ({ written: false }),
    uploadOvertaken: nothing,
    saveClass: async () => ({ objects: [] }),
    deleteClass: async () => ({ templates: [] }),
    setSetting: nothing,
    executeSql: nothing,
  } satisfies Partial<Record<keyof typeof operations, () => Promise<object>>>
  Object.assign(dataStore, answers)
}

/** Plain statements in the order of all other operations. */
export const queuedSql = {
  rows: async <Row>(sql: string, params?: Statement["params"]): Promise<Row[]> =>
    (await dataStore.queryRows<Row>({ sql, params })).rows,
  execute: async (sql: string, params?: Statement["params"]): Promise<void> => {
    await dataStore.executeSql({ sql, params })
  },
}
