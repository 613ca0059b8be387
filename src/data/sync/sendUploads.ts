/** Sends waiting transactions to the server, several in one request. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { handleUploadStatus } from "../account/session.ts"
import { apiFetch } from "../api/apiClient.ts"
import { tellProxyLimit } from "../api/proxyLimit.ts"
import { hasReturnedSince } from "./browserOnline.ts"
import { lastOpToTell, sendLostRows } from "./restoredServer.ts"
import type { SyncDatabase } from "./syncDatabase.ts"
import { recordUploadFailure } from "./uploadBackoff.ts"
import type { UploadResult } from "./uploadNotices.ts"
import { asRefused, asRefusedUnit, inHalves, inPieces, type UploadOp } from "./uploadPieces.ts"

/** Members that all pieces of one transaction share. */
interface UploadFrame {
  readonly operationId: string
  /** Whether the server has to apply all changes or none. */
  readonly atomic: boolean
  /** Whether nobody typed the changes. */
  readonly quiet: boolean
  readonly yieldsLines: boolean
  /** The last transaction that the server has accepted before. A copy of this device doesn't know of it. */
  readonly after: number | undefined
  readonly isPart?: boolean
}

/** A transaction as it is sent. */
export interface Upload {
  readonly frame: UploadFrame
  readonly ops: readonly UploadOp[]
}

export interface UploadAnswer {
  readonly results: readonly UploadResult[]
  /**
   * Lines that another device had begun before. This device has to move its own words elsewhere;
   * nothing was applied.
   */
  readonly taken?: readonly unknown[]
  readonly version?: number
  /** The server's last operation at that time. */
  readonly lastOp?: unknown
  readonly serverStart?: unknown
  /** This device's new id: it is a copy of another one, or was set back to an earlier state. */
  readonly clientId?: unknown
}

/** `more` has the answers to the other transactions of the request. Earlier servers don't take those. */
type WholeAnswer = UploadAnswer & { readonly more?: readonly UploadAnswer[] }

/** Null if the answer doesn't come from our server. */
const readAnswer = async (response: Response): Promise<WholeAnswer | null> => {
  const body: unknown = await response.json().catch(() => null)
  return isRecord(body) && Array.isArray(body.results) ? (body as unknown as WholeAnswer) : null
}

/**
 * Whether the refusal comes from our server. Refusals of a proxy, or of a server that is shutting
 * down, may not last.
 */
const isOwnRefusal = async (response: Response): Promise<boolean> => {
  const body: unknown = await response.json().catch(() => null)
  return isRecord(body) && typeof body.error === "string"
}

// How many transactions travel together

/** In characters. Many proxies refuse requests of more than a megabyte. */
const mostTogether = 300_000
const fewTogether = 40_000

/** How long a request may take, so that a page that is soon closed has sent at least a part. */
const goodMs = 1000

/**
 * How many characters the next request may have. With 0 the first transaction travels alone, as after a failure:
 * only then its answer tells what is wrong with it.
 */
let room = fewTogether
let isEarlierServer = false

const recordPace = (tookMs: number) => {
  const next = room * Math.min(2, Math.max(0.5, goodMs / tookMs))
  room = Math.min(mostTogether, Math.max(fewTogether, next))
}

/** The first transactions, as many as the next request may have. */
export const chooseTogether = <T extends Upload>(uploads: readonly T[]): readonly T[] => {
  if (uploads.length < 2) return uploads
  let characters = 0
  const isTooMuch = ({ ops }: Upload, index: number) => {
    characters += JSON.stringify(ops).length
    return index > 0 && (isEarlierServer || characters > room)
  }
  const end = uploads.findIndex(isTooMuch)
  return end < 0 ? uploads : uploads.slice(0, end)
}

const bodyOf = ({ operationId, atomic, quiet, yieldsLines, after, isPart }: UploadFrame) => ({
  operationId,
  ...(atomic && { atomic }),
  ...(quiet && { quiet }),
  ...(yieldsLines && { yieldsLines }),
  ...(after !== undefined && { after }),
  ...(isPart && { isPart }),
})

const withOthers = (others: readonly Upload[]) =>
  others.length > 0 && {
    more: others.map(({ frame, ops }) => ({ ...bodyOf(frame), count: ops.length })),
    moreOps: others.flatMap(({ ops }) => ops),
  }

/** In characters. Browsers finish only small requests of a page that has ended: those up to 64 KB. */
const mostAtEnd = 20_000

/** Null when the queue has changed or something else has to be sent, and must be read again. */
const send = async (
  database: SyncDatabase,
  { frame, ops }: Upload,
  others: readonly Upload[] = [],
): Promise<WholeAnswer | null> => {
  const { operationId, atomic } = frame
  const count = others.reduce((sum, other) => sum + other.ops.length, ops.length)
  const body = JSON.stringify({ ...bodyOf(frame), ops, ...withOthers(others) })
  const init: RequestInit = {
    method: "POST",
    // Phones may end a page as soon as it isn't seen. The browser then sends its last words by itself.
    keepalive: globalThis.document?.visibilityState === "hidden" && body.length < mostAtEnd,
    credentials: "same-origin",
    headers: {
      "content-type": "application/json",
      "x-last-op": await lastOpToTell(database),
    },
    body,
  }

  const start = performance.now()
  const sentAt = Date.now()
  let response: Response
  try {
    response = await reporter.timed(
      "upload",
      "sync.upload",
      () => apiFetch("/api/sync/upload", init, { busyRetries: 0 }),
      { ops: count },
    )
  } catch (error) {
    // The first time that can be the network's fault alone.
    room = room > fewTogether ? fewTogether : 0
    const isNetworks = database.currentStatus.connected && !hasReturnedSince(sentAt)
    recordUploadFailure(operationId, count, null, isNetworks)
    throw error
  }
  const { status } = response
  if (status === 409 && (await sendLostRows(database, await response.json().catch(() => null)))) {
    return null
  }
  const answer = response.ok ? await readAnswer(response) : null
  if (answer) {
    recordPace(performance.now() - start)
    isEarlierServer ||= others.length > 0 && !answer.more
    return answer
  }
  room = 0
  const isTooLarge = status === 413
  if ((isTooLarge || status === 400) && others.length > 0) return null
  if (!response.ok) handleUploadStatus(status, operationId, count)
  if (isTooLarge || status === 400) {
    const isOwn = await isOwnRefusal(response)
    const isUnit = atomic && !ops[0]?.refused
    if (isOwn && isUnit) return sendPieces(database, frame, asRefusedUnit(ops, status))
    if ((isOwn || isTooLarge) && !isUnit && ops.length > 1) {
      return sendPieces(database, frame, inHalves(ops))
    }
    if (isOwn && !ops[0]?.refused) {
      return send(database, { frame, ops: [asRefused(ops[0]!, status)] })
    }
    if (isTooLarge && !isOwn) tellProxyLimit()
  }
  recordUploadFailure(operationId, count, status, true)
  throw new Error(`upload ${status}`)
}

export const isTaken = ({ taken }: UploadAnswer): boolean => (taken?.length ?? 0) > 0

const sendPieces = async (
  database: SyncDatabase,
  frame: UploadFrame,
  pieces: readonly (readonly UploadOp[])[],
): Promise<UploadAnswer | null> => {
  const results: UploadResult[] = []
  let last: Omit<UploadAnswer, "results"> = {}
  const isPart = frame.isPart || pieces.length > 1
  for (const ops of pieces) {
    const answer = await send(database, { frame: { ...frame, isPart }, ops })
    if (!answer || isTaken(answer)) return answer
    for (const result of answer.results) results.push(result)
    last = answer
  }
  return { ...last, results }
}

/** Returns the answers to the first uploads: none when the queue must be read again. */
export const sendUploads = async (
  database: SyncDatabase,
  [first, ...others]: readonly Upload[],
): Promise<readonly UploadAnswer[]> => {
  if (!first) return []
  const { frame, ops } = first
  const answer = others.length
    ? await send(database, first, others)
    : await sendPieces(database, frame, frame.atomic ? [ops] : inPieces(ops))
  if (!answer) return []
  const { more = [], ...own } = answer as WholeAnswer
  return [own, ...more]
}
