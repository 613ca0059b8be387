import { commitTogether } from "../fairness/groupCommit.ts"
import { createTurns } from "../fairness/turns.ts"
import { failure, json, type SignedInExchange } from "../http/exchange.ts"
import { readJson } from "../http/readBody.ts"
import type { Route } from "../http/router.ts"
import { lastOp, restoredFrom } from "../sync/lostOps.ts"
import { handleUpload } from "./handleUpload.ts"
import { MalformedUpload } from "./uploadProtocol.ts"

/**
 * A refused upload blocks all later ones of its device, so the limits are far from what anyone writes
 * in one go: the largest paste has some thousand blocks, of some twenty values each.
 */
const uploadLimits = { bytes: 128 * 1024 * 1024, values: 4_000_000 }

const largeBytes = 8 * 1024 * 1024

const largeUploads = createTurns()

/** Large ones of one account wait for each other, so that together they don't take all memory. */
const readUpload = ({ request, account }: SignedInExchange): Promise<unknown> => {
  const read = () => readJson(request, uploadLimits)
  // Without a length it may be of any.
  const isSmall = Number(request.headers["content-length"]) < largeBytes
  return isSmall ? read() : largeUploads.take(account.id, read)
}

export const uploadRoutes: readonly Route[] = [
  {
    method: "POST",
    path: "/api/sync/upload",
    handle: async exchange => {
      const { request, store, account } = exchange
      const body = await readUpload(exchange)
      const lost = restoredFrom(store, Number(request.headers["x-last-op"]) || 0)
      if (lost !== null) return json({ restoredFrom: lost }, 409)
      try {
        const answer = await commitTogether(store, () => handleUpload(store, account, body))
        return json({ ...answer, lastOp: lastOp(store).get() })
      } catch (error) {
        if (error instanceof MalformedUpload) throw failure(400, error.message)
        throw error
      }
    },
  },
]
