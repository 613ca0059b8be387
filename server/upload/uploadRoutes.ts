import type { IncomingMessage } from "node:http"
import { limits } from "#model/limits.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Route } from "../http/exchange.ts"
import { readJsonChunks } from "../http/readBody.ts"
import { failure, json } from "../http/reply.ts"
import { roomOf } from "../http/requestRoom.ts"
import { restoredFrom, startsToTell } from "../sync/serverStarts.ts"
import { MalformedUpload, mostOps } from "./uploadProtocol.ts"
import { commitWaiting, readWaiting } from "./waitingUploads.ts"

/**
 * The limits of an upload. They are far above what anybody writes at once, since a refused upload blocks
 * all later ones of its device. The largest paste has some thousand blocks with some twenty values each.
 */
const uploadLimits = { bytes: 64 * 1024 * 1024, values: 1_500_000, depth: 50 }

/** The longest text around the changes, in characters. */
const longestFrame = 2_000_000

const quote = 0x22
const backslash = 0x5c
const comma = 0x2c

/** The nesting of the changes: records in a list in the body. */
const depthOfChange = 3

/**
 * The longest change in bytes: the longest text before and after an edit, each with signs that take two bytes in
 * JSON, and some more. Of a longer change only the beginning is read, which names its row.
 */
const longestChange = 5 * limits.value
const headBytes = 1000

/** The most values of a change: a row has some twenty columns, with a value before and after the edit. */
const mostValues = 1000

/** Reads the table and the id at the beginning of a change. */
const readHead = (json: string): unknown => {
  const [, op, table, id] =
    /^\{"op":"(\w+)","table":"(\w+)","id":"([^"\\]+)"/.exec(json.slice(0, headBytes)) ?? []
  return { op, table, id, refused: "too_large" }
}

const readChange = (json: string, isWhole: boolean): unknown =>
  isWhole ? JSON.parse(json) : readHead(json)

/** Splits a JSON text into the records at that depth and the text around them. */
const createCutter = (takeRecord: (json: string, isWhole: boolean) => string) => {
  let depth = 0
  let isText = false
  let isEscaped = false
  const around: string[] = []
  let aroundLength = 0
  let begun: Buffer[] = []
  let begunBytes = 0
  let begunValues = 0
  const keep = (piece: Buffer): void => {
    begunBytes += piece.length
    if (begunBytes <= longestChange) begun.push(piece)
    // The rest of a change that is too long would only take memory.
    else begun = begun.slice(0, 2)
  }
  /** Ends the begun text with a part of the chunk. */
  const take = (chunk: Buffer, from: number, to: number): [text: string, isWhole: boolean] => {
    // Nearly all changes lie within one chunk.
    const isWithin = begun.length === 0
    if (!isWithin) keep(chunk.subarray(from, to))
    const text = isWithin ? chunk.toString("utf8", from, to) : Buffer.concat(begun).toString()
    const isWhole = begunBytes <= longestChange && begunValues <= mostValues
    begun = []
    begunBytes = 0
    begunValues = 0
    return [text, isWhole]
  }
  const add = (chunk: Buffer): void => {
    const parts: string[] = []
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
      else if (byte === comma) begunValues++
      // `[` and `{` differ in one bit, and so do `]` and `}`.
      else if ((byte | 0x20) === 0x7b) {
        begunValues++
        if (++depth !== depthOfChange) continue
        parts.push(take(chunk, from, at)[0])
        from = at
      } else if ((byte | 0x20) === 0x7d && depth-- === depthOfChange) {
        parts.push(takeRecord(...take(chunk, from, at + 1)))
        from = at + 1
      }
    }
    if (from < chunk.length) keep(chunk.subarray(from))
    // Joined at once, since thousands of short texts take many times their length.
    const text = parts.join("")
    around.push(text)
    aroundLength += text.length
  }
  return {
    add,
    aroundLength: () => aroundLength,
    end: () => around.join("") + Buffer.concat(begun),
  }
}

/**
 * Parses each change as soon as it has arrived. Parsing all of them at once would hold up other requests
 * and take several times the memory.
 */
export const readUpload = async (request: IncomingMessage): Promise<unknown> => {
  const changes: unknown[] = []
  const cutter = createCutter((json, isWhole) => {
    if (changes.length === mostOps) throw failure(413, "too_large")
    return `[${changes.push(readChange(json, isWhole)) - 1}]`
  })
  try {
    await readJsonChunks(request, uploadLimits, chunk => {
      cutter.add(chunk)
      if (cutter.aroundLength() > longestFrame) throw failure(413, "too_large")
    })
    const frame = cutter.end()
    if (frame.length > longestFrame) throw failure(413, "too_large")
    const body: unknown = JSON.parse(frame)
    if (!isRecord(body)) return body
    const putBack = (place: unknown) => (Array.isArray(place) ? changes[place[0]] : place)
    return Object.fromEntries(
      Object.entries(body).map(([name, value]) => [
        name,
        Array.isArray(value) ? value.map(putBack) : value,
      ]),
    )
  } catch (error) {
    throw error instanceof SyntaxError ? failure(400, "invalid_json") : error
  }
}

export const uploadRoutes: readonly Route[] = [
  {
    method: "POST",
    path: "/api/sync/upload",
    saves: true,
    handle: async ({ request, store, account }) => {
      const body = await readUpload(request)
      const known = String(request.headers["x-last-op"])
      const lost = restoredFrom(store, known)
      const serverStart = startsToTell(store, known)
      if (lost !== null) return json({ restoredFrom: lost, serverStart }, 409)
      try {
        const uploads = readWaiting(body)
        const [answer, ...more] = await commitWaiting(store, account, uploads, roomOf(request))
        return json({ ...answer, ...(uploads.length > 1 && { more }), serverStart })
      } catch (error) {
        if (error instanceof MalformedUpload) throw failure(400, error.message)
        throw error
      }
    },
  },
]
