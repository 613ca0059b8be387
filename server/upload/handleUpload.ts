/**
 * Takes in what a device has written. `blockOps.ts`, `objectOps.ts` and `plainOps.ts` merge it row by row,
 * `settleUpload.ts` makes the whole sound, and `commitUpload.ts` writes it.
 */
import { createHash } from "node:crypto"
import Database from "better-sqlite3"
import { deletionsTx, receivedMark, receivedTx } from "#exchange/returnedRows.ts"
import { longestAwayDays } from "#exchange/serverTerms.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Account } from "../accounts/accounts.ts"
import { finish, type Steps } from "../fairness/groupCommit.ts"
import { NeedsMemory } from "../fairness/memoryBudget.ts"
import { HttpError } from "../http/reply.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { accountSpaces } from "../store/ownRows.ts"
import { applyBlockOp, takenLines } from "./blockOps.ts"
import { checkRowOp, type RowOp } from "./checkRowOp.ts"
import { bringBackLines, readBranch } from "./deletedElsewhere.ts"
import { nameTooLong } from "./longNames.ts"
import { createLostRows } from "./lostRows.ts"
import { readMergedNote } from "./mergedNotes.ts"
import { applyObjectOp } from "./objectOps.ts"
import { leadsToItself, tellOwnIds, withOwnIds } from "./ownIds.ts"
import { applyPlainOp } from "./plainOps.ts"
import { isRowTooLong, recordRefusals, refusalOf } from "./refusedChanges.ts"
import { settleUpload } from "./settleUpload.ts"
import {
  applied,
  clientOf,
  type Outcome,
  readUploadRequest,
  rejected,
  type UploadAnswer,
  type UploadRequest,
  unchanged,
} from "./uploadProtocol.ts"
import {
  AtomicRefusal,
  createUpload,
  namesOthersRows,
  repeatsTooMuch,
  type Upload,
} from "./uploadSession.ts"

const statements = perStore(({ db }) => ({
  earlier: db
    .prepare<[string, string, string], string>(
      "SELECT outcomes FROM uploads WHERE user_id = ? AND operation_id = ? AND digest = ?",
    )
    .pluck(),
  lastTx: db
    .prepare<[string, string], number>(
      "SELECT last_tx FROM devices WHERE user_id = ? AND client_id = ?",
    )
    .pluck(),
  setLastTx: db.prepare<[string, string, number]>(
    "INSERT OR REPLACE INTO devices (user_id, client_id, last_tx) VALUES (?, ?, ?)",
  ),
  remember: db.prepare<[string, string, string, string, string]>(
    "INSERT INTO uploads (user_id, operation_id, digest, outcomes, at) VALUES (?, ?, ?, ?, ?)",
  ),
  forget: db.prepare<[string]>("DELETE FROM uploads WHERE at < ?"),
  version: db
    .prepare<[string], number>(
      `SELECT max(version) FROM versions JOIN spaces ON spaces.id = owner_id WHERE created_by = ?`,
    )
    .pluck(),
  /** Forgets the device's ordinary uploads. Those that it sent again after a loss have negative numbers. */
  forgetFirst: db.prepare<{ userId: string; clientId: string }>(
    `DELETE FROM uploads
    WHERE user_id = @userId AND operation_id BETWEEN @clientId || ':0' AND @clientId || '::'`,
  ),
}))

const txOf = (operationId: string): number =>
  Number(operationId.slice(operationId.indexOf(":") + 1)) || 0

/** In characters. A Chinese text as long as a book, before and after an edit, would hold up others. */
const hashedAtOnce = 1_000_000

/**
 * The digest of an upload's content. Its id isn't enough to recognize it, since a device that was reset
 * counts its transactions from the start again.
 */
function* digestOf({ ops }: UploadRequest): Steps<string> {
  const hash = createHash("sha256")
  for (const op of ops) {
    yield
    const json = JSON.stringify(isRecord(op) ? [op.op, op.table, op.id, op.data] : op)
    for (let at = 0; at < json.length; at += hashedAtOnce) {
      if (at > 0) yield
      hash.update(json.slice(at, at + hashedAtOnce))
    }
  }
  return hash.digest("base64")
}

/** The outcomes by their index, without those of changes that were plainly applied. */
type StoredOutcomes = readonly (readonly [index: number, outcome: Outcome])[]

const isPlainlyApplied = (outcome: Outcome): boolean =>
  outcome.status === "applied" && Object.keys(outcome).length === 1

const toAnswer = (ops: readonly unknown[], outcomes: readonly Outcome[]): UploadAnswer => ({
  results: ops.map((op, index) => {
    const { id, table } = isRecord(op) ? op : {}
    return {
      id: typeof id === "string" ? id : null,
      table: typeof table === "string" ? table : null,
      ...outcomes[index]!,
    }
  }),
})

const applyOp = (upload: Upload, op: RowOp): Outcome => {
  if (op.kind !== "DELETE") {
    const row = upload.rows.read(op.table, op.id)
    if (isRowTooLong({ ...row, ...op.values })) return rejected("too_large")
    if (nameTooLong(op.table, row, op.values) !== null) return rejected("name_too_long")
  }
  try {
    if (op.table !== "objects" && op.table !== "blocks") return applyPlainOp(upload, op)
    const row = upload.rows.read(op.table, op.id)
    if (repeatsTooMuch(upload, row)) return rejected("server_error")
    return op.table === "objects" ? applyObjectOp(upload, op) : applyBlockOp(upload, op)
  } catch (error) {
    // A full disk passes, and the device uploads again. An error in our code wouldn't pass, and everything
    // that the device writes from now on would wait behind it.
    const passing = [AtomicRefusal, HttpError, NeedsMemory, Database.SqliteError]
    if (passing.some(type => error instanceof type)) throw error
    console.error(`[upload] ${op.kind} ${op.table} ${op.id}`, error)
    return rejected("server_error")
  }
}

/**
 * An edit by a copy of a device, without the version of the row that it knew. It can go on from a text of the
 * other device that was set aside, and would replace the present one. A note is only deleted if nobody has
 * edited it since that version.
 */
const asCopied = (op: RowOp): RowOp =>
  op.baseVersion > 0 && (op.table === "blocks" || (op.table === "objects" && op.kind !== "DELETE"))
    ? { ...op, baseVersion: -1 }
    : op

const isKept = ({ status }: Outcome): boolean => status === "applied" || status === "unchanged"

function* applyAll(upload: Upload, { ops }: UploadRequest): Steps<readonly Outcome[]> {
  const { outcomes, atomic } = upload
  const lost = createLostRows(upload, applyOp)
  for (const [index, op] of ops.entries()) {
    yield
    const checked = refusalOf(op) ?? checkRowOp(op, index)
    const sound = typeof checked === "string" ? checked : withOwnIds(upload, checked)
    // A long text takes a while to check, and as long again to merge.
    yield
    if (typeof sound !== "string") {
      yield* readBranch(upload, sound)
      yield* readMergedNote(upload, sound)
    }
    let outcome: Outcome
    if (typeof sound === "string") outcome = rejected(sound)
    else if (namesOthersRows(upload, sound)) outcome = rejected("forbidden_space")
    else if (leadsToItself(sound)) outcome = unchanged
    else if (lost) outcome = lost.apply(sound)
    else outcome = applyOp(upload, upload.isCopy ? asCopied(sound) : sound)
    if (atomic && !isKept(outcome)) {
      const { reason } = outcome
      throw new AtomicRefusal(
        index,
        reason === undefined || reason === "atomic" ? "edited_elsewhere" : reason,
      )
    }
    yield* bringBackLines(upload)
    outcomes.push(outcome)
  }
  yield* settleUpload(upload)
  if (lost) yield* lost.finish()
  return outcomes
}

function* run(upload: Upload, request: UploadRequest): Steps<readonly Outcome[]> {
  const { ops } = request
  try {
    return yield* applyAll(upload, request)
  } catch (error) {
    if (!(error instanceof AtomicRefusal)) throw error
    const { index, reason } = error
    return ops.map(
      (_, at): Outcome =>
        at === index ? rejected(reason) : { status: "rejected", reason: "atomic" },
    )
  }
}

/**
 * A device numbers its transactions upwards. If a new one has an old number, or its sender doesn't know of the
 * last one, the sender is a copy of the device, as with a copied browser profile, or was set back to an earlier
 * state.
 */
const isFromCopy = ({ operationId, isPart, after }: UploadRequest, lastTx: number): boolean => {
  const tx = txOf(operationId)
  const goesOn = isPart && tx === lastTx
  return !goesOn && tx > 0 && (tx <= lastTx || (after !== null && after < lastTx))
}

/**
 * From here on a copy is a device of its own. Otherwise its edits would look as if they had been made with the
 * other's in sight.
 */
const newOperationId = (operationId: string, digest: string): string => {
  const hash = createHash("sha256").update(operationId + digest)
  return `${hash.digest("hex").slice(0, 32)}:${txOf(operationId)}`
}

/**
 * Applies an upload in steps, of which only the last ones write rows. A device that gets no answer sends
 * the same again, which then changes nothing. After an answer it drops its changes and takes the server's
 * rows, so everything that people wrote must be in a row, a conflict or a rejection.
 */
export function* uploadSteps(store: Store, account: Account, body: unknown): Steps<UploadAnswer> {
  const request = readUploadRequest(body)
  const { ops, atomic, quiet } = request
  const tx = txOf(request.operationId)
  const digest = yield* digestOf(request)
  const sql = statements(store)
  const outcomesOf = (id: string) => sql.earlier.get(account.id, id, digest)
  let { operationId } = request
  let earlier = outcomesOf(operationId)
  const lastTx = sql.lastTx.get(account.id, clientOf(operationId)) ?? 0
  const isCopy = earlier === undefined && isFromCopy(request, lastTx)
  if (isCopy) {
    operationId = newOperationId(operationId, digest)
    earlier = outcomesOf(operationId)
  }
  const clientId = clientOf(operationId)
  const answer = (outcomes: readonly Outcome[]): UploadAnswer => ({
    ...toAnswer(ops, outcomes),
    version: sql.version.get(account.id),
    ...(isCopy && { clientId }),
  })
  if (earlier !== undefined) {
    const stored: StoredOutcomes = JSON.parse(earlier)
    const outcomes = ops.map(() => applied)
    for (const [index, outcome] of stored) outcomes[index] = outcome
    return answer(outcomes)
  }
  const now = new Date()
  const upload = createUpload({
    store,
    clientId,
    now: now.toISOString(),
    atomic,
    quiet,
    isCopy,
    returns: tx >= 0 ? null : tx === receivedTx || tx === deletionsTx ? "rows" : "changes",
    ...accountSpaces(store, account.id),
  })
  const taken = request.yieldsLines ? yield* takenLines(upload, ops) : []
  if (taken.length > 0) return { results: [], taken }
  const outcomes = yield* run(upload, request)
  // The returned rows can have replaced later edits that the backup still had. The device sends these edits
  // again, and they have to be applied again.
  if (upload.returns) {
    const device = upload.clientId.replace(receivedMark, "")
    sql.forgetFirst.run({ userId: account.id, clientId: device })
  }
  yield* tellOwnIds(upload)
  yield* recordRefusals(upload, operationId, ops, outcomes)
  const others: StoredOutcomes = outcomes.flatMap((outcome, index) =>
    isPlainlyApplied(outcome) ? [] : [[index, outcome] as const],
  )
  yield
  const stored = JSON.stringify(others)
  yield
  sql.remember.run(account.id, operationId, digest, stored, upload.now)
  if (tx > 0) sql.setLastTx.run(account.id, clientId, tx)
  sql.forget.run(new Date(now.getTime() - longestAwayDays * dayMs).toISOString())
  yield
  return answer(outcomes)
}

/** Handles an upload without pauses. */
export const handleUpload = (store: Store, account: Account, body: unknown): UploadAnswer =>
  store.transaction(() => finish(uploadSteps(store, account, body)))
