import type { IncomingMessage } from "node:http"
import { measureJson, nextTurn } from "../fairness/fairShares.ts"
import { failure } from "./reply.ts"

const defaultLimit = 1024 * 1024

/** Whoever sends nothing for so long has gone, and what came of it takes memory. */
const longestPauseMs = 60_000

/**
 * In bytes. What has arrived is there at once, and all of many large bodies would be read before
 * anybody gets an answer.
 */
const longestStretch = 128 * 1024

/** Throws away what is still to come. */
const drain = async (request: IncomingMessage): Promise<void> => {
  try {
    for await (const _ of request) await nextTurn()
  } catch {
    // Whoever sends it has gone.
  }
}

export const readChunks = async (
  request: IncomingMessage,
  maxBytes: number,
  take: (chunk: Buffer) => void,
): Promise<void> => {
  if (Number(request.headers["content-length"]) > maxBytes) throw failure(413, "too_large")
  let size = 0
  let stretch = 0
  request.setTimeout(longestPauseMs, () => request.destroy())
  try {
    for await (const chunk of request.iterator({ destroyOnReturn: false })) {
      size += chunk.length
      if (size > maxBytes) throw failure(413, "too_large")
      take(chunk)
      stretch += chunk.length
      if (stretch < longestStretch) continue
      await nextTurn()
      stretch = 0
    }
  } catch (error) {
    // Browsers read an answer only when they have sent everything.
    void drain(request)
    throw error
  } finally {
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

/** Requests hold records of texts and lists of them. */
const deepest = 50

/** Refuses what is too large while it arrives, before anything is made of it. */
export const readJson = async (
  request: IncomingMessage,
  { bytes, values }: JsonLimits = { bytes: defaultLimit, values: 100_000 },
): Promise<unknown> => {
  const size = measureJson(values, deepest)
  const chunks: Buffer[] = []
  await readChunks(request, bytes, chunk => {
    if (!size.add(chunk)) throw failure(413, "too_large")
    chunks.push(chunk)
  })
  try {
    return JSON.parse(Buffer.concat(chunks).toString())
  } catch {
    throw failure(400, "invalid_json")
  }
}
