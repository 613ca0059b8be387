/** Sends the device's changes to the server, and takes in what it answers. */
import type {
  CommonPowerSyncDatabase,
  CrudTransaction,
  PowerSyncBackendConnector,
  PowerSyncCredentials,
} from "@powersync/common"
import { isRecord } from "#shared/lib/isRecord.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { handleUploadStatus, isSessionExpired, markSessionExpired } from "../account/session.ts"
import { apiFetch } from "../api/apiClient.ts"
import { isClientOutdated } from "../api/clientVersion.ts"
import { tellProxyLimit } from "../api/proxyLimit.ts"
import { queueNamedFiles, returnLostFiles } from "../assets/lostFiles.ts"
import { followWrittenBodies } from "../bodies/writtenBodies.ts"
import { forgetVersions } from "../store/editBases.ts"
import { moveWordsFromTakenLines } from "../store/ownLines.ts"
import {
  keepLastCopies,
  keepUploaded,
  lastOpToTell,
  sendLostRows,
  writerOf,
} from "./restoredServer.ts"
import { syncDatabase } from "./syncDatabase.ts"
import { recordUploadFailure, recordUploadSuccess, uploadHeld } from "./uploadBackoff.ts"
import { cannotBeKept, queueUploadResults, type UploadResult } from "./uploadNotices.ts"
import {
  asRefused,
  asRefusedUnit,
  inHalves,
  inPieces,
  toUploadOp,
  type UploadOp,
} from "./uploadPieces.ts"

const refuseWhenUseless = () => {
  if (isClientOutdated()) throw new Error("client outdated")
  if (isSessionExpired()) throw new Error("session expired")
}

/** Whether the transaction is marked in the table. */
const isMarked = async (
  database: CommonPowerSyncDatabase,
  table: "local_atomic_tx" | "local_quiet_tx",
  txId: number | undefined,
) =>
  txId !== undefined &&
  (await database.getOptional(`SELECT 1 FROM ${table} WHERE tx_id = ?`, [txId])) !== null

interface UploadAnswer {
  readonly results: readonly UploadResult[]
  /**
   * Lines that another device had begun before. This device has to move its own words elsewhere;
   * nothing was applied.
   */
  readonly taken?: unknown
  readonly version?: number
  /** The server's last operation at that time. */
  readonly lastOp?: unknown
  readonly serverStart?: unknown
  /** This device's new id: it is a copy of another one, or was set back to an earlier state. */
  readonly clientId?: unknown
}

/** Null if the answer doesn't come from our server. */
const readAnswer = async (response: Response): Promise<UploadAnswer | null> => {
  const body: unknown = await response.json().catch(() => null)
  return isRecord(body) && Array.isArray(body.results) ? (body as unknown as UploadAnswer) : null
}

/**
 * Whether the refusal comes from our server. Refusals of a proxy, or of a server that is shutting
 * down, may not last.
 */
const isOwnRefusal = async (response: Response): Promise<boolean> => {
  const body: unknown = await response.json().catch(() => null)
  return isRecord(body) && typeof body.error === "string"
}

/** Adds the notes of the blocks, since notices speak of notes. */
const addResultObjectIds = async (
  database: CommonPowerSyncDatabase,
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

/** The sync client itself only notices a new id when the next page starts. */
const readClientId = async (database: CommonPowerSyncDatabase): Promise<string> =>
  (await database.get<{ id: string }>("SELECT powersync_client_id() AS id")).id

const acceptedKey = "accepted_tx"

const readAcceptedTx = async (database: CommonPowerSyncDatabase): Promise<number | undefined> => {
  const sql = "SELECT value FROM local_meta WHERE key = ?"
  const stored = await database.getOptional<{ value: string }>(sql, [acceptedKey])
  return stored ? Number(stored.value) : undefined
}

/** Transactions that are sent again to a restored server have negative numbers, and don't count. */
const keepAcceptedTx = async (database: CommonPowerSyncDatabase, txId = 0): Promise<void> => {
  if (txId <= 0) return
  const sql = "INSERT OR REPLACE INTO local_meta (key, value) VALUES (?, ?)"
  await database.execute(sql, [acceptedKey, String(txId)])
}

/** Members that all pieces of one transaction share. */
interface UploadFrame {
  readonly operationId: string
  readonly atomic: boolean
  readonly quiet: boolean
  readonly yieldsLines: boolean
  /** The last transaction that the server has accepted. A copy of this device doesn't know of it. */
  readonly after: number | undefined
  readonly isPart?: boolean
}

/** Null when the queue has changed, and must be read again. */
const sendPiece = async (
  database: CommonPowerSyncDatabase,
  frame: UploadFrame,
  ops: readonly UploadOp[],
): Promise<UploadAnswer | null> => {
  const { operationId, atomic, quiet, yieldsLines, after, isPart } = frame
  const init: RequestInit = {
    method: "POST",
    credentials: "same-origin",
    headers: {
      "content-type": "application/json",
      "x-last-op": await lastOpToTell(database),
    },
    body: JSON.stringify({
      operationId,
      ops,
      ...(atomic && { atomic }),
      ...(quiet && { quiet }),
      ...(yieldsLines && { yieldsLines }),
      ...(after !== undefined && { after }),
      ...(isPart && { isPart }),
    }),
  }

  let response: Response
  try {
    response = await reporter.timed(
      "upload",
      "sync.upload",
      () => apiFetch("/api/sync/upload", init, { busyRetries: 0 }),
      { ops: ops.length },
    )
  } catch (error) {
    recordUploadFailure(operationId, ops.length, null, database.currentStatus.connected)
    throw error
  }
  const { status } = response
  if (status === 409 && (await sendLostRows(database, await response.json().catch(() => null)))) {
    return null
  }
  const answer = response.ok ? await readAnswer(response) : null
  if (answer) return (await moveWordsFromTakenLines(database, answer)) ? null : answer
  if (!response.ok) handleUploadStatus(status, operationId, ops.length)
  const isTooLarge = status === 413
  if (isTooLarge || status === 400) {
    const isOwn = await isOwnRefusal(response)
    const isUnit = atomic && !ops[0]?.refused
    if (isOwn && isUnit) return sendPieces(database, frame, asRefusedUnit(ops, status))
    if ((isOwn || isTooLarge) && !isUnit && ops.length > 1) {
      return sendPieces(database, frame, inHalves(ops))
    }
    if (isOwn && !ops[0]?.refused) {
      return sendPiece(database, frame, [asRefused(ops[0]!, status)])
    }
    if (isTooLarge && !isOwn) tellProxyLimit()
  }
  recordUploadFailure(operationId, ops.length, status, true)
  throw new Error(`upload ${status}`)
}

const sendPieces = async (
  database: CommonPowerSyncDatabase,
  frame: UploadFrame,
  pieces: readonly (readonly UploadOp[])[],
): Promise<UploadAnswer | null> => {
  const results: UploadResult[] = []
  let last: Omit<UploadAnswer, "results"> = {}
  const isPart = frame.isPart || pieces.length > 1
  for (const ops of pieces) {
    const answer = await sendPiece(database, { ...frame, isPart }, ops)
    if (!answer) return null
    for (const result of answer.results) results.push(result)
    last = answer
  }
  return { ...last, results }
}

const uploadTransaction = async (
  database: CommonPowerSyncDatabase,
  transaction: CrudTransaction,
) => {
  const clientId = await readClientId(database)
  const txId = transaction.transactionId
  const atomic = await isMarked(database, "local_atomic_tx", txId)
  const quiet = await isMarked(database, "local_quiet_tx", txId)
  const frame: UploadFrame = {
    operationId: `${writerOf(clientId, txId)}:${txId ?? transaction.crud[0]?.clientId}`,
    atomic,
    quiet,
    // Changes that a restored server had lost keep their lines, as they aren't new text.
    yieldsLines: txId !== undefined && txId > 0,
    after: await readAcceptedTx(database),
  }
  const ops = transaction.crud.map(toUploadOp)
  const answer = await sendPieces(database, frame, atomic ? [ops] : inPieces(ops))
  if (!answer) return

  recordUploadSuccess()
  // Before an upgrade the tables may have old columns, and the waiting changes must be uploaded all
  // the same.
  await followWrittenBodies(transaction).catch(error => console.error("[upload]", error))
  await queueNamedFiles(transaction.crud)
  const { results } = answer
  const refused = atomic && results.some(({ status }) => status === "rejected")
  const told = refused ? [results.find(cannotBeKept) ?? rejectedAsUnit] : results
  queueUploadResults(await addResultObjectIds(database, told))
  await keepUploaded(database, txId, answer, { atomic, quiet })
  if (typeof answer.clientId === "string") {
    await forgetVersions(database, txId ?? 0)
    const sql = "UPDATE ps_kv SET value = ? WHERE key = 'client_id'"
    await database.execute(sql, [answer.clientId])
  }
  // Only now: if the page ended before it has its new id, it would pass for the device that it copies.
  await keepAcceptedTx(database, txId)
  // Whatever its result, each row is settled: the server sends its own version back.
  await transaction.complete()
  if (atomic) await database.execute("DELETE FROM local_atomic_tx WHERE tx_id = ?", [txId])
  if (quiet) await database.execute("DELETE FROM local_quiet_tx WHERE tx_id = ?", [txId])
}

/**
 * The page may only connect to the origin that it came from, which a proxy may not have told the
 * server.
 */
const fromHere = (endpoint: string): string => {
  const { location } = globalThis
  return location?.origin.startsWith("http")
    ? location.origin + new URL(endpoint, location.origin).pathname
    : endpoint
}

const requestCredentials = async (): Promise<PowerSyncCredentials> => {
  refuseWhenUseless()
  const response = await apiFetch(
    `/api/auth/powersync/token?lastOp=${await lastOpToTell(syncDatabase)}`,
    { credentials: "same-origin" },
    { onUnauthorized: () => markSessionExpired("credentials") },
  )
  if (!response.ok) throw new Error(`auth/powersync/token ${response.status}`)
  const answer = (await response.json()) as PowerSyncCredentials & { serverStart?: unknown }
  await sendLostRows(syncDatabase, answer)
  returnLostFiles(answer.serverStart)
  return { endpoint: fromHere(answer.endpoint), token: answer.token }
}

/** Credentials expire, and the sync client may ask those of another tab first. */
const aheadForMs = 10_000

/** Gives the sync client its credentials, and uploads its queue. */
export class SyncConnector implements PowerSyncBackendConnector {
  private ahead: Promise<PowerSyncCredentials> | null = null

  /**
   * Asks for credentials before the sync client needs them, since the server answers faster than
   * the client gets to that point.
   */
  requestAhead(): void {
    this.ahead = requestCredentials()
    const forget = () => {
      this.ahead = null
    }
    this.ahead.catch(forget)
    setTimeout(forget, aheadForMs)
  }

  fetchCredentials(): Promise<PowerSyncCredentials> {
    const { ahead } = this
    this.ahead = null
    return ahead ?? requestCredentials()
  }

  /** Uploads the queue in order, and stops at the first transaction that fails. */
  async uploadData(database: CommonPowerSyncDatabase): Promise<void> {
    refuseWhenUseless()
    if (uploadHeld()) throw new Error("upload backing off")
    for (;;) {
      const transaction = await database.getNextCrudTransaction()
      if (!transaction) return
      if (await keepLastCopies(database, transaction)) continue
      await uploadTransaction(database, transaction)
    }
  }
}
