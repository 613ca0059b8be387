/**
 * Counts the messages that arrive over a web socket until they are whole. The library keeps them to itself
 * until then.
 */
import type { Duplex } from "node:stream"
import type { WebSocket } from "ws"
import type { Room } from "../fairness/memoryBudget.ts"
import { nextTurn } from "../fairness/turns.ts"

/** Finds the frames in what a client sends, and passes on the first byte of each. */
const followFrames = (begin: (first: number) => void) => {
  const head: number[] = []
  /** The bytes of the current frame that are still to come. */
  let rest = 0
  return (bytes: Buffer): void => {
    for (let at = 0; at < bytes.length; ) {
      if (rest > 0) {
        const read = Math.min(rest, bytes.length - at)
        rest -= read
        at += read
        continue
      }
      head.push(bytes[at++]!)
      const [first = 0, second = 0] = head
      const short = second & 0x7f
      const longBytes = short === 127 ? 8 : short === 126 ? 2 : 0
      // The mask is the last part.
      if (head.length < 2 + longBytes + 4) continue
      const long = head.slice(2, 2 + longBytes)
      rest = longBytes > 0 ? long.reduce((size, byte) => size * 256 + byte, 0) : short
      head.length = 0
      begin(first)
    }
  }
}

/** Whether a frame begins a message. The others go on with one, or are short ones of the connection. */
const isFirstPart = (first: number): boolean => [1, 2].includes(first & 0x0f)

/** Whether a frame is compressed and has others of the same message behind it. */
const isPackedPart = (first: number): boolean => (first & 0xc0) === 0x40

/** What a piece takes beside its bytes. */
const pieceBytes = 512

/** Longer messages wait for their turn, since many that arrive together would hold up all other requests. */
const shortBytes = 64 * 1024

/** `wire` carries the web socket, and `longest` is the most bytes of a message. */
export const countArriving = (
  socket: WebSocket,
  wire: Duplex,
  longest: number,
  room: Room,
): void => {
  /** The bytes of the messages that haven't come out yet, the earliest first. */
  const held: number[] = []
  const hold = (bytes: number) => {
    if (held.length === 0) return
    held[held.length - 1]! += bytes
    if (!room.take(bytes)) socket.terminate()
  }
  const follow = followFrames(first => {
    if (isFirstPart(first)) held.push(0)
    // It is unpacked at once, and can become a thousand times longer.
    if (isPackedPart(first)) hold(longest)
  })
  // Before the library's own listener, which can end the message.
  wire.prependListener("data", (piece: Buffer) => {
    if (socket.readyState !== socket.OPEN) return
    follow(piece)
    hold(piece.length + pieceBytes)
    if ((held.at(-1) ?? 0) <= shortBytes) return
    socket.pause()
    void nextTurn(room.ownerId).then(() => socket.resume())
  })
  socket.on("message", () => room.leave(held.shift() ?? 0))
}
