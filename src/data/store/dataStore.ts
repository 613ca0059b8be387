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
import { dataStoreQueue, makeUpFor, type Operation, writeTransaction } from "./requestQueue.ts"
import { getSetting, setSetting } from "./settingRows.ts"
import type { LeftWrite } from "./writeJournal.ts"

/** `firstId`: the note that the address names, if any. */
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

/** Parameters are asked for when the statement's turn has come, after all writes before it. */
interface Statement {
  readonly sql: string
  readonly params?: () => readonly unknown[]
}

const queryRows = async <Row>({ sql, params }: Statement): Promise<{ rows: Row[] }> => ({
  rows: await syncDatabase.getAll<Row>(sql, [...(params?.() ?? [])]),
})

/** Those that a closed page has left come with their values. */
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
 * Merging and converting take much code and are rare. They hold for what was there when they were
 * asked for, so no later page makes up for them, and they end with what the database has, which a page
 * in memory can't show.
 */
const snapshotWrite = <Name extends keyof SnapshotWrites>(name: Name) => ({
  run: (async (args: never) => {
    const write = (await import("./snapshotWrites.ts"))[name] as (args: never) => Promise<unknown>
    return write(args)
  }) as SnapshotWrites[Name],
  queue: "inSteps" as const,
  isNoted: false as const,
  inMemory: async () => {
    throw new AppError("errors.databaseNotOpen")
  },
})

/**
 * All that screens and commands do with the device database, and what they ask the server. A new
 * operation is one line: what it runs, how it queues, and its answer where nothing may be written.
 * What writes does so in one `writeTransaction`, and is then made up for when its page is closed.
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

/** The operations, each as a function that queues as its record says. */
export const dataStore = Object.fromEntries(
  Object.entries(operations).map(([name, operation]) => [
    name,
    (args: object) => dataStoreQueue(operation, { name, args }),
  ]),
) as unknown as { [Name in keyof Operations]: Operations[Name]["run"] }

/** Writes what a closed page has left, and what has not changed since. */
export const writeLeft = async (left: LeftWrite): Promise<void> => {
  if (!Object.hasOwn(operations, left.name)) throw new TypeError(`no operation ${left.name}`)
  await makeUpFor(operations[left.name as keyof Operations], left)
}

/** Plain statements in the order of all other operations. */
export const queuedSql = {
  rows: async <Row>(sql: string, params?: Statement["params"]): Promise<Row[]> =>
    (await dataStore.queryRows<Row>({ sql, params })).rows,
  execute: async (sql: string, params?: Statement["params"]): Promise<void> => {
    await dataStore.executeSql({ sql, params })
  },
}
