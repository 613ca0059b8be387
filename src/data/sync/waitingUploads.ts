/** Reads the transactions that wait for the server, and takes in its answers to them. */
import type { CrudEntry, CrudTransaction } from "@powersync/common"
import { groupBy } from "#shared/lib/groupBy.ts"
import { queueNamedFiles } from "../assets/lostFiles.ts"
import { followWrittenBodies } from "../bodies/writtenBodies.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"
import { forgetVersions } from "../store/editBases.ts"
import { keepUploaded, writerOf } from "./restoredServer.ts"
import type { Upload, UploadAnswer } from "./sendUploads.ts"
import type { SyncDatabase } from "./syncDatabase.ts"
import { recordUploadSuccess } from "./uploadBackoff.ts"
import { cannotBeKept, queueUploadResults, type UploadResult } from "./uploadNotices.ts"
import { toUploadOp } from "./uploadPieces.ts"
import { joinWaitingTexts } from "./waitingTexts.ts"

/** The next transactions in the queue. There is more than one only if each has few changes. */
type Transaction = Pick<CrudTransaction, "crud" | "transactionId" | "complete">

/** Bounds the memory: so many changes are read at once, and so many characters. */
const mostRows = 1000
const mostCharacters = 2_000_000

const countNext = `SELECT count(*) AS count FROM (
    SELECT sum(length(data)) OVER (ORDER BY id) AS characters
    FROM (SELECT id, data FROM ${uploadQueueTable} ORDER BY id LIMIT ${mostRows})
  ) WHERE characters <= ${mostCharacters}`

const readTransactions = async (database: SyncDatabase): Promise<readonly Transaction[]> => {
  const { count: fitting } = await database.get<{ count: number }>(countNext)
  const batch = await database.getCrudBatch(Math.max(1, fitting))
  if (!batch) return []
  const groups = [...groupBy(batch.crud, ({ transactionId }) => transactionId)]
  // The end of the last one may be missing.
  if (batch.haveMore) groups.pop()
  if (groups.length === 0) {
    const large = await database.getNextCrudTransaction()
    return large ? [large] : []
  }
  let count = 0
  return groups.map(([transactionId, crud]) => {
    const upToHere = (count += crud.length)
    const complete = async () => {
      const sent = await database.getCrudBatch(upToHere)
      // Otherwise the queue has changed meanwhile, and the rest is sent again.
      if (sent?.crud.at(-1)?.clientId === crud.at(-1)!.clientId) await sent.complete()
    }
    return {
      transactionId,
      crud,
      complete: count === batch.crud.length ? batch.complete : complete,
    }
  })
}

/** Up to this transaction, waiting texts were joined. */
let joinedTx = 0

const txOf = ({ transactionId = 0 }: Transaction): number => transactionId

/** The first transaction, and all that may be sent in the same request. */
const readNext = async (database: SyncDatabase): Promise<readonly Transaction[]> => {
  let next = await readTransactions(database)
  if (next.length > 1 && txOf(next.at(-1)!) > joinedTx) {
    joinedTx = await joinWaitingTexts(database)
    next = await readTransactions(database)
  }
  // What is sent again to a restored server has negative numbers, and travels alone.
  const isFree = (transaction: Transaction) =>
    txOf(transaction) > 0 && txOf(transaction) <= joinedTx
  const end = next.findIndex((each, at) => at > 0 && !(txOf(next[0]!) > 0 && isFree(each)))
  return end < 0 ? next : next.slice(0, end)
}

const acceptedKey = "accepted_tx"

export interface WaitingUpload extends Upload {
  readonly transaction: Transaction
}

export const readWaitingUploads = async (
  database: SyncDatabase,
): Promise<readonly WaitingUpload[]> => {
  const next = await readNext(database)
  if (next.length === 0) return []
  // The sync client itself only notices a new id when the next page starts.
  const { clientId, accepted, ...marks } = await database.get<{
    clientId: string
    accepted: string | null
    atomic: string
    quiet: string
  }>(
    `SELECT powersync_client_id() AS clientId,
      (SELECT value FROM local_meta WHERE key = '${acceptedKey}') AS accepted,
      (SELECT json_group_array(tx_id) FROM local_atomic_tx) AS atomic,
      (SELECT json_group_array(tx_id) FROM local_quiet_tx) AS quiet`,
  )
  const [atomic, quiet] = [marks.atomic, marks.quiet].map(
    ids => new Set<number | undefined>(JSON.parse(ids)),
  )
  return next.map((transaction, index) => {
    const { transactionId: txId, crud } = transaction
    return {
      transaction,
      frame: {
        operationId: `${writerOf(clientId, txId)}:${txId ?? crud[0]?.clientId}`,
        atomic: atomic!.has(txId),
        quiet: quiet!.has(txId),
        // Changes that a restored server had lost keep their lines, as they aren't new text.
        yieldsLines: txId !== undefined && txId > 0,
        after:
          index > 0 ? txOf(next[index - 1]!) : accepted === null ? undefined : Number(accepted),
      },
      ops: crud.map(toUploadOp),
    }
  })
}

/** Adds the notes of the blocks, since notices speak of notes. */
const addResultObjectIds = async (
  database: SyncDatabase,
  results: readonly UploadResult[],
): Promise<UploadResult[]> => {
  const blockIds = results
    .filter(({ table, status }) => table === "blocks" && !["applied", "unchanged"].includes(status))
    .map(({ id }) => id)
  const blocks = blockIds.length
    ? await database.getAll<{ id: string; object_id: string }>(
        "SELECT id, object_id FROM blocks WHERE id IN (SELECT value FROM json_each(?))",
        [JSON.stringify(blockIds)],
      )
    : []
  const objectOf = new Map(blocks.map(block => [block.id, block.object_id]))
  return results.map(result => {
    const id = result.id ?? ""
    const objectId =
      result.table === "objects" ? id : result.table === "blocks" ? objectOf.get(id) : undefined
    return objectId ? { ...result, objectId } : result
  })
}

const rejectedAsUnit: UploadResult = { id: null, table: null, status: "rejected", reason: "atomic" }

/** What to tell the user of the answer. */
const toldResults = ({ frame }: Upload, { results }: UploadAnswer): readonly UploadResult[] =>
  frame.atomic && results.some(({ status }) => status === "rejected")
    ? [results.find(cannotBeKept) ?? rejectedAsUnit]
    : results

/** Transactions that are sent again to a restored server have negative numbers, and don't count. */
const keepAcceptedTx = async (database: SyncDatabase, txId: number): Promise<void> => {
  if (txId <= 0) return
  const sql = "INSERT OR REPLACE INTO local_meta (key, value) VALUES (?, ?)"
  await database.execute(sql, [acceptedKey, String(txId)])
}

/** Takes the answered uploads out of the queue. */
export const settleUploads = async (
  database: SyncDatabase,
  uploads: readonly WaitingUpload[],
  answers: readonly UploadAnswer[],
): Promise<void> => {
  const sent = uploads.slice(0, answers.length)
  const last = sent.at(-1)
  if (!last) return
  recordUploadSuccess()
  const changes: CrudEntry[] = sent.flatMap(({ transaction }) => transaction.crud)
  // Before an upgrade the tables may have old columns, and the waiting changes must be uploaded all
  // the same.
  await followWrittenBodies(changes).catch(error => console.error("[upload]", error))
  await queueNamedFiles(changes)
  const told = sent.flatMap((upload, index) => toldResults(upload, answers[index]!))
  queueUploadResults(await addResultObjectIds(database, told))
  await keepUploaded(
    database,
    sent.map(({ transaction: { crud }, frame: { atomic, quiet } }, index) => ({
      answer: answers[index]!,
      from: crud[0]!.clientId,
      to: crud.at(-1)!.clientId,
      atomic,
      quiet,
    })),
  )
  const lastTx = txOf(last.transaction)
  const { clientId } = answers.at(-1)!
  if (typeof clientId === "string") {
    await forgetVersions(database, lastTx)
    const sql = "UPDATE ps_kv SET value = ? WHERE key = 'client_id'"
    await database.execute(sql, [clientId])
  }
  // Only now: if the page ended before it has its new id, it would pass for the device that it copies.
  await keepAcceptedTx(database, lastTx)
  // Whatever its result, each row is settled: the server sends its own version back.
  await last.transaction.complete()
  for (const mark of ["atomic", "quiet"] as const) {
    const marked = sent
      .filter(({ frame }) => frame[mark])
      .map(({ transaction }) => txOf(transaction))
    if (marked.length === 0) continue
    const sql = `DELETE FROM local_${mark}_tx WHERE tx_id IN (SELECT value FROM json_each(?))`
    await database.execute(sql, [JSON.stringify(marked)])
  }
}
