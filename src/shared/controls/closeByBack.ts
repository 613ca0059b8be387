import { useEffect, useRef } from "react"
import { isMobileDevice } from "#shared/lib/platform.ts"

/** Browsers on Android tell it when the user goes back, instead of leaving the page. It works only once. */
interface CloseWatcher {
  onclose: (() => void) | null
  destroy(): void
}

const { CloseWatcher } = globalThis as { CloseWatcher?: new () => CloseWatcher }

interface OpenPopup {
  readonly close: () => void
  readonly since: number
}

/** The last one is on top. */
const opened = new Map<symbol, OpenPopup>()

/**
 * Nobody opens a popup and goes back within this time. The user went back first, and the key for the popup
 * overtook the new page.
 */
const overtakingMs = 400

/** The popups that were open when the user went to another page, and have yet to close. */
let closing = new Set<symbol>()

/** Closes the top dialog or menu as the Escape key does. One that is busy may stay open. */
const pressEscape = (): void => {
  const escapeKey = { key: "Escape", code: "Escape", bubbles: true, cancelable: true }
  document.dispatchEvent(new KeyboardEvent("keydown", escapeKey))
}

const topPopup = (): OpenPopup | undefined => [...opened.values()].at(-1)

const closeTop = (): void => topPopup()?.close()

const leavePage = (): void => {
  if (performance.now() - (topPopup()?.since ?? 0) < overtakingMs) return
  closing = new Set(opened.keys())
  closeTop()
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
 * the other page, and then all popups of the old one close. `close` is for popups without an Escape key.
 */
export const useClosingByBack = (close: () => void = pressEscape): void => {
  const latest = useRef(close)
  latest.current = close
  useEffect(() => {
    const own = Symbol()
    opened.set(own, { close: () => latest.current(), since: performance.now() })
    // All popups share this listener: adding it again changes nothing.
    addEventListener("popstate", leavePage)
    const stop = watch()
    return () => {
      stop()
      opened.delete(own)
      if (closing.delete(own) && closing.size) closeTop()
    }
  }, [])
}

/** The same, to be drawn inside a popup. */
export const ClosedByBack = () => {
  useClosingByBack()
  return null
}
