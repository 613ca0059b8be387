import { frameFlags, frameTypes } from "./socketFrames.ts"

/**
 * The stream of rows from the server: RSocket over a web socket, as far as the sync client uses it.
 * The build puts this in the place of the client's own module, which emulates all of Node's buffers
 * in the browser and is ten times as large.
 */

interface SyncRemote {
  readonly logger: {
    log(record: {
      readonly level: number
      readonly message: string
      readonly error?: unknown
    }): void
  }
  createSocket(url: string): WebSocket
  invalidateCredentials(): void
}

interface StreamOptions {
  readonly remote: SyncRemote
  readonly request: {
    readonly url: string
    readonly path: string
    readonly userAgent: string
    readonly headers: { readonly Authorization: string }
  }
  readonly requestPayload: unknown
  readonly abortSignal: AbortSignal
}

/** What the sync client lends, so that its own parts aren't loaded twice. */
interface Platform {
  readonly LogLevels: { readonly error: number }
  readonly AbortOperation: new (reason: string) => Error
}

interface Lines {
  next(): Promise<ReadableStreamReadResult<Uint8Array>>
}

const keepAliveMs = 20_000
/** The server may send messages without end, so its answers to signs of life can come late. */
const lifetimeMs = 90_000
/** Something has to arrive in this time, if only an answer to a sign of life. */
const silenceMs = 30_000

/** As many lines may be on their way or wait here; the next are asked for once half are used. */
const linesAhead = 20

const streamId = 1

const number = (value: number, bytes: number): number[] =>
  Array.from({ length: bytes }, (_, index) => (value / 256 ** (bytes - 1 - index)) & 255)

const text = (value: string): Uint8Array => new TextEncoder().encode(value)

const frame = (stream: number, type: number, flag: number, ...parts: ArrayLike<number>[]) => {
  const head = [...number(stream, 4), ...number((type << 10) | flag, 2)]
  return new Uint8Array([head, ...parts].flatMap(part => Array.from(part)))
}

const payload = (metadata: unknown, data?: unknown): ArrayLike<number>[] => {
  const first = text(JSON.stringify(metadata))
  return [number(first.length, 3), first, data === undefined ? [] : text(JSON.stringify(data))]
}

const mimeType = text("application/json")

const setUpFrame = ({ headers, userAgent }: StreamOptions["request"]) =>
  frame(
    0,
    frameTypes.setUp,
    frameFlags.metadata,
    // The version of the protocol.
    number(1, 2),
    number(0, 2),
    number(keepAliveMs, 4),
    number(lifetimeMs, 4),
    [mimeType.length, ...mimeType, mimeType.length, ...mimeType],
    ...payload({ token: headers.Authorization, user_agent: userAgent }),
  )

export class WebSocketSupport {
  readonly #platform: Platform

  constructor(platform: Platform) {
    this.#platform = platform
  }

  /** Resolves with the first line, and fails when none comes. */
  async webSocketSyncStream(options: StreamOptions): Promise<Lines> {
    const { remote, request, requestPayload, abortSignal } = options
    const { AbortOperation, LogLevels } = this.#platform
    if (abortSignal.aborted) throw new AbortOperation("Connection request aborted")

    const socket = remote.createSocket(request.url)
    socket.binaryType = "arraybuffer"
    let keepAlive: ReturnType<typeof setInterval> | undefined
    let silence: ReturnType<typeof setTimeout> | undefined
    /** How many lines the server may still send. */
    let credit = linesAhead
    let queue!: ReadableStreamDefaultController<Uint8Array>
    const lines = new ReadableStream<Uint8Array>(
      {
        start: controller => {
          queue = controller
        },
        pull: () => {
          const more = (queue.desiredSize ?? 0) - credit
          if (more < linesAhead / 2) return
          credit += more
          socket.send(frame(streamId, frameTypes.requestMore, 0, number(more, 4)))
        },
      },
      { highWaterMark: linesAhead },
    ).getReader()

    return new Promise((resolve, reject) => {
      const end = (reason: string) => {
        clearInterval(keepAlive)
        clearTimeout(silence)
        abortSignal.removeEventListener("abort", abort)
        socket.onmessage = socket.onclose = null
        socket.close()
        // Whoever waits for a line learns that there are no more.
        void lines.cancel()
        reject(new Error(reason))
      }
      const fail = (reason: string) => {
        remote.logger.log({ level: LogLevels.error, message: reason })
        end(reason)
      }
      const abort = () => end("Connection request aborted")
      abortSignal.addEventListener("abort", abort)

      const heard = () => {
        clearTimeout(silence)
        silence = setTimeout(
          () => fail(`No data received on WebSocket in ${silenceMs}ms, closing connection.`),
          silenceMs,
        )
      }
      heard()

      socket.onopen = () => {
        heard()
        socket.send(setUpFrame(request))
        socket.send(
          frame(
            streamId,
            frameTypes.requestStream,
            frameFlags.metadata,
            number(credit, 4),
            ...payload({ path: request.path }, requestPayload),
          ),
        )
        keepAlive = setInterval(
          () => socket.send(frame(0, frameTypes.keepAlive, frameFlags.respond, number(0, 8))),
          keepAliveMs,
        )
      }
      // It also follows every error, of which browsers tell nothing.
      socket.onclose = () =>
        keepAlive ? end("The web socket closed") : fail(`Failed to connect to ${request.url}`)
      socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
        heard()
        const head = new DataView(data).getUint16(4)
        const type = head >> 10
        if (type === frameTypes.error) {
          const reason = new TextDecoder().decode(new Uint8Array(data, 10))
          // Errors of the service name themselves; S21 are those of the token. Any other may be one.
          if (!reason.includes("PSYNC_") || reason.includes("PSYNC_S21")) {
            remote.invalidateCredentials()
          }
          fail(reason)
        } else if (type === frameTypes.payload) {
          if (head & frameFlags.next) {
            credit--
            queue.enqueue(new Uint8Array(data, 6))
            resolve({ next: () => lines.read() })
          }
          if (head & frameFlags.complete) end("The server ended the stream")
        }
      }
    })
  }
}
