/** Remembers where each tab was scrolled to, even after a reload. */
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { storedJson } from "#data/prefs/localValues.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"

/**
 * Every place that a tab has shown has an entry. Without a limit they could fill the storage, and no
 * preference could be saved any more.
 */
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

/** The position that changed last is at the end. */
const positions = new Map(Object.entries(storedPositions.read()))

let positionTimer: ReturnType<typeof setTimeout> | undefined

const writePositions = () => {
  if (positionTimer === undefined) return
  clearTimeout(positionTimer)
  positionTimer = undefined
  storedPositions.write(Object.fromEntries(positions))
}

atPageEnd("leave", writePositions)

// The keys contain names of notes and searched words, which the next account must not see.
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
 * Scrolls to the last position and remembers new ones. Waits for content that loads late, until the
 * user scrolls, presses or types. Returns the function that ends this.
 */
export const keepScrollPosition = (container: HTMLElement, key: string): (() => void) => {
  const place = readTabPosition(key)
  /** As near to the last position as the content allows. `NaN` once it no longer waits. */
  let nearest = container.scrollTop
  // Otherwise the browser would keep the visible content in place, which looks
  // as if the user had scrolled.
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
    // Browsers round positions to the pixels of the screen.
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
