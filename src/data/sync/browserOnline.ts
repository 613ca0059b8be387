/** Whether the browser is online, and work that waits until it is. */

/** False only if the browser is sure that there is no network. */
export const isBrowserOnline = (): boolean =>
  typeof navigator === "undefined" || navigator.onLine !== false

/** Returns the function that ends the subscription. */
export const onBrowserNetwork = (event: "online" | "offline", listener: () => void) => {
  if (typeof addEventListener !== "function") return () => {}
  addEventListener(event, listener)
  return () => removeEventListener(event, listener)
}

let returnedAt = Number.NEGATIVE_INFINITY

/**
 * Whether the page was shown again or the network came back since that time, in epoch milliseconds. Requests from
 * before can then fail although there is a network: phones end them in pages that aren't seen.
 */
export const hasReturnedSince = (time: number): boolean => returnedAt >= time

/** Calls the listener whenever the user comes back to the page, or the network to a page that is seen. */
export const onReturn = (listener: () => void): void => {
  const look = () => {
    if (globalThis.document?.visibilityState === "hidden") return
    returnedAt = Date.now()
    listener()
  }
  globalThis.document?.addEventListener("visibilitychange", look)
  onBrowserNetwork("online", look)
}

const firstPauseMs = 3000
const longestPauseMs = 300_000

/**
 * Repeats the work until it succeeds, after longer and longer pauses, and at once when the network
 * returns. Returns a function that gives up.
 */
export const keepTrying = (work: () => Promise<void>): (() => void) => {
  let isWanted = true
  let pauseMs = firstPauseMs
  let stopWaiting = () => {}
  const attempt = async (): Promise<void> => {
    stopWaiting()
    try {
      await work()
    } catch {
      if (!isWanted) return
      const timer = setTimeout(attempt, pauseMs)
      const leaveNetwork = onBrowserNetwork("online", () => void attempt())
      stopWaiting = () => {
        clearTimeout(timer)
        leaveNetwork()
      }
      pauseMs = Math.min(2 * pauseMs, longestPauseMs)
    }
  }
  void attempt()
  return () => {
    isWanted = false
    stopWaiting()
  }
}
