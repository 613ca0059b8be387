/** The days of the journal and their addresses, and which note the user is looking at. */
import { useSyncExternalStore } from "react"
import { isDayString } from "#model/dates/dayMath.ts"
import {
  msUntilNextDay,
  onTimeZoneChange,
  todayString,
  userTimeZone,
} from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { chooseDatedNote } from "#model/objects/datedNoteChoice.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { inAppShell } from "#shared/lib/platform.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { objectPath } from "../links/linkForms.ts"
import { getRouter } from "../routes/router.ts"
import { dayOfJournalPath, isObjectPath, objectIdOfPath } from "../routes/routes.ts"
import { useRoute } from "../routes/useRoute.ts"
import { focusedSide, type Side } from "../tabs/focusSide.ts"
import { activePanelTab, panelStore } from "../tabs/panel.ts"

// Days and periods

/** Today has an address that stays the same from day to day. */
export const journalDayHref = (day: string, today: string, dailyNoteId?: string | null): string => {
  if (day === today) return "/journal"
  return dailyNoteId ? objectPath(dailyNoteId) : `/journal/${day}`
}

/** The day of a daily note. */
export const dayOfNote = (object: ObjectRecord | null | undefined): string | null => {
  const date = object?.objectClassId === classIds.dailyNote && object.properties.date
  // Properties may come from anywhere, and no calendar can be drawn around another text.
  return isDayString(date) ? date : null
}

const dailyNotesByDate = (objects: Iterable<ObjectRecord>): Map<string, ObjectRecord> => {
  const notes = new Map<string, ObjectRecord>()
  for (const object of objects) {
    const day = isLive(object) && dayOfNote(object)
    const other = day && notes.get(day)
    if (day) notes.set(day, other ? chooseDatedNote(other, object) : object)
  }
  return notes
}

const periodTitle = /^(?:[wMQ]\d{4}|\d{4})$/

/** Periods that have a note. In earlier versions it was an ordinary one, known by its title. */
const existingPeriodKeys = (objects: Iterable<ObjectRecord>): Set<string> => {
  const keys = new Set<string>()
  for (const object of objects) {
    if (!isLive(object)) continue
    const { period } = object.properties
    const title = object.title.trim()
    if (object.objectClassId === classIds.period && period) keys.add(period)
    else if (periodTitle.test(title)) keys.add(title)
  }
  return keys
}

type Loaded = Pick<OutlineState, "objects" | "redirects">

/**
 * Reads all objects only when one of them has changed, and answers with the same map as long as the
 * result is equal, so that nothing is drawn again when somebody just writes.
 */
const readOnce = <Value>(
  read: (loaded: Loaded) => ReadonlyMap<string, Value>,
): ((loaded: Loaded) => ReadonlyMap<string, Value>) => {
  let seen: Loaded | null = null
  let result: ReadonlyMap<string, Value> = new Map()
  return ({ objects, redirects }) => {
    if (seen?.objects === objects && seen.redirects === redirects) return result
    seen = { objects, redirects }
    const next = read(seen)
    const isSame = next.size === result.size && [...next].every(([key, v]) => result.get(key) === v)
    if (!isSame) result = next
    return result
  }
}

/** The id of each day's note. Of two notes of a day, the one that leads to the other doesn't count. */
export const journalNotes = readOnce(({ objects, redirects }) => {
  const notes = dailyNotesByDate([...objects.values()].filter(({ id }) => !redirects.has(id)))
  return new Map(Array.from(notes, ([day, { id }]) => [day, id]))
})

export const periodsWithNote = readOnce(
  ({ objects }) => new Map(Array.from(existingPeriodKeys(objects.values()), key => [key, true])),
)

/** The day that a path shows; that of an object's path is known only by its daily note. */
export const routeDay = (
  path: string,
  shownDay: string | null | undefined,
  today: string,
): string | null => {
  if (path === "/journal") return today
  return dayOfJournalPath(path) ?? (isObjectPath(path) ? (shownDay ?? null) : null)
}

// The note in view

const currentNoteId = (view: {
  readonly side: Side
  readonly path: string
  readonly mainId: string | null
  readonly panelId: string | null
  /** The daily note of the journal day in the main area. */
  readonly journalId: string | null
}): string | null => {
  if (view.side === "panel" && view.panelId) return view.panelId
  if (isObjectPath(view.path) && view.mainId) return view.mainId
  return view.journalId ?? view.panelId
}

const currentPath = (): string => getRouter().state.location.pathname

const journalNoteId = (path: string, state: OutlineState): string | null => {
  const day = routeDay(path, null, todayString())
  return (day && journalNotes(state).get(day)) || null
}

const panelNoteId = (): string | null => {
  const panel = panelStore.getState()
  return (panel.open && activePanelTab(panel)?.objectId) || null
}

export const mainNoteId = (): string | null => {
  const path = currentPath()
  const state = outlineStore.getState()
  return isObjectPath(path) ? state.objectId : journalNoteId(path, state)
}

/** What commands on "this note" act on. */
export const currentNote = (side: Side = focusedSide()): ObjectRecord | null => {
  const path = currentPath()
  const mainId = mainNoteId()
  const isObject = isObjectPath(path)
  const id = currentNoteId({
    side,
    path,
    mainId: isObject ? mainId : null,
    panelId: panelNoteId(),
    journalId: isObject ? null : mainId,
  })
  const object = id ? outlineStore.getState().objects.get(id) : undefined
  return object && isLive(object) ? object : null
}

// While drawing

/** Null for the device's own. */
export const useTimeZone = (): string | null => useSyncExternalStore(onTimeZoneChange, userTimeZone)

/** Timers run late in hidden windows and on sleeping devices, so every return looks again. */
const watchDays = (listener: () => void): (() => void) => {
  let timer: ReturnType<typeof setTimeout>
  const look = () => {
    clearTimeout(timer)
    timer = setTimeout(look, msUntilNextDay(Date.now()) + 50)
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

interface PanelNoteTarget {
  /** Mobile shells have no room for the panel on a phone. */
  readonly visible: boolean
  readonly path: string
  readonly id: string | null
}

/** The note of the main area that the panel's tree, graph and related notes follow. */
export const usePanelNoteTarget = (): PanelNoteTarget => {
  const path = useRoute(({ location }) => location.pathname)
  const isPhone = useIsPhoneWidth()
  const currentDay = useToday()
  const journalId = useOutlineStore(({ objectId, objects }) => {
    const day = objectId && dayOfNote(objects.get(objectId))
    // A new day's page may still hold the note of the day before.
    return day && day === routeDay(path, null, currentDay) ? objectId : null
  })
  return { visible: !isPhone || !inAppShell(), path, id: objectIdOfPath(path) ?? journalId }
}
