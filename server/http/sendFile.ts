import { createReadStream } from "node:fs"
import { pipeline } from "node:stream/promises"
import type { Exchange } from "./exchange.ts"

/** Answers with a file as it lies on the disk, a `HEAD` request with its headers alone. */
export const sendFile = async (
  { request, response }: Pick<Exchange, "request" | "response">,
  file: { readonly path: string; readonly size: number },
  headers: Readonly<Record<string, string>>,
): Promise<undefined> => {
  response.writeHead(200, { ...headers, "Content-Length": file.size })
  if (request.method === "HEAD") response.end()
  // A reader who leaves early is no fault.
  else await pipeline(createReadStream(file.path), response).catch(() => {})
}
