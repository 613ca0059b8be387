/*
 * Connects the client's end of the sync socket to the server's end through a real WebSocket on
 * this machine. A test puts a generator into `answer` and then calls `openLines`; what the
 * generator yields comes out as lines at the reader. The counters `sent` and `invalidated` show
 * what happened out of the reader's sight, and start from zero in each test.
 */
import { once } from "node:events"
import type { AddressInfo } from "node:net"
import { afterEach, beforeEach, expect, test } from "vitest"
import { WebSocket as NodeSocket, WebSocketServer } from "ws"
import { pause } from "#shared/lib/pause.ts"
import { serveRSocket } from "../server/sync/rsocket.ts"
import { WebSocketSupport } from "../src/data/sync/syncSocket.ts"

/** What the server answers to the request of the stream. */
let answer: (request: string, signal: AbortSignal) => AsyncIterable<Buffer>
let sent = 0
let invalidated = 0
let server: WebSocketServer

beforeEach(async () => {
  sent = invalidated = 0
  // Port 0 lets the system choose a free one. `openLines` reads it from the server, which works
  // only once it is listening.
  server = new WebSocketServer({ port: 0 })
  server.on("connection", socket =>
    serveRSocket(socket, {
      // The metadata of the set-up becomes the session, so `answer` can repeat it and the test
      // sees that it arrived.
      setUp: metadata => metadata,
      stream: (session, { metadata, data }, signal) =>
        answer(`${session} ${metadata} ${data}`, signal),
    }),
  )
  await once(server, "listening")
})

afterEach(() => {
  // Closing the server does not end connections that are already open.
  for (const socket of server.clients) socket.terminate()
  server.close()
})

const openLines = (abortSignal = new AbortController().signal) =>
  new WebSocketSupport({ LogLevels: { error: 1 }, AbortOperation: Error }).webSocketSyncStream({
    remote: {
      logger: { log: () => {} },
      createSocket: url => new NodeSocket(url) as unknown as WebSocket,
      invalidateCredentials: () => void invalidated++,
    },
    request: {
      url: `ws://localhost:${(server.address() as AddressInfo).port}`,
      path: "/sync/stream",
      userAgent: "test",
      headers: { Authorization: "Token 1" },
    },
    requestPayload: { name: "日记" },
    abortSignal,
  })

async function* manyLines(request: string) {
  // The loop counts with the shared `sent`, which therefore tells how far the server has read
  // ahead.
  for (; sent < 100; sent++) yield Buffer.from(`${sent} ${request}`)
}

test("lines arrive complete and in order, no faster than they are read", async () => {
  answer = manyLines
  const lines = await openLines()
  await pause(100)
  // Nobody has read yet, so the generator must have been halted long before its 100 lines.
  expect(sent).toBeLessThan(25)
  for (let index = 0; index < 100; index++) {
    const { value } = await lines.next()
    expect(new TextDecoder().decode(value)).toBe(
      `${index} {"token":"Token 1","user_agent":"test"} {"path":"/sync/stream"} {"name":"日记"}`,
    )
  }
  expect((await lines.next()).done).toBe(true)
})

test("a waiting reader learns that the connection is gone, and the server that the reader is", async () => {
  let left!: Promise<unknown>
  answer = async function* (_, signal) {
    // Listens before the first line goes out, so the abort cannot come too early to be noticed.
    left = once(signal, "abort")
    yield Buffer.from("first")
    await left
  }
  const abort = new AbortController()
  const aborted = await openLines(abort.signal)
  await aborted.next()
  // Not awaited, since the read has to be pending when the connection ends.
  const last = aborted.next()
  abort.abort()
  expect((await last).done).toBe(true)
  await left

  const cut = await openLines()
  await cut.next()
  const none = cut.next()
  for (const socket of server.clients) socket.terminate()
  expect((await none).done).toBe(true)
})

// The number says how often the credentials must be dropped: too many streams leave them valid,
// while an error without a code counts like an expired token.
test.each([
  ["[PSYNC_S2101] the token is no longer valid", 1],
  ["[PSYNC_S2305] too many streams", 0],
  ["out of memory", 1],
])("the error %j before the first line fails the connection", async (message, times) => {
  // biome-ignore lint/correctness/useYield: it fails first
  answer = async function* () {
    throw new Error(message)
  }
  await expect(openLines()).rejects.toThrow(message)
  expect(invalidated).toBe(times)
})
