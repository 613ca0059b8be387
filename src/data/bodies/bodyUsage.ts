/**
 * Counts how bodies are used on this device, as a basis for choosing the limits in
 * `bodyDecisions.ts`. Once a day a summary without any content is sent.
 */
import type { SyncStreamStatus } from "@powersync/common"
import { dayMs } from "#model/dates/dayMath.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { diagLine } from "#shared/lib/shellMessages.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { storedJson } from "../prefs/localValues.ts"
import { followedStreams } from "./bodyStream.ts"

/**
 * `own` is 1 if the user has opened the note, and 0 if only the application has read it. `lastUsed`
 * is in seconds.
 */
type BodyUse = readonly [own: 0 | 1, lastUsed: number]

const counterNames = ["memory", "cached", "wait", "stale", "beyond", "either", "unknown"] as const
type UsageCounts = Readonly<Record<(typeof counterNames)[number], number>>

interface BodyUsageRecord {
  readonly v: 1
  readonly user: string
  /** When the counts began; epoch milliseconds. */
  readonly since: number
  readonly ids: Readonly<Record<string, BodyUse>>
  readonly n: UsageCounts
}

const wholeNumber = (value: unknown): number =>
  typeof value === "number" && value > 0 && Number.isFinite(value) ? Math.floor(value) : 0

const countsOf = (count: (name: keyof UsageCounts) => number) =>
  Object.fromEntries(counterNames.map(name => [name, count(name)])) as UsageCounts

const noCounts = countsOf(() => 0)

const storedUsage = storedJson("plenk-os:body-usage", (value): BodyUsageRecord | null => {
  if (!isRecord(value) || value.v !== 1 || !isRecord(value.ids)) return null
  const stored = isRecord(value.n) ? value.n : {}
  const ids = Object.entries(value.ids).flatMap(([id, use]): [string, BodyUse][] =>
    Array.isArray(use) && typeof use[1] === "number"
      ? [[id, [use[0] === 1 ? 1 : 0, wholeNumber(use[1])]]]
      : [],
  )
  return {
    v: 1,
    user: textOf(value.user),
    since: wholeNumber(value.since),
    ids: Object.fromEntries(ids),
    n: countsOf(name => wholeNumber(stored[name])),
  }
})

const keptBodies = 1000
const keptCharacters = 100_000

const mostRecent = (uses: Iterable<readonly [string, BodyUse]>, count: number) =>
  [...uses].sort(([, a], [, b]) => b[1] - a[1]).slice(0, count)

const writeUsage = (record: BodyUsageRecord) => {
  let ids = mostRecent(Object.entries(record.ids), keptBodies)
  let fitting = { ...record, ids: Object.fromEntries(ids) }
  while (ids.length > 0 && JSON.stringify(fitting).length > keptCharacters) {
    ids = ids.slice(0, Math.floor(ids.length / 2))
    fitting = { ...record, ids: Object.fromEntries(ids) }
  }
  storedUsage.write(fitting)
}

// Counts of this page that aren't stored yet

let known: Map<string, BodyUse> | null = null
const changed = new Set<string>()
const dropped = new Set<string>()
let counts = noCounts

const uses = () => {
  known ??= new Map(Object.entries(storedUsage.read()?.ids ?? {}))
  return known
}

export const touchBodyUsage = (objectId: string, extra: boolean): void => {
  const own = !extra || uses().get(objectId)?.[0] === 1 ? 1 : 0
  uses().set(objectId, [own, Math.floor(Date.now() / 1000)])
  changed.add(objectId)
  dropped.delete(objectId)
  if (uses().size > 2 * keptBodies) known = new Map(mostRecent(uses(), keptBodies))
  scheduleFlush()
}

export const dropBodyUsage = (objectId: string): void => {
  uses().delete(objectId)
  changed.delete(objectId)
  dropped.add(objectId)
  scheduleFlush()
}

interface BodyUsage {
  /** In seconds. */
  readonly used: number
  /** The place among all bodies by last use; 1 for the latest. */
  readonly rank: number
}

export const bodyUsageOf = (objectId: string): BodyUsage | null => {
  const used = uses().get(objectId)?.[1]
  if (used === undefined) return null
  return { used, rank: 1 + [...uses().values()].filter(([, other]) => other > used).length }
}

const daySeconds = 86_400

// From here on a body counts as "stale" or "beyond" in the summary. No body is dropped for it.
const staleSeconds = 3 * daySeconds
const usualRank = 200

/** Counts an opened note by where its body came from: from memory, the device or the server. */
export const countBodyOpen = (
  kind: "memory" | "cached" | "wait",
  usage?: BodyUsage | null,
): void => {
  const raised = new Set<keyof UsageCounts>([kind])
  if (kind === "cached" && !usage) raised.add("unknown")
  if (kind === "cached" && usage) {
    if (Date.now() / 1000 - usage.used > staleSeconds) raised.add("stale").add("either")
    if (usage.rank > usualRank) raised.add("beyond").add("either")
  }
  const before = counts
  counts = countsOf(name => before[name] + (raised.has(name) ? 1 : 0))
  scheduleFlush()
}

// Storing

const flushDelayMs = 15_000
let flushTimer: ReturnType<typeof setTimeout> | undefined

const scheduleFlush = () => {
  flushTimer ??= setTimeout(flushBodyUsage, flushDelayMs)
}

const newRecord = (user: string): BodyUsageRecord => ({
  v: 1,
  user,
  since: Date.now(),
  ids: {},
  n: noCounts,
})

/** Adds only this page's changes to the record, since other tabs write it too. */
export const flushBodyUsage = (): void => {
  clearTimeout(flushTimer)
  flushTimer = undefined
  const user = config?.userId ?? ""
  let record = storedUsage.read()
  if (!record || record.since > Date.now()) record = newRecord(record?.user ?? user)
  if (user && record.user !== user) record = record.user ? newRecord(user) : { ...record, user }
  const ids = new Map(Object.entries(record.ids))
  for (const id of dropped) ids.delete(id)
  for (const id of changed) {
    const use = uses().get(id)
    const other = ids.get(id) ?? [0, 0]
    if (use) ids.set(id, [use[0] || other[0], Math.max(use[1], other[1])])
  }
  const { n } = record
  writeUsage({
    ...record,
    ids: Object.fromEntries(ids),
    n: countsOf(name => n[name] + counts[name]),
  })
  changed.clear()
  dropped.clear()
  counts = noCounts
}

const flushWaiting = (): void => {
  if (flushTimer !== undefined) flushBodyUsage()
}
atPageEnd("leave", flushWaiting, flushWaiting)

// The daily summary

interface BodyUsageConfig {
  readonly userId: string
  /** The kind of client: "web", "ios" and so on. */
  readonly client: string
  /** Whether the device is in a normal state, synced and online. */
  readonly ready: () => boolean
  readonly streams: () => readonly SyncStreamStatus[] | undefined
  readonly isTemplate: (objectId: string) => boolean
}

let config: BodyUsageConfig | null = null
let reporting = false

export const startBodyUsage = (next: BodyUsageConfig): void => {
  config = next
  if (reporting) return
  reporting = true
  flushBodyUsage()
  setTimeout(() => {
    reportBodyUsage()
    setInterval(reportBodyUsage, 3_600_000)
  }, 30_000)
}

/** Bodies that were used this recently stay in the record, whether they are followed or not. */
const recentSeconds = 3600

const reportBodyUsage = (): void => {
  const streams = config?.ready() ? config.streams() : undefined
  if (!config || !streams) return
  flushBodyUsage()
  const record = storedUsage.read()
  const now = Date.now()
  if (!record || now - record.since < dayMs) return
  const subscribed = new Set(followedStreams(streams).map(({ id }) => id))
  const summary = bodyUsageSummary(record, subscribed, now, config)
  const ids = Object.entries(record.ids).filter(
    ([id, [, used]]) => subscribed.has(id) || now / 1000 - used <= recentSeconds,
  )
  writeUsage({ ...record, since: now, ids: Object.fromEntries(ids), n: noCounts })
  diagLine("body-usage", summary)
  void reporter.timed("body usage", "sync.body_usage", async () => {}, summary)
}

const bodyUsageSummary = (
  { ids, n, since }: BodyUsageRecord,
  subscribed: ReadonlySet<string>,
  now: number,
  { isTemplate, client }: Pick<BodyUsageConfig, "isTemplate" | "client">,
) => {
  const plain = [...subscribed].filter(id => !isTemplate(id))
  const used = plain.flatMap(id => (ids[id] ? [ids[id]] : []))
  const usedWithin = (days: number) =>
    used.filter(([, last]) => now / 1000 - last <= days * daySeconds).length
  return {
    subs_total: subscribed.size,
    subs_template: subscribed.size - plain.length,
    subs_unknown: plain.length - used.length,
    subs_own: used.filter(([own]) => own).length,
    subs_extra: used.filter(([own]) => !own).length,
    used_1d: usedWithin(1),
    used_3d: usedWithin(3),
    used_7d: usedWithin(7),
    used_older: used.length - usedWithin(7),
    window_hours: Math.round((now - since) / 360_000) / 10,
    opens_total: n.memory + n.cached + n.wait,
    opens_memory: n.memory,
    opens_cached: n.cached,
    opens_wait: n.wait,
    cached_stale_3d: n.stale,
    cached_beyond_200: n.beyond,
    cached_either: n.either,
    cached_unknown: n.unknown,
    client,
  }
}
