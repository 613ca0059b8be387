/**
 * Browsers may delete the files of a site even while its page is open, when the disk is full or the
 * user clears the site's data. The next page then gets the notes from the server, and the last changes
 * of this page from local storage. After damage to the database it also gets the rows that can still be
 * read.
 */
import { type Issue, makeIssue, toIssue } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { pause } from "#shared/lib/pause.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"
import { type DatabaseLoss, databaseLoss, syncDatabase } from "../sync/syncDatabase.ts"
import { type OwnWrite, recordWrite } from "./recordedWrites.ts"

const ownTable = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'blocks'"

/** Deleted files may be replaced by empty ones. */
const hasLostTables = async (): Promise<boolean> => {
  try {
    return (await syncDatabase.getOptional(ownTable)) === null
  } catch {
    return false
  }
}

const queueAgain = `INSERT INTO powersync_crud (op, id, type, data)
  SELECT value ->> 'op', value ->> 'id', value ->> 'type', value -> 'data' FROM json_each(?)`

/** Short, since the user may reload the page as soon as the message is there. */
const lookAgainMs = 500

/**
 * Records the changes that wait for upload, for the next page: the queue is in the deleted file. This page
 * still sends them if it can, and then removes the record.
 */
const keepUnsent = async (): Promise<void> => {
  let record: OwnWrite | undefined
  let count = 0
  let lastId = Number.MAX_SAFE_INTEGER
  do {
    const rows = await syncDatabase.getAll<{ id: number; data: string }>(
      `SELECT id, data FROM ${uploadQueueTable} WHERE id <= ? ORDER BY id`,
      [lastId],
    )
    if (rows.length !== count) {
      const params = [`[${rows.map(({ data }) => data).join()}]`]
      // The recorded writes build on these changes.
      const request = { name: "executeSql", args: { sql: queueAgain, params } }
      record = recordWrite(request, { isFirst: true })
      record.leave()
    }
    count = rows.length
    lastId = rows.at(-1)?.id ?? 0
    await pause(lookAgainMs)
    // The queue of an empty file doesn't say that anything was sent.
    if (await hasLostTables()) return
  } while (count)
  record?.forget()
}

const messages = {
  deleted: "errors.storageCleared",
  damaged: "errors.storageDamaged",
} as const satisfies Record<DatabaseLoss, MessageKey>

let loss: DatabaseLoss | null = null

/** Whether this page already knows that it has lost its database. */
export const hasLostStorage = (): boolean => loss !== null

/**
 * Whether the page has lost its database. A message then offers to reload the page. Asks the database
 * itself only after a failure, since that takes longer.
 */
export const isStorageLost = async ({ hasFailed = false } = {}): Promise<boolean> => {
  // Asked each time, as this also stores the loss for the next page, and the user may delete that value.
  const now = await databaseLoss()
  const wasLost = loss !== null
  loss ??= now ?? (hasFailed && (await hasLostTables()) ? "deleted" : null)
  if (!loss) return false
  // An empty file in the place of the deleted one has nothing to keep.
  if (!wasLost && loss === "deleted") keepUnsent().catch(() => {})
  showErrorToast(translate(messages[loss]), {
    id: "storage-lost",
    duration: Number.POSITIVE_INFINITY,
    action: { label: translate("loadable.reload"), run: () => location.reload() },
  })
  return true
}

/** The reason why a write failed. */
export const explainFailedWrite = async (error: unknown): Promise<Issue | string> =>
  (await isStorageLost({ hasFailed: true })) && loss ? makeIssue(messages[loss]) : toIssue(error)
