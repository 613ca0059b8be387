/** The sync service: the tokens and web sockets of devices, and the memory for their streams. */
import { createHmac, randomBytes, timingSafeEqual } from "node:crypto"
import type { IncomingMessage } from "node:http"
import type { Duplex } from "node:stream"
import { type WebSocket, WebSocketServer } from "ws"
import { accountOfSession, noticeEndedSessions, sessionEndSignal } from "../accounts/accounts.ts"
import { memoryFor } from "../fairness/memoryBudget.ts"
import { ownerOf } from "../fairness/owners.ts"
import { nextTurn } from "../fairness/turns.ts"
import { failure } from "../http/reply.ts"
import { sessionOf } from "../http/requestHead.ts"
import type { Store } from "../store/openStore.ts"
import { countArriving } from "./arrivingMessages.ts"
import type { LinePace } from "./linePace.ts"
import { createOpReader } from "./opReader.ts"
import { type RSocketHandlers, serveRSocket } from "./rsocket.ts"
import { hasLostSince, type KnownOps } from "./serverStarts.ts"
import {
  maxRequestBytes,
  parseSyncRequest,
  positionsHere,
  type SyncGrant,
  type SyncSources,
  syncLines,
  type Topics,
  type WriteCheckpoints,
} from "./syncStream.ts"

const createTopics = (): Topics => {
  const listeners = new Map<string, Set<() => void>>()
  return {
    listen: (topic, listener) => {
      const known = listeners.get(topic) ?? new Set()
      listeners.set(topic, known.add(listener))
      return () => {
        known.delete(listener)
        if (known.size === 0 && listeners.get(topic) === known) listeners.delete(topic)
      }
    },
    tell: topic => {
      for (const listener of [...(listeners.get(topic) ?? [])]) listener()
    },
  }
}

/**
 * How many numbers are reserved at a time, which takes one write to the disk a second. Numbers stay close
 * to the clock, so that a restored server, which only has its clock, doesn't give lower ones than devices
 * remember.
 */
const reserved = 1000

const createWriteCheckpoints = (store: Store): WriteCheckpoints => {
  const topics = createTopics()
  const read = store.db
    .prepare<[], number | null>(
      "SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'write_checkpoint'",
    )
    .pluck()
  const write = store.db.prepare(
    "INSERT OR REPLACE INTO meta (key, value) VALUES ('write_checkpoint', ?)",
  )
  /** The highest number that may have been given. */
  let limit = read.get() ?? 0
  let given = limit
  // Devices can remember numbers from before the server was restored or set up anew.
  const current = () => Math.max(given, store.firstVersion())
  const next = (userId: string): number => {
    const number = Math.max(current() + 1, Date.now())
    if (number > limit) {
      write.run(String(number + reserved))
      limit = number + reserved
    }
    given = number
    topics.tell(userId)
    return number
  }
  /** From when the next device gets its number. With more than one in a millisecond, they would leave the clock behind. */
  let free = 0
  return {
    current,
    next,
    give: async userId => {
      while (performance.now() < free) await nextTurn(ownerOf(store, userId))
      free = Math.max(free, performance.now() - reserved) + 1
      return next(userId)
    },
    onNext: topics.listen,
  }
}

/** Tokens by which devices prove to the sync service who they are, instead of the session's cookie. */
interface SyncTokens {
  /** Makes a token that is valid as long as the session. */
  issue(userId: string, sessionId: string, known: KnownOps): string
  /** Null for a token that is forged, damaged or expired, or whose session has ended. */
  verify(token: string): SyncGrant | null
}

interface Claims extends Omit<SyncGrant, "signedOut"> {
  readonly sessionId: string
}

const createSyncTokens = (store: Store, lifetimeMs: number): SyncTokens => {
  // The key is new in each run. So devices ask for a new token after a restart, and learn whether the
  // server was restored from a backup.
  const key = randomBytes(32)
  const sign = (claims: string) => createHmac("sha256", key).update(claims).digest()
  return {
    issue: (userId, sessionId, known) => {
      const expiresAt = Date.now() + lifetimeMs
      const content: Claims = { userId, sessionId, known, expiresAt }
      const claims = Buffer.from(JSON.stringify(content)).toString("base64url")
      return `${claims}.${sign(claims).toString("base64url")}`
    },
    verify: token => {
      const [claims = "", signature = ""] = token.split(".")
      const given = Buffer.from(signature, "base64url")
      const expected = sign(claims)
      if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null
      const content = JSON.parse(Buffer.from(claims, "base64url").toString()) as Claims
      const { userId, sessionId = "", known, expiresAt } = content
      const signedOut = expiresAt > Date.now() ? sessionEndSignal(store, sessionId) : null
      return signedOut && { userId, known, expiresAt, signedOut }
    },
  }
}

/** The token in an `Authorization: Token …` header, or in the set-up of a web socket. */
export const tokenOfHeader = (header: unknown): string =>
  typeof header === "string" ? (/^(?:Token|Bearer) (.+)$/.exec(header)?.[1] ?? "") : ""

export interface SyncOptions {
  /** How long a sync token is valid. */
  readonly tokenLifetimeMs?: number
  readonly keepAliveMs?: number
}

interface Connection {
  readonly signal: AbortSignal
  /** Tells how long the lines should be. */
  readonly pace: Pick<LinePace, "size">
  /** Ends the connection of a client that reads too slowly, when others need the memory. */
  readonly drop: () => void
}

/** An error with this code makes the client fetch a new token. */
const badToken = () =>
  Object.assign(failure(401, "PSYNC_S2101"), {
    message: "[PSYNC_S2101] The sync token is missing or no longer valid",
  })

/** What a stream keeps for each note that it follows, in bytes. */
const followedBytes = 700

/**
 * The lines of a stream. Its memory is counted for the account: what it keeps all the time, and the line that
 * is being sent.
 */
async function* countedLines(
  sources: SyncSources,
  grant: SyncGrant,
  request: string,
  { signal, pace, drop }: Connection,
): AsyncGenerator<Buffer, void, undefined> {
  const { store } = sources
  const { userId, known, signedOut } = grant
  const owner = ownerOf(store, userId)
  const room = memoryFor.reading.open(owner, drop)
  room.waits = true
  try {
    room.need(request.length)
    // A request is read in one go, and so is each line. Many streams can go on at the same moment.
    await nextTurn(owner)
    const wanted = parseSyncRequest(request)
    // With a new token the device learns of the loss. Otherwise it would drop what was lost.
    if (hasLostSince(store, known, positionsHere(store, wanted))) throw badToken()
    room.need(wanted.subscriptions.length * followedBytes)
    const ends = signedOut ? AbortSignal.any([signal, signedOut]) : signal
    for await (const line of syncLines(sources, grant, wanted, ends, pace)) {
      room.need(line.length)
      yield line
      room.leave(line.length)
      await nextTurn(owner)
    }
  } finally {
    room.close()
  }
}

/** The service from which devices get their rows. */
export interface SyncService {
  readonly tokens: SyncTokens
  readonly writeCheckpoints: WriteCheckpoints
  /** The lines of a stream as BSON documents. */
  lines(grant: SyncGrant, request: string, connection: Connection): AsyncIterable<Buffer>
  /** Turns a request into a web socket. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void
  close(): void
}

/**
 * Rows repeat the names of their columns, so compression makes a library five times smaller. Short
 * messages aren't compressed, so that quiet connections need no memory for it.
 */
const compression = {
  threshold: 16 * 1024,
  serverNoContextTakeover: true,
  clientNoContextTakeover: true,
  zlibDeflateOptions: { level: 1 },
  // As many as Node has threads for. What more are done at the same moment would hold up other requests.
  concurrencyLimit: 4,
}

/**
 * The most sockets of one account, and of all senders that nobody knows. Each takes some memory even while it
 * is idle. Devices that were signed out are unknown for a moment, until they have heard of it.
 */
const mostSockets = 50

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
  const sessionCheck = setInterval(noticeEndedSessions, keepAliveMs, store).unref()
  const sources: SyncSources = {
    store,
    ops: createOpReader(store),
    changes,
    writeCheckpoints,
    keepAliveMs,
  }
  const lines: SyncService["lines"] = (...stream) => countedLines(sources, ...stream)

  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: maxRequestBytes,
    // Each takes some memory, however short it is. Browsers and proxies make long ones.
    maxFragments: 1000,
    perMessageDeflate: compression,
  })
  /** By account, or by "" for senders that have shown neither a session nor a token. The oldest first. */
  const socketsOf = new Map<string, Set<WebSocket>>()
  /** Counts a socket for its owner until it closes, or until the function that it returns is called. */
  const countSocket = (socket: WebSocket, owner: string): (() => void) => {
    const own = socketsOf.get(owner) ?? new Set()
    socketsOf.set(owner, own)
    for (const oldest of own) {
      if (own.size < mostSockets) break
      own.delete(oldest)
      oldest.terminate()
    }
    own.add(socket)
    const leave = () => {
      own.delete(socket)
      if (own.size === 0 && socketsOf.get(owner) === own) socketsOf.delete(owner)
    }
    socket.once("close", leave)
    return leave
  }
  const accountIdOf = (request: IncomingMessage): string => {
    const session = sessionOf(request)
    return (session && accountOfSession(store, session)?.id) || ""
  }
  sockets.on("connection", (socket, request) => {
    const drop = () => socket.terminate()
    const accountId = accountIdOf(request)
    const room = memoryFor.reading.open(accountId && ownerOf(store, accountId), drop)
    room.waits = true
    socket.once("close", room.close)
    const leave = countSocket(socket, accountId)
    countArriving(socket, request.socket, maxRequestBytes, room)
    const setUp = (metadata: string): string => {
      const token = tokenOfHeader((JSON.parse(metadata) as { token?: unknown }).token)
      const grant = tokens.verify(token)
      if (grant) {
        leave()
        countSocket(socket, grant.userId)
        room.moveTo(ownerOf(store, grant.userId))
      }
      return token
    }
    const stream: RSocketHandlers<string>["stream"] = (token, { data }, signal, pace) => {
      const grant = tokens.verify(token)
      if (!grant) throw badToken()
      return lines(grant, data, { signal, pace, drop })
    }
    serveRSocket(socket, { setUp, stream }, room)
  })

  return {
    tokens,
    writeCheckpoints,
    lines,
    upgrade: (request, socket, head) =>
      sockets.handleUpgrade(request, socket, head, accepted =>
        sockets.emit("connection", accepted, request),
      ),
    close: () => {
      clearInterval(sessionCheck)
      stopWatching()
      for (const socket of sockets.clients) socket.terminate()
      sockets.close()
    },
  }
}
