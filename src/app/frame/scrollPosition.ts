import { readTabPosition, saveTabPosition } from "#core/navigation/tabs/mainTabs.ts"

/**
 * Scrolls to where the place was left, and remembers from then on; answers the end of it. Content that
 * comes late is waited for, until something else scrolls or somebody presses or types there.
 */
export const keepScrollPosition = (container: HTMLElement, key: string): (() => void) => {
  const place = readTabPosition(key)
  /** As near to the place as the content allows; no number once the waiting is over. */
  let nearest = container.scrollTop
  // The browser would hold what is in sight for now, and that looks as if somebody scrolled.
  container.style.overflowAnchor = "none"
  const settle = () => {
    if (!Number.isNaN(nearest)) container.style.overflowAnchor = ""
    nearest = Number.NaN
    growth.disconnect()
  }
  const restore = () => {
    const isMoved = container.scrollTop !== nearest
    if (!isMoved) {
      container.scrollTop = place
      nearest = container.scrollTop
    }
    // Screens round to their own pixels.
    if (isMoved || nearest > place - 1) settle()
  }
  const save = () => {
    if (container.scrollTop === nearest) return
    settle()
    saveTabPosition(key, container.scrollTop)
  }
  const growth = new ResizeObserver(restore)
  growth.observe(container.firstElementChild!)
  restore()
  const listening = new AbortController()
  const options = { passive: true, signal: listening.signal }
  container.addEventListener("scroll", save, options)
  container.addEventListener("pointerdown", settle, options)
  container.addEventListener("keydown", settle, options)
  return () => {
    settle()
    listening.abort()
  }
}
