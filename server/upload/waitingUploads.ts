/**
 * A device that was offline sends many transactions in one request. Each is an upload of its own, with its
 * own answer, and they are applied in their order.
 */
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Account } from "../accounts/accounts.ts"
import { commitInSteps, type Steps } from "../fairness/groupCommit.ts"
import { memoryFor, type Room } from "../fairness/memoryBudget.ts"
import type { Store } from "../store/openStore.ts"
import { lastOp } from "../sync/opReader.ts"
import { uploadSteps } from "./handleUpload.ts"
import { MalformedUpload, type UploadAnswer } from "./uploadProtocol.ts"

/**
 * Splits a request into its transactions. The first stands in the request itself, as devices of earlier
 * versions send it. `more` has the members of the others, with the number of their changes, which follow one
 * another in `moreOps`.
 */
export const readWaiting = (body: unknown): readonly unknown[] => {
  if (!isRecord(body) || body.more === undefined) return [body]
  const { more, moreOps, ...first } = body
  if (!Array.isArray(more) || !Array.isArray(moreOps)) {
    throw new MalformedUpload("The other transactions are no lists")
  }
  let at = 0
  const others = more.map(each => {
    const { count, ...frame } = isRecord(each) ? each : {}
    if (!Number.isSafeInteger(count) || Number(count) < 0) {
      throw new MalformedUpload("A transaction doesn't say how many operations it has")
    }
    return { ...frame, ops: moreOps.slice(at, (at += Number(count))) }
  })
  return [first, ...others]
}

interface CommittedUpload extends UploadAnswer {
  /** The server's last operation right after the upload. */
  readonly lastOp: number | null | undefined
}

/** The device has to change what follows before it can be applied. */
const endsQueue = ({ taken, clientId }: UploadAnswer): boolean =>
  taken !== undefined || clientId !== undefined

/** How long an account's uploads go on before its other requests have a turn. */
const longestTurnMs = 20

function* takeTurn(
  store: Store,
  account: Account,
  uploads: readonly unknown[],
): Steps<CommittedUpload[]> {
  const end = performance.now() + longestTurnMs
  const answers: CommittedUpload[] = []
  for (const upload of uploads) {
    const answer = yield* uploadSteps(store, account, upload)
    answers.push({ ...answer, lastOp: lastOp(store).get() })
    if (endsQueue(answer) || performance.now() > end) break
  }
  return answers
}

/**
 * Applies the uploads up to the first one that fails or changes what the device has to send next. There is
 * always an answer for the first. The rows count together with the request: a device whose changes are too
 * large together sends them in halves, and would else wait forever for its own request to leave.
 */
export const commitWaiting = async (
  store: Store,
  account: Account,
  uploads: readonly unknown[],
  request: Room,
): Promise<readonly CommittedUpload[]> => {
  // The uploads go on when their client has left.
  const room = memoryFor.saving.open(request.ownerId)
  const { bytes } = request
  request.leave(bytes)
  room.take(bytes)
  const answers: CommittedUpload[] = []
  try {
    while (answers.length < uploads.length) {
      const steps = takeTurn(store, account, uploads.slice(answers.length))
      answers.push(...(await commitInSteps(store, account.id, steps, room)))
      room.leave(room.bytes - bytes)
      if (endsQueue(answers.at(-1)!)) break
    }
  } catch (error) {
    // After an answer, the device sends the rest again, and then gets the error.
    if (answers.length === 0) throw error
  } finally {
    room.close()
  }
  return answers
}
