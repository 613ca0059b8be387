/**
 * Estimates how much a connection carries, by the time until the device has received each message.
 * A slow connection gets short messages, so that something arrives every moment. A fast one gets long
 * messages, since many small ones would hold it up.
 */
export interface LinePace {
  /** The best length for a message, in bytes. */
  size(): number
  /**
   * Whether the next message may be sent. With more on the way it would only wait, and its length couldn't
   * be adapted any more.
   */
  hasRoom(): boolean
  sent(bytes: number): void
  /** Must be called when the device has received the next message. */
  arrived(): void
}

/** The time that a message should take: short enough to see progress, long enough to be worth it. */
const messageMs = 500

/** In bytes a millisecond. A connection counts as slow until it has shown more. */
const slowest = 50

interface Underway {
  readonly bytes: number
  readonly sentAt: number
  /** The bytes that had arrived when the message was sent. */
  readonly before: number
}

export const createLinePace = (now: () => number = () => performance.now()): LinePace => {
  const underway: Underway[] = []
  let sent = 0
  let arrived = 0
  let rate = slowest
  /** Whether the connection may carry much more than the measured rate. */
  let isFaster = true
  const size = () => rate * messageMs
  return {
    size,
    // One message on the way and another behind it, unless the next one should be longer.
    hasRoom: () => underway.length === 0 || (!isFaster && sent - arrived < 2 * size()),
    sent: bytes => {
      underway.push({ bytes, sentAt: now(), before: arrived })
      sent += bytes
    },
    arrived: () => {
      const message = underway.shift()
      if (!message) return
      arrived += message.bytes
      // Counts all that has arrived since the message was sent, so that answers that come together don't
      // look like a fast connection.
      const measured = (arrived - message.before) / Math.max(1, now() - message.sentAt)
      isFaster = measured > 2 * rate
      rate = Math.max(slowest, measured)
    },
  }
}
