/**
 * The server's side of RSocket over a web socket, as far as the sync client uses it: a set-up with a
 * payload, then streams of data, which are sent only as fast as the client asks for them. Each message has
 * one frame.
 */
import type { RawData, WebSocket } from "ws"
import type { Room } from "../fairness/memoryBudget.ts"
import { createLinePace, type LinePace } from "./linePace.ts"

const frameTypes = {
  setUp: 1,
  keepAlive: 3,
  requestStream: 6,
  requestMore: 8,
  cancel: 9,
  payload: 10,
  error: 11,
} as const

const frameFlags = {
  metadata: 0x100,
  /** In a keep-alive frame: the other side has to answer. */
  respond: 0x80,
  /** In a payload frame: the rest of the payload is in the next frame. */
  follows: 0x80,
  complete: 0x40,
  next: 0x20,
} as const

export interface RSocketHandlers<Session> {
  /** Reads the metadata of the set-up. The result is passed to every request. */
  setUp(metadata: string): Session
  /** Answers a request. An error, also during the stream, is sent to the client. */
  stream(
    session: Session,
    request: StreamRequest,
    signal: AbortSignal,
    pace: LinePace,
  ): AsyncIterable<Buffer>
}

interface StreamRequest {
  readonly metadata: string
  readonly data: string
}

/** A device has one stream, and for a moment a second one. */
const mostStreams = 10

/** In bytes. A set-up has little more than a token, and comes from anybody. */
const longestSetUp = 16 * 1024

/** In bytes. Shorter frames say nothing about the connection's speed. */
const telling = 16 * 1024

const applicationError = 0x201
const invalidSetUp = 0x1

const frame = (streamId: number, type: number, flag: number, body: Buffer): Buffer => {
  const message = Buffer.allocUnsafe(6 + body.length)
  message.writeUInt32BE(streamId)
  message.writeUInt16BE((type << 10) | flag, 4)
  body.copy(message, 6)
  return message
}

const errorFrame = (streamId: number, code: number, text: string): Buffer => {
  const body = Buffer.from(`....${text}`)
  body.writeUInt32BE(code)
  return frame(streamId, frameTypes.error, 0, body)
}

const readPayload = (flag: number, bytes: Buffer): StreamRequest => {
  if (!(flag & frameFlags.metadata)) return { metadata: "", data: bytes.toString() }
  const end = 3 + bytes.readUIntBE(0, 3)
  return { metadata: bytes.toString("utf8", 3, end), data: bytes.toString("utf8", end) }
}

/** Reads a set-up frame, whose payload stands behind versions, times and two MIME types. */
const readSetUp = (flag: number, body: Buffer): { lifetimeMs: number; payload: StreamRequest } => {
  let at = 12
  at += 1 + body.readUInt8(at)
  at += 1 + body.readUInt8(at)
  return { lifetimeMs: body.readUInt32BE(8), payload: readPayload(flag, body.subarray(at)) }
}

interface OpenStream {
  readonly abort: AbortController
  /** How many lines the client still accepts. */
  credit: number
  wake: (() => void) | null
}

/** The messages that the client hasn't read yet are counted in `room`. */
export const serveRSocket = <Session>(
  socket: WebSocket,
  handlers: RSocketHandlers<Session>,
  room: Room,
): void => {
  let session: { value: Session } | null = null
  const streams = new Map<number, OpenStream>()
  let lifetimeMs = 90_000
  let lastHeard = Date.now()
  const pace = createLinePace()

  // Resolves once the message was sent. Waiting for that keeps a slow connection from filling the memory.
  const send = (message: Buffer) =>
    new Promise<void>(resolve => {
      if (!room.take(message.length)) socket.terminate()
      socket.send(message, () => {
        room.leave(message.length)
        resolve()
      })
    })

  const pause = (stream: OpenStream) =>
    new Promise<void>(resolve => {
      stream.wake = resolve
    })

  const sendPiece = async (streamId: number, flags: number, piece: Buffer) => {
    const isTelling = piece.length >= telling
    if (isTelling) pace.sent(piece.length)
    await send(frame(streamId, frameTypes.payload, flags, piece))
    // The answer to the ping shows that the client has received everything before it.
    if (isTelling) socket.ping()
  }

  /**
   * Sends a line, in pieces if it is too long for the connection, as a single row can make it. The client
   * gives up a connection on which no message ends for half a minute.
   */
  const sendLine = async (streamId: number, stream: OpenStream, line: Buffer) => {
    let rest = line
    for (let size = 4 * pace.size(); rest.length > size; size = 4 * pace.size()) {
      await sendPiece(streamId, frameFlags.next | frameFlags.follows, rest.subarray(0, size))
      rest = rest.subarray(size)
      while (!pace.hasRoom()) {
        await pause(stream)
        if (stream.abort.signal.aborted) return
      }
    }
    await sendPiece(streamId, frameFlags.next, rest)
  }

  const run = async (streamId: number, stream: OpenStream, request: StreamRequest) => {
    const { signal } = stream.abort
    let lines: AsyncIterator<Buffer> | null = null
    try {
      lines = handlers.stream(session!.value, request, signal, pace)[Symbol.asyncIterator]()
      while (!signal.aborted) {
        if (stream.credit === 0 || !pace.hasRoom()) {
          await pause(stream)
          continue
        }
        const { done, value } = await lines.next()
        if (signal.aborted) return
        if (done) {
          await send(frame(streamId, frameTypes.payload, frameFlags.complete, Buffer.alloc(0)))
          return
        }
        stream.credit--
        await sendLine(streamId, stream, value)
      }
    } catch (error) {
      const text = error instanceof Error ? error.message : String(error)
      if (!signal.aborted) await send(errorFrame(streamId, applicationError, text))
    } finally {
      streams.delete(streamId)
      await lines?.return?.()
    }
  }

  const stop = (stream: OpenStream) => {
    stream.abort.abort()
    stream.wake?.()
  }

  const handle = (message: Buffer) => {
    const streamId = message.readUInt32BE()
    const head = message.readUInt16BE(4)
    const type = head >> 10
    const flag = head & 0x3ff
    const body = message.subarray(6)
    if (!session) {
      if (type !== frameTypes.setUp) throw new Error("A set-up has to come first")
      if (message.length > longestSetUp) throw new Error("The set-up is too long")
      const setUp = readSetUp(flag, body)
      lifetimeMs = Math.max(setUp.lifetimeMs, 1000)
      session = { value: handlers.setUp(setUp.payload.metadata) }
      return
    }
    const stream = streams.get(streamId)
    if (type === frameTypes.keepAlive) {
      if (flag & frameFlags.respond) void send(frame(0, type, 0, body))
    } else if (type === frameTypes.requestStream && !stream) {
      if (streams.size >= mostStreams) throw new Error("Too many streams")
      const opened = { abort: new AbortController(), credit: body.readUInt32BE(), wake: null }
      streams.set(streamId, opened)
      void run(streamId, opened, readPayload(flag, body.subarray(4)))
    } else if (type === frameTypes.requestMore && stream) {
      stream.credit += body.readUInt32BE()
      stream.wake?.()
    } else if ((type === frameTypes.cancel || type === frameTypes.error) && stream) {
      stop(stream)
    }
  }

  const watchdog = setInterval(() => {
    if (Date.now() - lastHeard > lifetimeMs) socket.terminate()
  }, 15_000)

  socket.on("message", (data: RawData) => {
    lastHeard = Date.now()
    try {
      handle(data as Buffer)
    } catch (error) {
      const text = error instanceof Error ? error.message : String(error)
      void send(errorFrame(0, invalidSetUp, text)).then(() => socket.close())
    }
  })
  socket.on("pong", () => {
    pace.arrived()
    for (const stream of streams.values()) stream.wake?.()
  })
  // A close event always follows.
  socket.on("error", () => {})
  socket.on("close", () => {
    clearInterval(watchdog)
    for (const stream of streams.values()) stop(stream)
  })
}
