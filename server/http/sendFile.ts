import { createReadStream, readFileSync, type Stats, statSync } from "node:fs"
import { extname, join } from "node:path"
import { pipeline } from "node:stream/promises"
import type { Exchange } from "./exchange.ts"
import type { Reply } from "./reply.ts"

/**
 * In bytes. Shorter files are read at once: each step of a stream would wait behind the work for other
 * requests.
 */
const shortFile = 64 * 1024

/** Answers with a file. A `HEAD` request gets only the headers. */
export const sendFile = async (
  { request, response }: Pick<Exchange, "request" | "response">,
  file: { readonly path: string; readonly size: number },
  headers: Readonly<Record<string, string>>,
): Promise<undefined> => {
  const isRead = request.method !== "HEAD" && file.size <= shortFile
  const content = isRead ? readFileSync(file.path) : undefined
  response.writeHead(200, { ...headers, "Content-Length": content?.length ?? file.size })
  if (content || request.method === "HEAD") response.end(content)
  // The client may close the connection early.
  else await pipeline(createReadStream(file.path), response).catch(() => {})
}

const mimeTypes: Readonly<Record<string, string>> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".webmanifest": "application/manifest+json; charset=utf-8",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
}

/** Files in `assets/` have a hash in their names, and a changed font gets a new name. */
const cacheControl = (path: string): string => {
  if (/^(?:assets|fonts)\//.test(path)) return "public, max-age=31536000, immutable"
  return path === "version.json" ? "no-store" : "no-cache"
}

/** The path of a file within a folder, or null if it could lead out of the folder or to a hidden file. */
const safeRelativePath = (path: string): string | null => {
  let decoded: string
  try {
    decoded = decodeURIComponent(path)
  } catch {
    return null
  }
  const parts = decoded.split("/")
  const safe = parts.every(part => part !== "" && !part.startsWith(".") && !/[\\\0:]/.test(part))
  return safe ? parts.join("/") : null
}

const findFile = (path: string): Stats | null => {
  try {
    const found = statSync(path)
    return found.isFile() ? found : null
  } catch {
    return null
  }
}

/** Serves the built application. A missing file is answered with 404 and not with the index page. */
export const serveStatic =
  (root: string, prefix: string) =>
  async (exchange: Exchange): Promise<Reply | undefined> => {
    const { request, url } = exchange
    const notFound: Reply = { status: 404, headers: { "Cache-Control": "no-store" } }
    const path = safeRelativePath(url.pathname.slice(prefix.length) || "index.html")
    if (path === null) return notFound
    const plain = join(root, path)
    const plainFound = findFile(plain)
    if (!plainFound) return notFound
    // The build makes compressed copies of its files.
    const takesBrotli = /\bbr\b/.test(String(request.headers["accept-encoding"]))
    const packed = takesBrotli ? findFile(`${plain}.br`) : null
    const { size, mtimeMs } = packed ?? plainFound
    const headers = {
      "Content-Type": mimeTypes[extname(path)] ?? "application/octet-stream",
      "Cache-Control": cacheControl(path),
      Vary: "Accept-Encoding",
      ...(packed && { "Content-Encoding": "br" }),
      ETag: `"${size.toString(36)}-${mtimeMs.toString(36)}"`,
    }
    if (request.headers["if-none-match"] === headers.ETag) return { status: 304, headers }
    return sendFile(exchange, { path: packed ? `${plain}.br` : plain, size }, headers)
  }
