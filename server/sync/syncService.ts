import type { IncomingMessage } from "node:http"
import type { Duplex } from "node:stream"
import { WebSocketServer } from "ws"
import type { Store } from "../store/openStore.ts"
import type { LinePace } from "./linePace.ts"
import { createOpReader } from "./opReader.ts"
import { serveRSocket } from "./rsocket.ts"
import { maxRequestBytes, parseSyncRequest } from "./syncRequest.ts"
import { type SyncSources, syncLines } from "./syncStream.ts"
import { createSyncTokens, type SyncGrant, type SyncTokens, tokenOfHeader } from "./syncToken.ts"
import { createTopics } from "./topics.ts"
import { createWriteCheckpoints, type WriteCheckpoints } from "./writeCheckpoints.ts"

export interface SyncOptions {
  /** How long a sync token holds. */
  readonly tokenLifetimeMs?: number
  readonly keepAliveMs?: number
}

/** What devices connect to for their rows. */
export interface SyncService {
  readonly tokens: SyncTokens
  readonly writeCheckpoints: WriteCheckpoints
  /** The lines of one stream as BSON documents, as large as they can be unless there is a pace. */
  lines(
    grant: SyncGrant,
    request: string,
    signal: AbortSignal,
    pace?: LinePace,
  ): AsyncIterable<Buffer>
  /** Takes over a request for a web socket. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void
  close(): void
}

/**
 * Rows name the same columns over and over: a library comes to a new device in a fifth of its size. What
 * is short goes as it is, so that a connection where little happens takes no memory for it.
 */
const compression = {
  threshold: 16 * 1024,
  serverNoContextTakeover: true,
  clientNoContextTakeover: true,
  zlibDeflateOptions: { level: 1 },
}

/** The client fetches a new token when an error names this code. */
const badToken = "[PSYNC_S2101] The sync token is missing or no longer valid"

export const createSyncService = (
  store: Store,
  { tokenLifetimeMs = 3_600_000, keepAliveMs = 20_000 }: SyncOptions,
): SyncService => {
  const tokens = createSyncTokens(store, tokenLifetimeMs)
  const writeCheckpoints = createWriteCheckpoints(store)
  const changes = createTopics()
  const stopWatching = store.onCommit(buckets => {
    for (const bucket of buckets) changes.tell(bucket)
  })
  const sources: SyncSources = {
    store,
    ops: createOpReader(store),
    changes,
    writeCheckpoints,
    keepAliveMs,
  }
  const lines: SyncService["lines"] = (grant, request, signal, pace) => {
    const ends = grant.signedOut ? AbortSignal.any([signal, grant.signedOut]) : signal
    return syncLines(sources, grant, parseSyncRequest(request), ends, pace)
  }

  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: maxRequestBytes,
    perMessageDeflate: compression,
  })
  sockets.on("connection", socket =>
    serveRSocket(socket, {
      setUp: metadata => tokenOfHeader((JSON.parse(metadata) as { token?: unknown }).token),
      stream: (token, { data }, signal, pace) => {
        const grant = tokens.verify(token)
        if (!grant) throw new Error(badToken)
        return lines(grant, data, signal, pace)
      },
    }),
  )

  return {
    tokens,
    writeCheckpoints,
    lines,
    upgrade: (request, socket, head) =>
      sockets.handleUpgrade(request, socket, head, accepted =>
        sockets.emit("connection", accepted, request),
      ),
    close: () => {
      stopWatching()
      for (const socket of sockets.clients) socket.terminate()
      sockets.close()
    },
  }
}
