import { useEffect } from "react"
import { isMobileDevice } from "#shared/lib/platform.ts"

/** Browsers on Android ask it first when somebody goes back. It is used up by that. */
interface CloseWatcher {
  onclose: (() => void) | null
  destroy(): void
}

const { CloseWatcher } = globalThis as { CloseWatcher?: new () => CloseWatcher }

/** What is open; a name of its own for each. */
const opened = new Set<symbol>()

/** What was open on a page that has been left since. */
let left = new Set<symbol>()

/** One that is busy may stay. */
const closeTop = (): void => {
  const escapeKey = { key: "Escape", code: "Escape", bubbles: true, cancelable: true }
  document.dispatchEvent(new KeyboardEvent("keydown", escapeKey))
}

const leavePage = (): void => {
  left = new Set(opened)
  if (left.size) closeTop()
}

const watch = (): (() => void) => {
  // Where there is an Escape key, it would close twice.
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
 * For whatever lies over the page: going back closes what is on top, as on a phone. Where the browser
 * doesn't tell of it first, going to another page closes what belonged to the last one.
 */
export const useClosingByBack = (): void =>
  useEffect(() => {
    const own = Symbol()
    opened.add(own)
    // Once is enough, and adding it again changes nothing.
    addEventListener("popstate", leavePage)
    const stop = watch()
    return () => {
      stop()
      opened.delete(own)
      if (left.delete(own) && left.size) closeTop()
    }
  }, [])
