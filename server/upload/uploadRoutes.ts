import type { IncomingMessage } from "node:http"
import { longestValue } from "#model/blocks/block.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { createAllowances, measureJson } from "../fairness/fairShares.ts"
import { commitInSteps } from "../fairness/groupCommit.ts"
import type { Route } from "../http/exchange.ts"
import { readChunks } from "../http/readBody.ts"
import { busy, failure, json } from "../http/reply.ts"
import { lastOp } from "../sync/opReader.ts"
import { restoredFrom, startsToTell } from "../sync/serverStarts.ts"
import { uploadSteps } from "./handleUpload.ts"
import { MalformedUpload } from "./uploadProtocol.ts"

/**
 * A refused upload blocks all later ones of its device, so the limits are far from what anyone writes
 * in one go: the largest paste has some thousand blocks, of some twenty values each.
 */
const uploadLimits = { bytes: 64 * 1024 * 1024, values: 4_000_000, depth: 50 }

/** In characters: of what stands around the changes, which is a few for each of them. */
const longestFrame = 2_000_000

const quote = 0x22
const backslash = 0x5c

/** The body is a record, its changes are a list in there, and each is a record again. */
const depthOfChange = 3

/**
 * In bytes: the longest text as it is and as it was, in any script, and what stands around it. Of a longer
 * change only the beginning is read, which says what it is about.
 */
const longestChange = 7 * longestValue
const headBytes = 1000

/** The device names the row before it says what stands in it. */
const readHead = (json: string): unknown => {
  const [, op, table, id] =
    /^\{"op":"(\w+)","table":"(\w+)","id":"([^"\\]+)"/.exec(json.slice(0, headBytes)) ?? []
  return { op, table, id, refused: "too_large" }
}

const readChange = (json: string, isWhole: boolean): unknown =>
  isWhole ? JSON.parse(json) : readHead(json)

/** Cuts a JSON text into the records at that depth and the text around them. */
const createCutter = (takeRecord: (json: string, isWhole: boolean) => string) => {
  let depth = 0
  let isText = false
  let isEscaped = false
  let around = ""
  let begun: Buffer[] = []
  let begunBytes = 0
  const keep = (piece: Buffer): void => {
    begunBytes += piece.length
    if (begunBytes <= longestChange) begun.push(piece)
    // The rest of it would only take memory.
    else begun = begun.slice(0, 2)
  }
  const take = (): [text: string, isWhole: boolean] => {
    const taken = Buffer.concat(begun).toString()
    const isWhole = begunBytes <= longestChange
    begun = []
    begunBytes = 0
    return [taken, isWhole]
  }
  const add = (chunk: Buffer): void => {
    let from = 0
    for (let at = 0; at < chunk.length; at++) {
      const byte = chunk[at]!
      if (isText) {
        if (isEscaped) isEscaped = false
        else if (byte === backslash) isEscaped = true
        else if (byte === quote) isText = false
        continue
      }
      if (byte === quote) isText = true
      // `[` and `{`, `]` and `}` each differ in one bit.
      else if ((byte | 0x20) === 0x7b) {
        if (++depth !== depthOfChange) continue
        keep(chunk.subarray(from, at))
        around += take()[0]
        from = at
      } else if ((byte | 0x20) === 0x7d && depth-- === depthOfChange) {
        keep(chunk.subarray(from, at + 1))
        around += takeRecord(...take())
        from = at + 1
      }
    }
    keep(chunk.subarray(from))
  }
  return { add, end: () => around + take()[0] }
}

/**
 * Reads each change when it is there. All of them in one go would hold everybody up, and take several
 * times the memory. `takeRoom` hears how much comes, and may refuse it.
 */
export const readUpload = async (
  request: IncomingMessage,
  takeRoom: (bytes: number) => void,
): Promise<unknown> => {
  const size = measureJson(uploadLimits.values, uploadLimits.depth)
  const changes: unknown[] = []
  const cutter = createCutter((json, isWhole) => `[${changes.push(readChange(json, isWhole)) - 1}]`)
  try {
    await readChunks(request, uploadLimits.bytes, chunk => {
      takeRoom(chunk.length)
      if (!size.add(chunk)) throw failure(413, "too_large")
      cutter.add(chunk)
    })
    const frame = cutter.end()
    if (frame.length > longestFrame) throw failure(413, "too_large")
    const body: unknown = JSON.parse(frame)
    if (!isRecord(body) || !Array.isArray(body.ops)) return body
    return {
      ...body,
      ops: body.ops.map(place => (Array.isArray(place) ? changes[place[0]] : place)),
    }
  } catch (error) {
    throw error instanceof SyntaxError ? failure(400, "invalid_json") : error
  }
}

/** From the first byte to the answer: together they take no more memory than the largest one. */
const room = createAllowances(uploadLimits.bytes)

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
        const serverStart = startsToTell(store)
        const lost = restoredFrom(store, String(request.headers["x-last-op"]))
        if (lost !== null) return json({ restoredFrom: lost, serverStart }, 409)
        try {
          const steps = uploadSteps(store, account, body)
          const answer = await commitInSteps(store, account.id, steps)
          return json({ ...answer, lastOp: lastOp(store).get(), serverStart })
        } catch (error) {
          if (error instanceof MalformedUpload) throw failure(400, error.message)
          throw error
        }
      }),
  },
]
