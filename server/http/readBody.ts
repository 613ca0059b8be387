import type { IncomingMessage } from "node:http"
import { failure } from "./exchange.ts"

const defaultLimit = 1024 * 1024

export const readBody = async (
  request: IncomingMessage,
  maxBytes = defaultLimit,
): Promise<Buffer> => {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw failure(413, "too_large")
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

export const readJson = async (request: IncomingMessage, maxBytes?: number): Promise<unknown> => {
  const body = await readBody(request, maxBytes)
  try {
    return JSON.parse(body.toString())
  } catch {
    throw failure(400, "invalid_json")
  }
}
