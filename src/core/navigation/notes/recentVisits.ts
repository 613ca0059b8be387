/** The notes that the user has visited, newest first, for lists of recent notes. */
import { onStoredElsewhere, storedJson } from "#data/prefs/localValues.ts"
import { devicePref, jsonCodec } from "#data/prefs/preference.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { groupIn, groupObjects, type Objects } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { textOf } from "#shared/lib/textOf.ts"

interface RecentVisit {
  readonly id: string
  readonly at: number
}

/** The orders of the list, and what they go by: visits, changes, or whichever came last. */
const recentModes = {
  viewed: { visits: true, changes: false },
  modified: { visits: false, changes: true },
  combined: { visits: true, changes: true },
} as const

export type RecentMode = keyof typeof recentModes

/** A request to show an object. The number tells a new request from one that was answered already. */
interface VisitRequest {
  readonly id: string
  readonly sequence: number
}

interface RecentVisitsState {
  readonly visits: readonly RecentVisit[]
  readonly mode: RecentMode
  /** The last object that was seen, even if it is of a class that isn't listed. */
  readonly last: string | null
  readonly mainIntent: VisitRequest | null
  readonly panelIntent: VisitRequest | null
  /** The number of the last request that has led to a visit. */
  readonly mainHandled: number
  readonly handled: number
}

const longestList = 100

const restoreVisits = (stored: unknown): RecentVisit[] => {
  const visits = (Array.isArray(stored) ? stored : []).filter(
    (entry): entry is RecentVisit =>
      isRecord(entry) &&
      typeof entry.id === "string" &&
      Number.isFinite(entry.at) &&
      (entry.at as number) >= 0,
  )
  const ids = new Set<string>()
  return visits
    .toSorted((a, b) => b.at - a.at)
    .filter(({ id }) => !ids.has(id) && ids.add(id))
    .slice(0, longestList)
}

const visitsKey = "plenk-os:recent-visits"

const storedVisits = storedJson(visitsKey, restoreVisits)

const recentModePref = devicePref<RecentMode>(
  "plenk-os:recent-mode",
  jsonCodec(mode => (Object.hasOwn(recentModes, textOf(mode)) ? (mode as RecentMode) : "viewed")),
)

export const recentVisitsStore = createStateStore<RecentVisitsState>({
  visits: storedVisits.read(),
  mode: recentModePref.read(),
  last: null,
  mainIntent: null,
  panelIntent: null,
  mainHandled: 0,
  handled: 0,
})

const { getState, setState, subscribe } = recentVisitsStore

subscribe((state, previous) => {
  if (state.visits !== previous.visits) storedVisits.write(state.visits as RecentVisit[])
  if (state.mode !== previous.mode) recentModePref.write(state.mode)
})

// Without this, the last browser tab that writes would drop the visits of the others.
onStoredElsewhere(visitsKey, () => setState({ visits: storedVisits.read() }))

const nextRequest = (id: string, previous: VisitRequest | null): VisitRequest => ({
  id,
  sequence: (previous?.sequence ?? 0) + 1,
})

/** Called when the user asks for an object. The visit is recorded once the object is shown. */
export const requestMainVisit = (objectId: string): void =>
  setState(({ mainIntent }) => ({ mainIntent: nextRequest(objectId, mainIntent) }))

export const requestPanelVisit = (objectId: string): void =>
  setState(({ panelIntent }) => ({ panelIntent: nextRequest(objectId, panelIntent) }))

const counts = (object: ObjectRecord | undefined): object is ObjectRecord =>
  object !== undefined &&
  isLive(object) &&
  object.id !== homeObjectId() &&
  object.objectClassId !== classIds.tag &&
  object.objectClassId !== classIds.template

/** Called while the object is shown. `force` records a visit again when the user comes back to it. */
export const recordVisit = (objectId: string, force = false): void => {
  if (document.visibilityState !== "visible") return
  const { last, visits } = getState()
  const isListed = counts(outlineStore.getState().objects.get(objectId))
  if (isListed && last === objectId && !force) return
  setState({ last: objectId, ...(isListed && { visits: withVisit(visits, objectId) }) })
}

const withVisit = (visits: readonly RecentVisit[], id: string): RecentVisit[] => {
  // Every visit gets a later time than the one before, so that the stored order is clear.
  const at = Math.max(Date.now(), (visits[0]?.at ?? 0) + 1)
  return [{ id, at }, ...visits.filter(visit => visit.id !== id)].slice(0, longestList)
}

export const clearRecentVisits = (): void => setState({ visits: [] })

export const setRecentMode = (mode: RecentMode): void => setState({ mode })

const byChangeDay = groupObjects(
  object => (counts(object) ? [String(Math.floor(object.lastUpdated / dayMs))] : []),
  homeObjectId,
)

/** The objects that were changed last, and a few more. */
const changedLast = (objects: Objects, limit: number): ObjectRecord[] => {
  const groups = byChangeDay(objects)
  const found: ObjectRecord[] = []
  for (const day of [...groups.keys()].sort((a, b) => Number(b) - Number(a))) {
    if (found.length >= limit) break
    found.push(...groupIn(groups, day).values())
  }
  return found
}

/**
 * The ids for a list of recent notes. Visits of merged objects count for the objects
 * that they were merged into.
 */
export const recentIds = (
  mode: RecentMode,
  visits: readonly RecentVisit[],
  objects: Objects,
  redirects: ReadonlyMap<string, string>,
  limit: number,
): string[] => {
  const visited = new Map<string, number>()
  for (const { id, at } of visits) {
    const current = resolveRedirect(id, redirects)
    if (!visited.has(current)) visited.set(current, at)
  }
  const by = recentModes[mode]
  const listed = new Set([
    ...(by.changes ? changedLast(objects, limit) : []),
    ...(by.visits ? [...visited.keys()].map(id => objects.get(id)).filter(counts) : []),
  ])
  return Array.from(listed, ({ id, lastUpdated }) => ({
    id,
    at: Math.max(by.changes ? lastUpdated : 0, (by.visits && visited.get(id)) || 0),
  }))
    .sort((a, b) => b.at - a.at || (a.id < b.id ? -1 : 1))
    .slice(0, limit)
    .map(({ id }) => id)
}
