/*
 * Sends unfinished, joined and unaffordable messages over local sockets and checks how many bytes
 * `countArriving` holds for them. Each connection replaces `room`, so a test has to connect before
 * it probes the budget with `hasRoom`. Whole messages leave their lengths in `messages`.
 */
import { once } from "node:events"
import type { AddressInfo, Socket } from "node:net"
import { afterEach, beforeEach, expect, test } from "vitest"
import { WebSocket, WebSocketServer } from "ws"
import { pause } from "#shared/lib/pause.ts"
import { createMemoryBudget, type Room } from "../fairness/memoryBudget.ts"
import { countArriving } from "./arrivingMessages.ts"

const longest = 1_000_000
const most = 1_200_000

let server: WebSocketServer
let room: Room
let messages: number[]

beforeEach(async () => {
  messages = []
  server = new WebSocketServer({ port: 0, perMessageDeflate: true })
  server.on("connection", (socket, request) => {
    room = createMemoryBudget(most, most).open("Ann", () => socket.terminate())
    // Its message listener comes before the one below, so the room has its bytes back once a
    // length shows up in `messages`.
    countArriving(socket, request.socket, longest, room)
    socket.on("message", (data: Buffer) => messages.push(data.length))
  })
  await once(server, "listening")
})

afterEach(() => {
  for (const socket of server.clients) socket.terminate()
  server.close()
})

const connect = async () => {
  const { port } = server.address() as AddressInfo
  const socket = new WebSocket(`ws://localhost:${port}`, { perMessageDeflate: { threshold: 0 } })
  await once(socket, "open")
  return socket
}

/** Whether there is room for so many bytes beside what the socket has sent. */
const hasRoom = (bytes: number): boolean => {
  // Giving the bytes back at once lets a test poll without changing the count.
  const isFree = room.take(bytes)
  if (isFree) room.leave(bytes)
  return isFree
}

test.each([
  ["as it is", { compress: false }],
  ["compressed", { compress: true }],
])(
  "the first part of a message, %s, is counted until the message has ended",
  async (_, options) => {
    const socket = await connect()
    for (let count = 1; count < 4; count++) {
      socket.send(Buffer.alloc(900_000), { ...options, fin: false })
      // Uncompressed, 900,000 held bytes leave less than 300,000 of 1,200,000. Compressed, the
      // zeros are tiny on the wire, but `longest` is held for them, which leaves less than
      // 200,000.
      await expect.poll(() => hasRoom(400_000)).toBe(false)
      socket.send(Buffer.alloc(70_000), { ...options, fin: true })
      await expect.poll(() => messages).toHaveLength(count)
      expect(hasRoom(most - 1000)).toBe(true)
    }
    expect(messages).toEqual([970_000, 970_000, 970_000])
  },
)

test("a message that begins together with the end of another is counted, too", async () => {
  const socket = await connect()
  const { _socket: wire } = socket as unknown as { readonly _socket: Socket }
  wire.cork()
  socket.send("short")
  socket.send(Buffer.alloc(900_000), { compress: true, fin: false })
  // Compression is asynchronous, and both frames must be in the corked socket to leave together.
  await pause(200)
  wire.uncork()
  await expect.poll(() => messages).toEqual([5])
  // The short message released its own entry; the other still holds 1,000,000.
  expect(hasRoom(400_000)).toBe(false)
})

test("a message for which there is no room ends its connection", async () => {
  const socket = await connect()
  room.take(500_000)
  // This is below `longest`, but with 500,000 taken only 700,000 are left.
  socket.send(Buffer.alloc(900_000), { compress: false })
  await once(socket, "close")
  expect(messages).toEqual([])
})
