/** Reads addresses, which are a path with its query, and says to which place they lead. */
import type { EventPayloads } from "#model/events/eventsBus.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { classIds, legacyPeriodClassIds } from "#model/objects/builtinClasses.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

const splitHref = (href: string): { path: string; query: string | null } => {
  const at = href.indexOf("?")
  return at < 0 ? { path: href, query: null } : { path: href.slice(0, at), query: href.slice(at) }
}

/** Reads a value of the query. Before 22 December 2026, texts that look like numbers were in quotes. */
const readValue = (written: string): string => {
  const parsed = written.startsWith('"') ? parseJsonText(written) : null
  return typeof parsed === "string" ? parsed : written
}

/** A value of the query; empty when it is absent. */
export const queryValue = (href: string, name: string): string =>
  readValue(new URLSearchParams(splitHref(href).query ?? "").get(name) ?? "")

export type RouteSearch = Readonly<Record<string, string | undefined>>

export const readSearch = (query: string): RouteSearch =>
  Object.fromEntries(
    [...new URLSearchParams(query)].map(([name, value]) => [name, readValue(value)]),
  )

/** The query of an address with its question mark, or an empty text when it has no values. */
export const searchQuery = (search: Readonly<Record<string, string | true | undefined>>) => {
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(search)) {
    if (value === undefined) continue
    const text = String(value)
    query.set(name, text.startsWith('"') ? JSON.stringify(text) : text)
  }
  return query.size ? `?${query}` : ""
}

// Objects

const objectRoute = /^\/o\/([^/?#]+)((?:\/[bz]\/[^/?#]+)?)$/

export const isObjectPath = (path: string): boolean => path.startsWith("/o/")

export const objectIdOfPath = (path: string): string | null =>
  /^\/o\/([^/?#]+)/.exec(path)?.[1] ?? null

/** The block that the path shows or zooms into. */
const blockIdOfPath = (path: string): string | null => /\/[bz]\/([^/?#]+)$/.exec(path)?.[1] ?? null

export const zoomIdOfPath = (path: string): string | null =>
  /\/z\/([^/?#]+)$/.exec(path)?.[1] ?? null

/** The same path for another object, as after a merge. Paths to other places stay as they are. */
export const mapObjectPath = (
  path: string,
  idFor: (objectId: string, blockId: string | null) => string,
): string =>
  path.replace(
    objectRoute,
    (_, id: string, rest: string) => `/o/${idFor(id, blockIdOfPath(path))}${rest}`,
  )

// Tabs

export interface RouteDescriptor {
  readonly href: string
  /** Two addresses with the same key are the same tab. */
  readonly key: string
  /** Absent when the address doesn't lead to an object. */
  readonly objectId?: string
}

export const routeKey = (href: string): RouteDescriptor => {
  const { path } = splitHref(href)
  const objectId = objectIdOfPath(path)
  if (objectId) return { href, key: `object:${objectId}`, objectId }
  if (path === "/notes" || path === "/objects") {
    const tag = queryValue(href, "tag")
    return { href, key: tag ? `objects:tag:${tag}` : `objects:${queryValue(href, "type")}` }
  }
  if (path === "/tasks") return { href, key: "tasks" }
  if (path === "/path") return { href, key: `path:${queryValue(href, "p")}` }
  return { href, key: path }
}

/** The places that have a fixed name. A new page begins here. */
export const placeNames = {
  "/journal": "topBar.journal",
  "/trash": "appSidebar.trash",
  "/pending": "pending.title",
  "/templates": "templatesPage.title",
  "/tasks": "appSidebar.tasks",
  "/health-check": "healthCheck.title",
  "/graph": "appSidebar.globalGraph",
  "/shortcuts": "appSidebar.keyboardShortcuts",
  "/changelog": "changelog.title",
  "/search": "appSidebar.search",
} as const satisfies Readonly<Record<string, MessageKey>>

export const isNamedPlace = (path: string): path is keyof typeof placeNames =>
  Object.hasOwn(placeNames, path)

const queryRoutes: ReadonlySet<string> = new Set([
  "/search",
  "/notes",
  "/objects",
  "/tasks",
  "/path",
])

const journalDayRoute = /^\/journal\/(\d{4}-\d\d-\d\d)$/

/** Whether a tab from an earlier run may lead to this address. */
export const isRestorableRoute = (href: string): boolean => {
  const { path, query } = splitHref(href)
  if (queryRoutes.has(path)) return true
  if (query !== null) return false
  return isNamedPlace(path) || journalDayRoute.test(path) || objectRoute.test(path)
}

// Search parameters

/** The notes page shows the notes of a tag or of a class, but never of both. */
export interface NotesSearch {
  readonly tag?: string
  readonly type?: string
  /** The id of a view. */
  readonly v?: string
  readonly q?: string
  /** The page shows the tools for tidying up tags. */
  readonly tidy?: true
}

export const parseNotesSearch = (search: RouteSearch): NotesSearch => {
  const kept: { -readonly [Name in keyof NotesSearch]: NotesSearch[Name] } = {}
  for (const name of ["tag", "type", "v", "q"] as const) {
    const value = search[name]
    if (value) kept[name] = value
  }
  if (kept.tag) delete kept.type
  if (search.tidy === "true") kept.tidy = true
  return kept
}

const legacyPeriodClasses: readonly string[] = Object.values(legacyPeriodClassIds)

/** Reads links from before 22 December 2026, with other parameters and a class per kind of period. */
export const legacyObjectsSearch = (search: RouteSearch): NotesSearch => {
  const { type, q } = parseNotesSearch({ type: search.type, q: search.q })
  const isPeriod = type !== undefined && legacyPeriodClasses.includes(type)
  return { ...(type && { type: isPeriod ? classIds.period : type }), ...(q && { q }) }
}

// The journal

export const dayOfJournalPath = (path: string): string | null =>
  journalDayRoute.exec(path)?.[1] ?? null

type RouteEvent = {
  [Name in "graph.opened" | "journal.opened"]: {
    readonly name: Name
    readonly payload: EventPayloads[Name]
  }
}["graph.opened" | "journal.opened"]

export const decodeId = (id: string): string => {
  try {
    return decodeURIComponent(id)
  } catch {
    return id
  }
}

/** The event that tells the guides of a visit. Most places have none. */
export const routeUsageEvent = (
  path: string,
  today: string,
  dailyNoteDate: (objectId: string) => string | null | undefined,
): RouteEvent | null => {
  if (path === "/graph") return { name: "graph.opened", payload: { scope: "page" } }
  const objectId = objectIdOfPath(path)
  const date = objectId
    ? dailyNoteDate(decodeId(objectId))
    : path === "/journal"
      ? today
      : dayOfJournalPath(path)
  return date ? { name: "journal.opened", payload: { date } } : null
}
