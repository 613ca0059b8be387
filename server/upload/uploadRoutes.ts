import { commitInSteps } from "../fairness/groupCommit.ts"
import { busy, failure, json } from "../http/exchange.ts"
import type { Route } from "../http/router.ts"
import { lastOp, restoredFrom } from "../sync/lostOps.ts"
import { uploadSteps } from "./handleUpload.ts"
import { readUpload, uploadLimits } from "./readUpload.ts"
import { MalformedUpload } from "./uploadProtocol.ts"

/** How much of each account's uploads is underway, from the first byte to the answer. */
const underway = new Map<string, number>()

/** However many uploads an account begins, together they take no more memory than the largest one. */
const withRoom = async <T>(
  accountId: string,
  work: (takeRoom: (bytes: number) => void) => Promise<T>,
): Promise<T> => {
  let own = 0
  const change = (bytes: number) => {
    own += bytes
    const all = (underway.get(accountId) ?? 0) + bytes
    if (all === 0) underway.delete(accountId)
    else underway.set(accountId, all)
    return all
  }
  try {
    return await work(bytes => {
      if (change(bytes) > uploadLimits.bytes) throw busy(30)
    })
  } finally {
    change(-own)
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
