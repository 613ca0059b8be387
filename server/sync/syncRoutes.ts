import { once } from "node:events"
import { deserialize } from "bson"
import { ownerOf } from "../fairness/owners.ts"
import type { Exchange, Route } from "../http/exchange.ts"
import { readBody } from "../http/readBody.ts"
import { failure, json } from "../http/reply.ts"
import { countRequest, roomOf } from "../http/requestRoom.ts"
import { tokenOfHeader } from "./syncService.ts"
import { maxRequestBytes, type SyncGrant } from "./syncStream.ts"

const grantOf = ({ request, sync }: Exchange): SyncGrant => {
  const grant = sync.tokens.verify(tokenOfHeader(request.headers.authorization))
  if (!grant) throw failure(401, "PSYNC_S2101")
  return grant
}

/** Short lines, since the server keeps one for each stream that nobody reads. */
const pace = { size: () => 256 * 1024 }

const lostSocket =
  "No device can connect: the proxy before this server passes on no web sockets. In nginx: proxy_http_version 1.1; proxy_set_header Upgrade $http_upgrade; proxy_set_header Connection upgrade;"
let isSocketTold = false

const bsonStream = "application/vnd.powersync.bson-stream"

/** The sync service for clients without a web socket: the same stream over HTTP, as BSON or JSON lines. */
export const syncRoutes: readonly Route[] = [
  {
    // Many proxies turn a web socket into a plain request. The page can only say that it doesn't reach the
    // server, so the server's log says why.
    method: "GET",
    path: "/sync-service/sync/stream",
    open: true,
    handle: ({ request }) => {
      if (!isSocketTold && request.headers["sec-websocket-key"]) {
        isSocketTold = true
        console.warn(lostSocket)
      }
      return failure(400, "no_web_socket").reply
    },
  },
  {
    method: "POST",
    path: "/sync-service/sync/stream",
    open: true,
    handle: async exchange => {
      const { request, response, sync } = exchange
      const grant = grantOf(exchange)
      const body = (await readBody(request, maxRequestBytes)).toString()
      // From here on, the stream is counted for its account.
      roomOf(request).close()
      const room = countRequest(request, response, ownerOf(exchange.store, grant.userId))
      room.waits = true
      const abort = new AbortController()
      response.on("close", () => abort.abort())
      const asBson = request.headers.accept?.includes(bsonStream) ?? false
      const lines = sync.lines(grant, body, {
        signal: abort.signal,
        pace,
        drop: () => response.destroy(),
      })
      const type = asBson ? bsonStream : "application/x-ndjson"
      for await (const line of lines) {
        // Until the first line, the request can still be refused.
        if (!response.headersSent) {
          response.writeHead(200, { "Content-Type": type, "Cache-Control": "no-store" })
        }
        const chunk = asBson ? line : `${JSON.stringify(deserialize(line))}\n`
        // The text and the connection's copy of it, beside the line itself.
        const copies = 2 * chunk.length
        room.need(copies)
        if (!response.write(chunk) && !abort.signal.aborted) {
          await once(response, "drain", { signal: abort.signal }).catch(() => {})
        }
        room.leave(copies)
        if (abort.signal.aborted) break
      }
      response.end()
      return undefined
    },
  },
  {
    method: "GET",
    path: "/sync-service/write-checkpoint2.json",
    open: true,
    handle: async exchange => {
      const { userId } = grantOf(exchange)
      const number = await exchange.sync.writeCheckpoints.give(userId)
      return json({ data: { write_checkpoint: String(number) } })
    },
  },
]
