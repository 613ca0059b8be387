import { type AddressInfo, connect, createServer, type Socket } from "node:net"
import { pause } from "#shared/lib/pause.ts"

/**
 * The connection from one client to the server. It can be cut at any moment, even after the server
 * has done something and before the client hears of it.
 */
export interface Network {
  readonly url: string
  /** The port on which the server listens now. */
  setServerPort(port: number): void
  /** Ends all connections and accepts no new ones until `restore`. */
  cut(): void
  restore(): void
  /** Delays everything by this time in each direction. */
  slowDown(delayMs: number): void
  /** Limits what the server can send over each connection. */
  narrow(bytesPerSecond: number): void
  /**
   * Resolves when the server begins to answer the next request that contains this text. That answer
   * is lost, and the connection is cut.
   */
  loseAnswerTo(text: string): Promise<void>
  /** Until `restore`, requests are answered but nothing arrives over web sockets. */
  muteSockets(): void
  /** Until `restore`, connections are accepted, but everything that is sent stays on its way. */
  stall(): void
  /** Connects another client to the same server. */
  openAnother(): Promise<Network>
  close(): void
}

export const openNetwork = async (serverPort: number): Promise<Network> => {
  const sockets = new Set<Socket>()
  let port = serverPort
  let up = true
  let delayMs = 0
  let bytesPerSecond = Number.POSITIVE_INFINITY
  let isMuted = false
  let stalled: (() => void)[] | null = null
  let losing: { readonly text: string; readonly lost: () => void } | null = null

  const cut = () => {
    up = false
    for (const socket of sockets) socket.destroy()
  }

  /** Keeps the order of the data, since the delay never gets shorter. */
  const later = (work: () => void) => {
    if (stalled) stalled.push(work)
    else if (delayMs) setTimeout(work, delayMs)
    else work()
  }

  const listener = createServer(client => {
    if (!up) return client.destroy()
    const server = connect(port, "127.0.0.1")
    let awaited = false
    let isWebSocket = false
    let sending = Promise.resolve()
    for (const [socket, other] of [
      [client, server],
      [server, client],
    ] as const) {
      socket.setNoDelay(true)
      sockets.add(socket)
      socket.on("error", () => {})
      socket.on("close", () => {
        sockets.delete(socket)
        void sending.then(() => later(() => other.destroy()))
      })
    }
    const isNarrow = () => bytesPerSecond < Number.POSITIVE_INFINITY
    const trickle = async (bytes: Buffer) => {
      const size = Math.ceil(bytesPerSecond / 50)
      for (let at = 0; at < bytes.length && !client.destroyed; at += size) {
        client.write(bytes.subarray(at, at + size))
        await pause(20)
      }
      server.resume()
    }
    client.on("data", bytes => {
      isWebSocket ||= /upgrade: websocket/i.test(bytes.toString("latin1", 0, 1000))
      awaited ||= losing !== null && bytes.includes(losing.text)
      later(() => {
        if (!server.write(bytes)) client.pause()
      })
    })
    server.on("drain", () => client.resume())
    server.on("data", bytes => {
      if (awaited && losing) {
        const { lost } = losing
        losing = null
        cut()
        return lost()
      }
      if (isMuted && isWebSocket) return
      if (isNarrow()) {
        server.pause()
        sending = sending.then(() => trickle(bytes))
        return
      }
      later(() => {
        if (!client.write(bytes)) server.pause()
      })
    })
    client.on("drain", () => isNarrow() || server.resume())
  })
  await new Promise<void>(resolve => listener.listen(0, "127.0.0.1", resolve))

  return {
    url: `http://127.0.0.1:${(listener.address() as AddressInfo).port}`,
    setServerPort: next => {
      port = next
    },
    cut,
    restore: () => {
      up = true
      losing = null
      isMuted = false
      const onItsWay = stalled ?? []
      stalled = null
      for (const arrive of onItsWay) arrive()
    },
    muteSockets: () => {
      isMuted = true
    },
    stall: () => {
      stalled ??= []
    },
    slowDown: ms => {
      delayMs = Math.max(delayMs, ms)
    },
    narrow: next => {
      bytesPerSecond = next
    },
    loseAnswerTo: text =>
      new Promise(lost => {
        losing = { text, lost }
      }),
    openAnother: () => openNetwork(port),
    close: () => {
      cut()
      listener.close()
    },
  }
}
