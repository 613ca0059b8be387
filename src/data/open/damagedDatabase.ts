/**
 * When the device's database is damaged, a new one takes its place. It begins with what can still be read
 * from the old file: the changes that the server doesn't have, and the notes as they were on the device.
 * The server then sends what is missing.
 */
import type { LockContext } from "@powersync/common"
import { nowIso } from "#exchange/rowMappers.ts"
import {
  type SyncedTable,
  type SyncedTableSpec,
  syncedTableEntries,
  syncedTables,
  writableColumns,
} from "#exchange/syncedTables.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  type FoundRow,
  type FoundRows,
  findPageSize,
  readDamagedRows,
} from "#shared/lib/damagedSqlite.ts"
import { hashText } from "#shared/lib/hashText.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { readDbOwner } from "../account/accountSwitch.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"
import { earlierFileNames, syncDatabase } from "../sync/syncDatabase.ts"
import { endJoining } from "../sync/waitingTexts.ts"
import { readDatabaseFile, removeDatabaseFile } from "./databaseFiles.ts"

type Members = Readonly<Record<string, unknown>>

/** A row of a synced table, or a change of one. */
interface Change {
  readonly op: string
  readonly type: SyncedTable
  readonly id: string
  readonly data: Members
}

/** What could be read from a damaged database. */
interface FoundNotes {
  readonly owner: string | undefined
  /** The name by which the server knows this device. It then recognises changes that it has already. */
  readonly clientId: string | undefined
  /** The rows as they were on the device, with all changes made here. */
  readonly rows: readonly Change[]
  readonly queue: readonly (readonly [id: number, txId: number, change: string])[]
  /** Up to which number the recorded writes of each page are done. */
  readonly pages: ReadonlyMap<string, number>
}

const readChange = (text: unknown): Change | null => {
  const change = typeof text === "string" ? parseJsonText(text) : null
  if (!isRecord(change) || !Object.hasOwn(syncedTables, String(change.type))) return null
  return { ...(change as unknown as Change), data: isRecord(change.data) ? change.data : {} }
}

/** The row after the change. Its old values are part of the change, in case that the row was lost. */
const changeRow = (row: Change | undefined, { data, ...change }: Change, now: string): Change => {
  const { __before, base_version, ...values } = data
  const before = isRecord(__before) ? __before : {}
  const made = { version: base_version ?? 0, created_at: now, updated_at: now }
  return { ...change, data: { ...made, ...before, ...row?.data, ...values } }
}

/** The device's own tables of notes, and by what their rows are recognised. Lines need their note first. */
const noteTables = [
  ["objects", "properties", isRecord],
  ["blocks", "content", Array.isArray],
] as const

/** The table's columns in the order of the file, by the statement in SQLite's list of tables. */
const storedColumns = (found: readonly FoundRow[], table: string): readonly string[] => {
  const entry = found.find(([, kind, name]) => kind === "table" && name === table)
  const [, columns = ""] = /\((.*)\)/s.exec(String(entry?.[5])) ?? []
  return columns.split(",").map(column => column.trim().split(" ", 1)[0]!)
}

const readNoteRows = (found: readonly FoundRow[]): Change[] =>
  noteTables.flatMap(([type, column, isSound]) => {
    const columns = storedColumns(found, type)
    return found.flatMap(([, ...values]) => {
      if (values.length !== columns.length) return []
      const { id, ...data } = Object.fromEntries(columns.map((name, at) => [name, values[at]]))
      if (typeof id !== "string" || !isSound(parseJsonText(String(data[column])))) return []
      return [{ op: "PUT", type, id, data }]
    })
  })

const pick = (data: Members, columns: readonly string[]): Members =>
  Object.fromEntries(columns.map(column => [column, data[column] ?? null]))

/**
 * The change that leads from the state that the server has, or will have once the queue is uploaded, to
 * the row on the device. Null if there is none.
 */
const missingChange = (known: Change | undefined, { type, id, data }: Change): Change | null => {
  const columns = writableColumns(type)
  if (!known) return data.version ? null : { op: "PUT", type, id, data: pick(data, columns) }
  const before = pick(known.data, columns)
  const changed = columns.filter(column => before[column] !== data[column])
  if (!changed.length) return null
  const values = { base_version: data.version, __before: before, ...pick(data, changed) }
  return { op: "PATCH", type, id, data: values }
}

const byNumber = ([a]: readonly [number, ...unknown[]], [b]: readonly [number, ...unknown[]]) =>
  a - b

/**
 * Sees from the values of each row which table it belongs to. SQLite stores null for a column that is the
 * row's number, as the first one is in the last three tables.
 */
const sortByTable = (found: readonly FoundRow[]) => {
  const received = new Map<string, readonly [number, Change]>()
  const uploaded: [number, Change][] = []
  const queue = new Map<number, readonly [id: number, txId: number, change: string]>()
  const pages = new Map<string, number>()
  let clientId: string | undefined
  for (const [number, ...values] of found) {
    const [first, second, third, fourth, , sixth] = values
    if (values.length === 7 && typeof third === "string" && Object.hasOwn(syncedTables, third)) {
      // ps_oplog, the rows from the server
      const data = typeof sixth === "string" ? parseJsonText(sixth) : null
      const op = Number(second)
      const key = `${third} ${fourth}`
      if (!isRecord(data) || op < (received.get(key)?.[0] ?? 0)) continue
      received.set(key, [op, { op: "PUT", type: third as SyncedTable, id: String(fourth), data }])
    } else if (first === "client_id" && typeof second === "string") {
      // ps_kv
      clientId = second
    } else if (first !== null) continue
    else if (values.length === 3 && /^[\w-]{36}$/.test(String(second))) {
      // local_pages
      const page = String(second)
      pages.set(page, Math.max(Number(third), pages.get(page) ?? 0))
    } else if (values.length === 3 && readChange(second)) {
      // The upload queue
      queue.set(number, [number, Number(third), String(second)])
    } else if (values.length === 6) {
      // local_uploaded
      const change = readChange(fourth)
      if (change) uploaded.push([number, change])
    }
  }
  return { received, uploaded, queue, pages, clientId }
}

/** Changes that are missing in a damaged queue are made anew from the tables of notes. */
export const sortFoundRows = ({ rows: found, areCurrent }: FoundRows): FoundNotes => {
  const { received, uploaded, queue, pages, clientId } = sortByTable(found)
  const waiting = [...queue.values()].sort(byNumber)
  const rows = new Map([...received].map(([key, [, row]]) => [key, row]))
  const changes = uploaded.sort(byNumber).map(([, change]) => change)
  for (const [, , text] of waiting) changes.push(readChange(text)!)
  const now = nowIso()
  for (const change of changes) {
    const key = `${change.type} ${change.id}`
    if (change.op === "DELETE") rows.delete(key)
    else rows.set(key, changeRow(rows.get(key), change, now))
  }
  let lastId = waiting.at(-1)?.[0] ?? 0
  const ownTx = waiting.reduce((last, [, txId]) => Math.max(last, txId), 0) + 1
  for (const own of areCurrent ? readNoteRows(found) : []) {
    const key = `${own.type} ${own.id}`
    const known = rows.get(key)
    // The server may have sent a later state that the tables don't have yet.
    if (known && known.data.version !== own.data.version) continue
    rows.set(key, own)
    const change = missingChange(known, own)
    if (change) waiting.push([++lastId, ownTx, JSON.stringify(change)])
  }
  const user = [...rows.values()].find(({ type }) => type === "users")
  return { owner: user?.id, clientId, rows: [...rows.values()], queue: waiting, pages }
}

/** The notes whose text was on the device, those with the latest changes first. */
export const latestNotes = ({ rows }: FoundNotes): string[] => {
  const timeOf = ({ data }: Change) => String(data.updated_at)
  const lines = rows.filter(({ type }) => type === "blocks")
  lines.sort((a, b) => (timeOf(a) < timeOf(b) ? 1 : -1))
  return [...new Set(lines.map(({ data }) => String(data.object_id)))]
}

/** The page sizes of the databases that the application and the sync client create. */
const pageSizes = [4096, 32768]

/** The rows of a larger file may not fit into the memory of the page. */
const largestWhole = 2 ** 28

const isReceivedLine = ([, ...values]: FoundRow) => values.length === 7 && values[2] === "blocks"

/**
 * The id of the line that the row contains, from the device's own table or as the server has sent it. Rows of
 * a few small tables are taken for lines as well.
 */
const lineIdOf = (row: FoundRow): string | null => {
  const id = isReceivedLine(row) ? row[4] : row.length > 8 && row[1]
  return typeof id === "string" ? id : null
}

const textsOf = (row: FoundRow): string => {
  const values = isReceivedLine(row)
    ? Object.values(parseJsonText(String(row[6])) ?? {})
    : row.slice(2)
  return values
    .filter(value => typeof value === "string")
    .sort()
    .join()
}

/** Leaves out the lines that are on the device as the server has sent them. */
export const readWithoutSentLines = async (file: Blob): Promise<FoundRows> => {
  const lines = new Map<string, { readonly hash: number; readonly pages: readonly number[] }>()
  const ownSize = [await findPageSize(file, pageSizes)]
  const others = await readDamagedRows(file, ownSize, (row, page) => {
    const id = lineIdOf(row)
    if (id === null) return true
    const hash = hashText(textsOf(row))
    const known = lines.get(id)
    if (known?.hash === hash) lines.delete(id)
    else lines.set(id, { hash, pages: [...(known?.pages ?? []), page] })
    return false
  })
  const pages = new Set([...lines.values()].flatMap(line => line.pages))
  const isDiffering = (row: FoundRow) => lines.has(lineIdOf(row) ?? "")
  const { rows } = await readDamagedRows(file, ownSize, isDiffering, pages)
  return { rows: [...others.rows, ...rows], areCurrent: others.areCurrent }
}

/**
 * Null when the device has no earlier database, or nobody knows whose it was. The server sends the texts
 * that are left out of a large one.
 */
export const readDamagedDatabase = async (): Promise<(FoundNotes & { owner: string }) | null> => {
  for (const name of earlierFileNames) {
    try {
      const file = await readDatabaseFile(name)
      if (!file?.size) continue
      const isLarge = file.size > largestWhole
      const rows = await (isLarge ? readWithoutSentLines(file) : readDamagedRows(file, pageSizes))
      const found = sortFoundRows(rows)
      const owner = found.owner ?? readDbOwner()?.id
      if (owner) return { ...found, owner }
    } catch (error) {
      // Without the notes of this file the device still gets those of the server.
      console.error("[open] the damaged database could not be read", error)
    }
  }
  return null
}

const rowsAtOnce = 2000

const insertRows = async (
  tx: LockContext,
  table: SyncedTable,
  { columns }: SyncedTableSpec,
  rows: readonly Change[],
) => {
  const names = ["id", ...columns]
  for (let at = 0; at < rows.length; at += rowsAtOnce) {
    const part = rows.slice(at, at + rowsAtOnce).map(({ id, data }) => ({ ...data, id }))
    await tx.execute(
      `INSERT OR IGNORE INTO ${table} (${names.join(", ")})
      SELECT ${names.map(name => `value ->> '${name}'`).join(", ")} FROM json_each(?)`,
      [JSON.stringify(part)],
    )
  }
}

/** Fills the tables of a new database. */
export const insertFound = async (
  tx: LockContext,
  { rows, queue, clientId, pages }: FoundNotes,
): Promise<void> => {
  for (const [table, spec] of syncedTableEntries) {
    const own = rows.filter(({ type }) => type === table)
    await insertRows(tx, table, spec, own)
    // The next download deletes the rows that the server doesn't have any more.
    await tx.execute(
      "INSERT OR IGNORE INTO ps_updated_rows (row_type, row_id) SELECT ?, value FROM json_each(?)",
      [table, JSON.stringify(own.map(({ id }) => id))],
    )
  }
  // The triggers have queued all these rows for upload, as if they were new.
  await tx.execute(`DELETE FROM ${uploadQueueTable}`)
  await tx.execute(
    `INSERT INTO ${uploadQueueTable} (id, tx_id, data)
    SELECT value ->> 0, value ->> 1, value ->> 2 FROM json_each(?)`,
    [JSON.stringify(queue)],
  )
  await tx.execute(
    `UPDATE ps_tx SET next_tx = max(next_tx, (SELECT ifnull(max(tx_id), 0) + 1 FROM ${uploadQueueTable}))`,
  )
  // A part of them may have been sent.
  await endJoining(tx)
  if (clientId) await tx.execute("UPDATE ps_kv SET value = ? WHERE key = 'client_id'", [clientId])
  await tx.executeBatch("INSERT INTO local_pages (page, done) VALUES (?, ?)", [...pages])
  await tx.execute("INSERT OR REPLACE INTO local_meta (key, value) VALUES ('restored_at', ?)", [
    nowIso(),
  ])
}

export const tellRestored = (): void => {
  showToast(translate("offline.restoredTitle"), {
    id: "database-restored",
    description: translate("offline.restoredBody"),
    duration: Number.POSITIVE_INFINITY,
    closeButton: true,
  })
}

export const removeEarlierFiles = async (names = earlierFileNames): Promise<void> => {
  for (const name of names) await removeDatabaseFile(name)
}

const keptMs = 30 * dayMs

/** Keeps only the last damaged file, and that for a month. */
export const tidyEarlierFiles = async (): Promise<void> => {
  if (earlierFileNames.length === 0) return
  const isOld = await syncDatabase.getOptional(
    "SELECT 1 FROM local_meta WHERE key = 'restored_at' AND value < ?",
    [new Date(Date.now() - keptMs).toISOString()],
  )
  await removeEarlierFiles(earlierFileNames.slice(isOld ? 0 : 1))
}
