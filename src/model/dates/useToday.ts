/** Today and the user's time zone, for components: they are drawn again when the day or the zone changes. */
import { useSyncExternalStore } from "react"
import { msUntilNextDay, onTimeZoneChange, todayString, userTimeZone } from "./timeZone.ts"

/** The user's time zone, or null for that of the device. */
export const useTimeZone = (): string | null => useSyncExternalStore(onTimeZoneChange, userTimeZone)

/**
 * The day is looked up at least this often. After sleep a timer goes on as if no time had passed, and a
 * focused window gets no event, but text typed at once has to go into the new day.
 */
const longestWait = 1000

/** Hidden windows run timers late, so the day is looked up whenever the window comes back as well. */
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

/** All rows of a long list may ask for today. They share one watch. */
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
