/** Where each tab was scrolled to, which outlives the page. */
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { storedJson } from "#data/prefs/localValues.ts"
import { isRecord } from "#shared/lib/isRecord.ts"

/** Every place that a tab has shown has an entry. A full storage would fail all preferences. */
const mostPositions = 500

const storedPositions = storedJson("plenk-os:tab-positions", (stored): Record<string, number> => {
  const entries = Object.entries(isRecord(stored) ? stored : {})
  return Object.fromEntries(
    entries.filter((entry): entry is [string, number] => {
      const offset = entry[1]
      return typeof offset === "number" && Number.isFinite(offset) && offset >= 0
    }),
  )
})

/** The latest scrolled last. */
const positions = new Map(Object.entries(storedPositions.read()))

let positionTimer: ReturnType<typeof setTimeout> | undefined

const writePositions = () => {
  if (positionTimer === undefined) return
  clearTimeout(positionTimer)
  positionTimer = undefined
  storedPositions.write(Object.fromEntries(positions))
}

globalThis.addEventListener?.("pagehide", writePositions)

// The places name notes, and what was searched for.
onNotesLeave(() => {
  clearTimeout(positionTimer)
  positionTimer = undefined
  positions.clear()
  storedPositions.remove()
})

export const readTabPosition = (key: string): number => positions.get(key) ?? 0

export const saveTabPosition = (key: string, offset: number): void => {
  positions.delete(key)
  positions.set(key, offset)
  if (positions.size > mostPositions) positions.delete(positions.keys().next().value!)
  clearTimeout(positionTimer)
  positionTimer = setTimeout(writePositions, 200)
}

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
