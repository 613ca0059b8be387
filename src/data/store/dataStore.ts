/** All that the application can ask of the device's database. Each request waits for its turn. */
import { AppError } from "#model/errors/appError.ts"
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
import { openSyncDatabase } from "../open/openSyncDatabase.ts"
import {
  currentSpaceId,
  readSpaceAndUser,
  syncDatabase,
  waitCaughtUp,
  waitMetaReady,
} from "../sync/syncDatabase.ts"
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
import { searchDevice } from "./deviceSearch.ts"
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
  objectsOfDay,
  updateObject,
  updateObjects,
} from "./objectRows.ts"
import type { UnfinishedWrite } from "./recordedWrites.ts"
import { dataStoreQueue, type Operation, repeatWrite, writeTransaction } from "./requestQueue.ts"
import { getSetting, setSetting } from "./settingRows.ts"

/** `firstId` is the note that the page's address names. */
const open = async ({ firstId }: { firstId?: string }): Promise<{ sqliteVersion: string }> => {
  await openSyncDatabase(currentAccount()?.user.id ?? "", firstId)
  const [version] = await Promise.all([
    syncDatabase.get<{ sqliteVersion: string }>("SELECT sqlite_version() AS sqliteVersion"),
    readSpaceAndUser(),
  ])
  return version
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

/** A query or command. `params` is called when its turn has come, after all earlier writes. */
interface Statement {
  readonly sql: string
  readonly params?: () => readonly unknown[]
}

const queryRows = async <Row>({ sql, params }: Statement): Promise<{ rows: Row[] }> => ({
  rows: await syncDatabase.getAll<Row>(sql, [...(params?.() ?? [])]),
})

/**
 * A statement that a closed page didn't finish is stored with its values in place of the function.
 */
interface WrittenStatement extends Pick<Statement, "sql"> {
  readonly params?: Statement["params"] | readonly unknown[]
}

const executeSql = async ({ sql, params = [] }: WrittenStatement) => {
  const values = typeof params === "function" ? params() : params
  await writeTransaction(tx => tx.execute(sql, [...values]))
  return {}
}

const liveObjectIds = async () => {
  const rows = await syncDatabase.getAll<{ id: string }>(
    "SELECT id FROM objects WHERE deleted_at IS NULL",
  )
  return rows.map(({ id }) => id)
}

const nothing = async () => ({})

type SnapshotWrites = typeof import("./snapshotWrites.ts")

/**
 * Merging and converting have their code loaded at first use, as they are rare. Their result
 * depends on the moment, so no later page repeats them, and they are impossible in a page that
 * works in memory only.
 */
const snapshotWrite = <Name extends keyof SnapshotWrites>(name: Name) => ({
  run: (async (args: never) => {
    const write = (await import("./snapshotWrites.ts"))[name] as (args: never) => Promise<unknown>
    return write(args)
  }) as SnapshotWrites[Name],
  queue: "inSteps" as const,
  isRecorded: false as const,
  inMemory: async () => {
    throw new AppError("errors.databaseNotOpen")
  },
})

/**
 * All operations on the device's database, and the questions to the server. A new one is a line
 * here: its function, how it queues, and its answer when the page works in memory only. An
 * operation that writes uses one `writeTransaction`; if its page is closed too early, the next page
 * repeats it.
 */
const operations = {
  open: { run: open, queue: "waits", inMemory: "runs" },
  metaReady: { run: metaReady, queue: "free", inMemory: "runs" },
  caughtUp: { run: caughtUp, queue: "free", inMemory: "runs" },

  listObjects: { run: listObjects, queue: "waits", inMemory: "runs" },
  objectsOfDay: { run: objectsOfDay, queue: "waits", inMemory: "runs" },
  findDated: { run: findDated, queue: "waits", inMemory: "runs" },
  objectRedirects: { run: objectRedirects, queue: "waits", inMemory: "runs" },
  createObject: { run: createObject, queue: "inSteps", inMemory: nothing },
  updateObject: { run: updateObject, queue: "waits", inMemory: nothing },
  updateObjects: { run: updateObjects, queue: "waits", inMemory: nothing },
  deleteObjectForever: { run: deleteObjectForever, queue: "waits", inMemory: nothing },
  deleteObjectsForever: { run: deleteObjectsForever, queue: "waits", inMemory: nothing },

  loadBlocks: { run: loadBlocks, queue: "inSteps", inMemory: "runs" },
  waitBody: { run: waitBody, queue: "free", inMemory: "runs" },
  settleBody: { run: settleBody, queue: "free", inMemory: "runs" },
  readBlocks: { run: readBlocks, queue: "waits", inMemory: "runs" },
  keepBody: { run: keepBody, queue: "waits", inMemory: "runs" },
  getBlocks: { run: getBlocks, queue: "inSteps", inMemory: "runs" },
  seedBody: { run: seedBody, queue: "waits", inMemory: async () => ({ written: false }) },
  apply: { run: apply, queue: "waits", inMemory: async () => ({ written: 0 }) },

  listClasses: { run: listClasses, queue: "waits", inMemory: "runs" },
  saveClass: { run: saveClass, queue: "waits", inMemory: async () => ({ objects: [] }) },
  deleteClass: { run: deleteClass, queue: "waits", inMemory: async () => ({ templates: [] }) },
  getSetting: { run: getSetting, queue: "waits", inMemory: "runs" },
  setSetting: { run: setSetting, queue: "waits", inMemory: nothing },

  incomingLinkSources: { run: incomingLinkSources, queue: "waits", inMemory: "runs" },
  blockRefCounts: { run: blockRefCounts, queue: "waits", inMemory: "runs" },
  graphConnections: { run: graphConnections, queue: "waits", inMemory: "runs" },
  tagRefs: { run: tagRefs, queue: "waits", inMemory: "runs" },
  linkingObjects: { run: linkingObjects, queue: "waits", inMemory: "runs" },
  backlinks: { run: backlinks, queue: "inSteps", inMemory: "runs" },
  blockBacklinks: { run: blockBacklinks, queue: "inSteps", inMemory: "runs" },

  searchBlocks: { run: searchBlocks, queue: "free", inMemory: "runs" },
  searchDevice: { run: searchDevice, queue: "free", inMemory: "runs" },
  searchGroups: { run: searchGroups, queue: "free", inMemory: "runs" },
  searchInObjects: { run: searchInObjects, queue: "free", inMemory: "runs" },
  unlinkedMentions: { run: unlinkedMentions, queue: "free", inMemory: "runs" },
  notePreviews: { run: notePreviews, queue: "free", inMemory: "runs" },
  calendarContent: { run: calendarContent, queue: "free", inMemory: "runs" },
  relatedNotes: { run: relatedNotes, queue: "free", inMemory: "runs" },
  objectsWithNotesContent: {
    run: () => objectsWithNotesContent(liveObjectIds),
    queue: "free",
    inMemory: "runs",
  },

  mergeSnapshot: snapshotWrite("mergeSnapshot"),
  mergeObjects: snapshotWrite("mergeObjects"),
  mergeHistory: snapshotWrite("mergeHistory"),
  convertSnapshot: snapshotWrite("convertSnapshot"),
  convertApply: snapshotWrite("convertApply"),

  queryRows: { run: queryRows, queue: "waits", inMemory: "runs" },
  executeSql: { run: executeSql, queue: "waits", inMemory: nothing },
} satisfies Record<string, Operation>

type Operations = typeof operations

/** The operations as functions, each of which queues as its line says. */
export const dataStore = Object.fromEntries(
  Object.entries(operations).map(([name, operation]) => [
    name,
    (args: object) => dataStoreQueue(operation, { name, args }),
  ]),
) as unknown as { [Name in keyof Operations]: Operations[Name]["run"] }

/** Repeats a write that a closed page didn't finish, without undoing what has changed since. */
export const finishWrite = async (write: UnfinishedWrite): Promise<void> => {
  if (!Object.hasOwn(operations, write.name)) throw new TypeError(`no operation ${write.name}`)
  await repeatWrite(operations[write.name as keyof Operations], write)
}

/** Plain SQL statements, queued like all other operations. */
export const queuedSql = {
  rows: async <Row>(sql: string, params?: Statement["params"]): Promise<Row[]> =>
    (await dataStore.queryRows<Row>({ sql, params })).rows,
  execute: async (sql: string, params?: Statement["params"]): Promise<void> => {
    await dataStore.executeSql({ sql, params })
  },
}
