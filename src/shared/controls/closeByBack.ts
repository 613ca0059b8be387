import { useEffect } from "react"
import { isMobileDevice } from "#shared/lib/platform.ts"

/** Browsers on Android tell it when the user goes back, instead of leaving the page. It works only once. */
interface CloseWatcher {
  onclose: (() => void) | null
  destroy(): void
}

const { CloseWatcher } = globalThis as { CloseWatcher?: new () => CloseWatcher }

/** The open popups, each with a name of its own. */
const opened = new Set<symbol>()

/** The popups that were open when the user went to another page, and have yet to close. */
let closing = new Set<symbol>()

/** Closes the top popup as the Escape key does. A popup that is busy may stay open. */
const closeTop = (): void => {
  const escapeKey = { key: "Escape", code: "Escape", bubbles: true, cancelable: true }
  document.dispatchEvent(new KeyboardEvent("keydown", escapeKey))
}

const leavePage = (): void => {
  closing = new Set(opened)
  if (closing.size) closeTop()
}

const watch = (): (() => void) => {
  // Computers also call it for the Escape key, which would then close two popups.
  if (!CloseWatcher || !isMobileDevice()) return () => {}
  let watcher: CloseWatcher
  const start = () => {
    watcher = new CloseWatcher()
    watcher.onclose = () => {
      closeTop()
      start()
    }
  }
  start()
  return () => watcher.destroy()
}

/**
 * Closes the top popup when the user goes back, as on a phone. Browsers without a `CloseWatcher` go to
 * the other page, and then all popups of the old one close.
 */
export const useClosingByBack = (): void =>
  useEffect(() => {
    const own = Symbol()
    opened.add(own)
    // All popups share this listener: adding it again changes nothing.
    addEventListener("popstate", leavePage)
    const stop = watch()
    return () => {
      stop()
      opened.delete(own)
      if (closing.delete(own) && closing.size) closeTop()
    }
  }, [])
