/** One score for each day, kept for the curve and for all devices. */
import { dataStore } from "#data/store/dataStore.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { healthItemNames, healthItems, toTenth } from "./healthConfig.ts"
import type { HealthSnapshot } from "./healthReport.ts"

type History = readonly HealthSnapshot[]

const keptDays = 400

const isBetween = (value: unknown, most: number): value is number =>
  typeof value === "number" && value >= 0 && value <= most

const isSnapshot = (entry: unknown): entry is HealthSnapshot => {
  if (!isRecord(entry) || !isDayString(entry.date) || !isRecord(entry.items)) return false
  const { version, total, items } = entry
  return (
    Number.isInteger(version) &&
    Number(version) >= 1 &&
    isBetween(total, 100) &&
    healthItemNames.every(name => isBetween(items[name], healthItems[name].weight))
  )
}

const clean = (entries: readonly unknown[]): History => {
  const byDate = new Map(entries.filter(isSnapshot).map(entry => [entry.date, entry]))
  return [...byDate.values()].sort((a, b) => (a.date < b.date ? -1 : 1)).slice(-keptDays)
}

export const parseHealthHistory = (text: string | null): History => {
  const stored = parseJsonText(text)
  return Array.isArray(stored) ? clean(stored) : []
}

export const healthHistoryStore = createStateStore<{
  readonly history: History
  /** False until it was read. */
  readonly ready: boolean
}>({ history: [], ready: false })

const setting = { key: "healthHistory", scope: "space" } as const

export const loadHealthHistory = async (): Promise<void> => {
  const { value } = await dataStore.getSetting(setting)
  healthHistoryStore.setState({ history: parseHealthHistory(value), ready: true })
}

let appending: Promise<unknown> = Promise.resolve()

/** Takes the place of what the day had before. */
export const appendHealthSnapshot = (snapshot: HealthSnapshot): Promise<void> => {
  const append = async () => {
    const { history: before } = healthHistoryStore.getState()
    const history = clean([...before, snapshot])
    await dataStore.setSetting({
      ...setting,
      value: JSON.stringify(history),
      seen: JSON.stringify(before),
    })
    healthHistoryStore.setState({ history })
  }
  const result = appending.then(append, append)
  appending = result
  return result
}

export const snapshotOnOrBefore = (history: History, date: string): HealthSnapshot | undefined =>
  history.findLast(snapshot => snapshot.date <= date)

/** Undefined when there is nothing to compare with. */
export const snapshotDelta = (
  snapshot: HealthSnapshot,
  other: HealthSnapshot | undefined,
): number | undefined =>
  other?.version === snapshot.version ? toTenth(snapshot.total - other.total) : undefined
