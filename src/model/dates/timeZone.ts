/** The time zone in force and the wall clock in it. Days belong to the user's zone, not the device's. */
import { createListeners } from "#shared/lib/listeners.ts"
import { dayFromParts, dayMs } from "./dayMath.ts"

interface WallClock {
  readonly year: number
  /** 1 to 12. */
  readonly month: number
  readonly day: number
  readonly hour: number
  readonly minute: number
}

const slotLength = 15 * 60_000
const slotLimit = 200_000

/** Null while the device's own zone is in force. */
let userZone: string | null = null
let zoneFormat: Intl.DateTimeFormat | null = null
/** Zones change their offset only on quarter hours, so one look-up serves a whole slot. */
const offsetBySlot = new Map<number, number>()
const listeners = createListeners()

export const isValidTimeZone = (value: unknown): value is string => {
  if (typeof value !== "string" || value === "") return false
  try {
    new Intl.DateTimeFormat("en-US", { timeZone: value })
    return true
  } catch {
    return false
  }
}

/** Sets the user's time zone. Anything but a known name means the zone of the device. */
export const setTimeZone = (name: unknown): void => {
  const zone = isValidTimeZone(name) ? name : null
  if (zone === userZone) return
  userZone = zone
  zoneFormat = null
  offsetBySlot.clear()
  listeners.tell()
}

export const userTimeZone = (): string | null => userZone

export const systemTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone

export const onTimeZoneChange = listeners.add

/** The time zone for the options of a formatter. Every formatter that shows a moment needs it. */
export const timeZoneOption = (): { timeZone?: string } => (userZone ? { timeZone: userZone } : {})

const measureOffset = (time: number, timeZone: string): number => {
  zoneFormat ??= new Intl.DateTimeFormat("en-US", {
    timeZone,
    hourCycle: "h23",
    year: "numeric",
    month: "numeric",
    day: "numeric",
    hour: "numeric",
    minute: "numeric",
    second: "numeric",
  })
  const parts: Record<string, number> = {}
  for (const { type, value } of zoneFormat.formatToParts(time)) parts[type] = Number(value)
  const { year, month, day, hour, minute, second } = parts
  return Date.UTC(year!, month! - 1, day, hour, minute, second) - Math.floor(time / 1000) * 1000
}

const offsetAt = (time: number, timeZone: string): number => {
  const slot = Math.floor(time / slotLength)
  let offset = offsetBySlot.get(slot)
  if (offset === undefined) {
    offset = measureOffset(time, timeZone)
    if (offsetBySlot.size > slotLimit) offsetBySlot.clear()
    offsetBySlot.set(slot, offset)
  }
  return offset
}

const wallClock = (time: number): WallClock => {
  if (!userZone) {
    const date = new Date(time)
    return {
      year: date.getFullYear(),
      month: date.getMonth() + 1,
      day: date.getDate(),
      hour: date.getHours(),
      minute: date.getMinutes(),
    }
  }
  const date = new Date(time + offsetAt(time, userZone))
  return {
    year: date.getUTCFullYear(),
    month: date.getUTCMonth() + 1,
    day: date.getUTCDate(),
    hour: date.getUTCHours(),
    minute: date.getUTCMinutes(),
  }
}

export const dayOfTime = (time: number): string => {
  const { year, month, day } = wallClock(time)
  return dayFromParts(year, month, day)
}

export const todayString = (date: Date = new Date()): string => dayOfTime(date.getTime())

/** The current day and time as a date value: "2026-05-17T09:30". */
export const nowDateTimeValue = (date: Date = new Date()): string => {
  const { year, month, day, hour, minute } = wallClock(date.getTime())
  const twoDigits = (n: number) => String(n).padStart(2, "0")
  return `${dayFromParts(year, month, day)}T${twoDigits(hour)}:${twoDigits(minute)}`
}

/** By how much a day can differ from 24 hours where clocks change. */
const clockChanges = [-60, -30, 0, 30, 60].map(minutes => minutes * 60_000)

export const msUntilNextDay = (time: number): number => {
  const { hour, minute } = wallClock(time)
  const untilMidnight = dayMs - (hour * 60 + minute) * 60_000 - (time % 60_000)
  const today = dayOfTime(time)
  const candidates = clockChanges.map(change => untilMidnight + change)
  return candidates.find(wait => wait > 0 && dayOfTime(time + wait) > today) ?? untilMidnight
}
