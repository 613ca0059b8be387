/**
 * Bandwidth estimation: what the way to a device carries, judged by when it is known to have each
 * message. Messages grow and shrink with it, so that on a slow line, too, something arrives whole
 * every moment and is kept, while a fast one isn't held up by many small ones.
 */
export interface LinePace {
  /** How long a message should be, in bytes. */
  size(): number
  /** Whether the next one may go: more underway only waits somewhere, and can't be made smaller. */
  hasRoom(): boolean
  sent(bytes: number): void
  /** The device has the next of the messages that were sent. */
  arrived(): void
}

/** Short enough to see that something moves, long enough to make up for the price of a message. */
const messageMs = 500

/** In bytes a millisecond. A line is taken for slow until it shows better. */
const slowest = 50

interface Underway {
  readonly bytes: number
  readonly sentAt: number
  /** What had arrived by then. */
  readonly before: number
}

export const createLinePace = (now: () => number = () => performance.now()): LinePace => {
  const underway: Underway[] = []
  let sent = 0
  let arrived = 0
  let rate = slowest
  /** It may carry much more than what is known. */
  let isFaster = true
  const size = () => rate * messageMs
  return {
    size,
    // One on the line, and one right behind it unless that had better be a larger one.
    hasRoom: () => underway.length === 0 || (!isFaster && sent - arrived < 2 * size()),
    sent: bytes => {
      underway.push({ bytes, sentAt: now(), before: arrived })
      sent += bytes
    },
    arrived: () => {
      const message = underway.shift()
      if (!message) return
      arrived += message.bytes
      // With all that arrived since it left, so that answers that come in a bunch deceive nobody.
      const measured = (arrived - message.before) / Math.max(1, now() - message.sentAt)
      isFaster = measured > 2 * rate
      rate = Math.max(slowest, measured)
    },
  }
}
