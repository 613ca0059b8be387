import { createRoom } from "../fairness/createRoom.ts"
import { commitInSteps } from "../fairness/groupCommit.ts"
import { busy, failure, json } from "../http/exchange.ts"
import type { Route } from "../http/router.ts"
import { lastOp, restoredFrom } from "../sync/lostOps.ts"
import { uploadSteps } from "./handleUpload.ts"
import { readUpload, uploadLimits } from "./readUpload.ts"
import { MalformedUpload } from "./uploadProtocol.ts"

/** From the first byte to the answer: together they take no more memory than the largest one. */
const room = createRoom(uploadLimits.bytes)

const withRoom = async <T>(
  accountId: string,
  work: (takeRoom: (bytes: number) => void) => Promise<T>,
): Promise<T> => {
  let own = 0
  try {
    return await work(bytes => {
      if (!room.take(accountId, bytes)) throw busy(30)
      own += bytes
    })
  } finally {
    room.leave(accountId, own)
  }
}

export const uploadRoutes: readonly Route[] = [
  {
    method: "POST",
    path: "/api/sync/upload",
    handle: ({ request, store, account }) =>
      withRoom(account.id, async takeRoom => {
        const body = await readUpload(request, takeRoom)
        const lost = restoredFrom(store, Number(request.headers["x-last-op"]) || 0)
        if (lost !== null) return json({ restoredFrom: lost }, 409)
        try {
          const steps = uploadSteps(store, account, body)
          const answer = await commitInSteps(store, account.id, steps)
          return json({ ...answer, lastOp: lastOp(store).get() })
        } catch (error) {
          if (error instanceof MalformedUpload) throw failure(400, error.message)
          throw error
        }
      }),
  },
]
