/*
 * Plays a sync client against `serveRSocket` on a local server and compares what comes back. The
 * handler looks up `lines` at each request, so a test sets its generator before it sends one.
 * `connect` collects the messages without their heads. The set-up frame has to go out first, since
 * the server refuses anything else before it.
 */
import { once } from "node:events"
import type { AddressInfo } from "node:net"
import { afterEach, beforeEach, expect, test } from "vitest"
import { WebSocket, WebSocketServer } from "ws"
import { headLength, requestFrame, requestMoreFrame, setUpFrame } from "../../harness/syncFrames.ts"
import { memoryFor } from "../fairness/memoryBudget.ts"
import { type RSocketHandlers, serveRSocket } from "./rsocket.ts"

let lines: RSocketHandlers<string>["stream"]
let server: WebSocketServer

beforeEach(async () => {
  server = new WebSocketServer({ port: 0 })
  server.on("connection", socket =>
    serveRSocket(
      socket,
      { setUp: metadata => metadata, stream: (...request) => lines(...request) },
      memoryFor.reading.open("Ann", () => socket.terminate()),
    ),
  )
  await once(server, "listening")
})

afterEach(() => {
  for (const socket of server.clients) socket.terminate()
  server.close()
})

const connect = async () => {
  const socket = new WebSocket(`ws://localhost:${(server.address() as AddressInfo).port}`)
  const received: string[] = []
  socket.on("message", (data: Buffer) => received.push(data.subarray(headLength).toString()))
  await once(socket, "open")
  return { socket, received }
}

test("lines go out in order, and no more of them than were asked for", async () => {
  let ended!: Promise<unknown>
  lines = async function* (session, { metadata, data }, signal) {
    ended = once(signal, "abort")
    for (let index = 0; ; index++) yield Buffer.from(`${index} ${session} ${metadata} ${data}`)
  }
  const { socket, received } = await connect()
  socket.send(setUpFrame("Ann"))
  socket.send(requestFrame("/", "{}", 2))
  const answers = ["0 Ann / {}", "1 Ann / {}", "2 Ann / {}"]
  // The generator has no end, so the credit of 2 is what stops it.
  await expect.poll(() => received).toEqual(answers.slice(0, 2))
  socket.send(requestMoreFrame(1))
  await expect.poll(() => received).toEqual(answers)
  socket.close()
  // Closing has to abort the signal even while the stream waits for credit.
  await ended
})

test("a line that is too long for its way arrives in pieces, which are signs of life", async () => {
  const long = "0123456789".repeat(30_000)
  lines = async function* () {
    yield Buffer.from(long)
  }
  const { socket, received } = await connect()
  socket.send(setUpFrame("Ann"))
  socket.send(requestFrame("/", "{}"))
  await expect.poll(() => received.join("")).toBe(long)
  // The first piece has 4 times 25,000 bytes, so 200,000 remain. How many pieces they take depends
  // on the measured speed.
  expect(received.length).toBeGreaterThan(1)
})

test("a failing stream and a broken message are answered, and the server lives on", async () => {
  // biome-ignore lint/correctness/useYield: it fails first
  lines = async function* () {
    throw new Error("no longer valid")
  }
  const { socket, received } = await connect()
  socket.send(setUpFrame("Ann"))
  socket.send(requestFrame("/", "{}"))
  // An error frame has its code before the text, so the text is searched for.
  await expect.poll(() => received.join()).toContain("no longer valid")
  const broken = await connect()
  // One byte is too short for a stream id, so reading it throws, and the server answers with an
  // error before it closes.
  broken.socket.send(Buffer.from([1]))
  await once(broken.socket, "close")
  expect(broken.received).toHaveLength(1)

  const greedy = await connect()
  greedy.socket.send(setUpFrame("Ann"))
  // Without credit the generator isn't started, so no stream fails and frees its place. The
  // eleventh of these 150 requests exceeds the 10 allowed streams and ends the connection.
  for (let id = 1; id < 300; id += 2) {
    greedy.socket.send(requestFrame("/", "{}", 0, id))
  }
  await once(greedy.socket, "close")
})
