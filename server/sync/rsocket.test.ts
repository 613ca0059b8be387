import { once } from "node:events"
import type { AddressInfo } from "node:net"
import { afterEach, beforeEach, expect, test } from "vitest"
import { WebSocket, WebSocketServer } from "ws"
import { type RSocketHandlers, serveRSocket } from "./rsocket.ts"

let lines: RSocketHandlers<string>["stream"]
let server: WebSocketServer

beforeEach(async () => {
  server = new WebSocketServer({ port: 0 })
  server.on("connection", socket =>
    serveRSocket(socket, {
      setUp: metadata => metadata,
      stream: (...request) => lines(...request),
    }),
  )
  await once(server, "listening")
})

afterEach(() => {
  for (const socket of server.clients) socket.terminate()
  server.close()
})

const frame = (stream: number, head: number, ...body: (number[] | string)[]) => {
  const start = Buffer.alloc(6)
  start.writeUInt32BE(stream)
  start.writeUInt16BE(head, 4)
  return Buffer.concat([start, ...body.map(part => Buffer.from(part as string))])
}

/** Version, life sign, lifetime, two MIME types of no length, then the length of the metadata. */
const setUp = frame(0, 0x500, [0, 1, 0, 0, 0, 0, 0, 9, 0, 0, 255, 255, 0, 0, 0, 0, 3], "Ann")
const request = (credit: number) => frame(1, 0x1900, [0, 0, 0, credit, 0, 0, 1], "/{}")
const requestMore = (credit: number) => frame(1, 0x2000, [0, 0, 0, credit])

const connect = async () => {
  const socket = new WebSocket(`ws://localhost:${(server.address() as AddressInfo).port}`)
  const received: string[] = []
  socket.on("message", (data: Buffer) => received.push(data.subarray(6).toString()))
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
  socket.send(setUp)
  socket.send(request(2))
  const answers = ["0 Ann / {}", "1 Ann / {}", "2 Ann / {}"]
  await expect.poll(() => received).toEqual(answers.slice(0, 2))
  socket.send(requestMore(1))
  await expect.poll(() => received).toEqual(answers)
  socket.close()
  await ended
})

test("a failing stream and a broken message are answered, and the server lives on", async () => {
  // biome-ignore lint/correctness/useYield: it fails first
  lines = async function* () {
    throw new Error("no longer valid")
  }
  const { socket, received } = await connect()
  socket.send(setUp)
  socket.send(request(1))
  await expect.poll(() => received.join()).toContain("no longer valid")
  const broken = await connect()
  broken.socket.send(Buffer.from([1]))
  await once(broken.socket, "close")
  expect(broken.received).toHaveLength(1)
})
