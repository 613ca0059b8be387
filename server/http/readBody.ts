import type { IncomingMessage } from "node:http"
import { measureJson } from "../fairness/measureJson.ts"
import { nextTurn } from "../fairness/turns.ts"
import { failure } from "./reply.ts"
import { roomOf } from "./requestRoom.ts"

const defaultLimit = 1024 * 1024

/** The longest time without new data. After it the client is taken for gone and the request is ended. */
const longestPauseMs = 60_000

/** Longer bodies wait for their turn, since many that arrive together would hold up all other requests. */
const shortBytes = 4096
const pieceBytes = 4096

/** The time that a body is read in one turn. Pieces full of tiny values take a hundred times as long. */
const longestTurnMs = 2

/** Reads the rest of a body and drops it. */
const drain = async (request: IncomingMessage): Promise<void> => {
  try {
    for await (const _ of request) await nextTurn(roomOf(request).ownerId)
  } catch {
    // The client has closed the connection.
  }
}

const readChunks = async (
  request: IncomingMessage,
  maxBytes: number,
  take: (chunk: Buffer) => void,
): Promise<void> => {
  if (Number(request.headers["content-length"]) > maxBytes) throw failure(413, "too_large")
  let size = 0
  const room = roomOf(request)
  room.waits = true
  request.setTimeout(longestPauseMs, () => request.destroy())
  try {
    for await (const chunk of request.iterator({ destroyOnReturn: false })) {
      size += chunk.length
      if (size > maxBytes) throw failure(413, "too_large")
      room.need(chunk.length)
      let turnEnd = 0
      for (let at = 0; at < chunk.length; at += pieceBytes) {
        if (size > shortBytes && performance.now() > turnEnd) {
          await nextTurn(room.ownerId)
          turnEnd = performance.now() + longestTurnMs
        }
        take(chunk.subarray(at, at + pieceBytes))
      }
    }
  } catch (error) {
    // Browsers read an answer only after they have sent the whole body.
    void drain(request)
    throw error
  } finally {
    room.waits = false
    request.setTimeout(0)
  }
}

export const readBody = async (
  request: IncomingMessage,
  maxBytes = defaultLimit,
): Promise<Buffer> => {
  const chunks: Buffer[] = []
  await readChunks(request, maxBytes, chunk => chunks.push(chunk))
  return Buffer.concat(chunks)
}

interface JsonLimits {
  readonly bytes: number
  readonly values: number
}

/** The memory that a parsed value takes beside its text, in bytes. */
const valueBytes = 48

/** Reads a JSON text and counts its values while it arrives. */
export const readJsonChunks = async (
  request: IncomingMessage,
  { bytes, values, depth }: JsonLimits & { readonly depth: number },
  take: (chunk: Buffer) => void,
): Promise<void> => {
  const size = measureJson(values, depth)
  const room = roomOf(request)
  await readChunks(request, bytes, chunk => {
    const before = size.values()
    if (!size.add(chunk)) throw failure(413, "too_large")
    room.need((size.values() - before) * valueBytes)
    take(chunk)
  })
}

/** The deepest nesting in a request. Real ones hold records with lists of texts. */
const deepest = 50

/** Reads a JSON body. One that is too large is refused while it arrives, before it is parsed. */
export const readJson = async (
  request: IncomingMessage,
  { bytes, values }: JsonLimits = { bytes: defaultLimit, values: 100_000 },
): Promise<unknown> => {
  const chunks: Buffer[] = []
  await readJsonChunks(request, { bytes, values, depth: deepest }, chunk => chunks.push(chunk))
  try {
    return JSON.parse(Buffer.concat(chunks).toString())
  } catch {
    throw failure(400, "invalid_json")
  }
}
