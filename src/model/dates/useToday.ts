/** Today and the time zone for what is drawn: it is drawn again when the day or the zone changes. */
import { useSyncExternalStore } from "react"
import { msUntilNextDay, onTimeZoneChange, todayString, userTimeZone } from "./timeZone.ts"

/** Null for the device's own. */
export const useTimeZone = (): string | null => useSyncExternalStore(onTimeZoneChange, userTimeZone)

/**
 * A timer stands still while the device sleeps, and a window that had the focus gets no event when it
 * wakes: whoever types on then should do so in the new day.
 */
const longestWait = 1000

/** Timers run late in hidden windows, so every return looks again. */
const watchDays = (listener: () => void): (() => void) => {
  let timer: ReturnType<typeof setTimeout>
  let day = ""
  const look = () => {
    clearTimeout(timer)
    timer = setTimeout(look, Math.min(longestWait, msUntilNextDay(Date.now()) + 50))
    if (day === todayString()) return
    day = todayString()
    listener()
  }
  look()
  const endZone = onTimeZoneChange(look)
  window.addEventListener("focus", look)
  document.addEventListener("visibilitychange", look)
  return () => {
    clearTimeout(timer)
    endZone()
    window.removeEventListener("focus", look)
    document.removeEventListener("visibilitychange", look)
  }
}

const dayViews = new Set<() => void>()
let endWatch: (() => void) | null = null

/** Every row of a long list may ask for today: one watch serves them all. */
const followToday = (listener: () => void): (() => void) => {
  dayViews.add(listener)
  endWatch ??= watchDays(() => {
    for (const tell of [...dayViews]) tell()
  })
  return () => {
    dayViews.delete(listener)
    if (dayViews.size) return
    endWatch?.()
    endWatch = null
  }
}

const today = () => todayString()

export const useToday = (): string => useSyncExternalStore(followToday, today)
