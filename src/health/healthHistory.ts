/** One score for each day, kept for the curve and for all devices. */
import { sharedSetting } from "#data/prefs/sharedSetting.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { translate } from "#model/i18n/translate.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { healthItemNames, healthItems, toTenth } from "./healthConfig.ts"
import type { HealthSnapshot } from "./healthReport.ts"

type History = readonly HealthSnapshot[]

const keptDays = 400

/**
 * Both ends are allowed. NaN fails the comparisons and is refused.
 */
const isBetween = (value: unknown, most: number): value is number =>
  typeof value === "number" && value >= 0 && value <= most

/**
 * An entry needs a valid value for each present item, whatever its version. Points above an item's
 * weight make the whole entry invalid.
 */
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
  // A later entry replaces an earlier one with the same date, so a new snapshot has to come last
  // in the list to win.
  const byDate = new Map(entries.filter(isSnapshot).map(entry => [entry.date, entry]))
  // Sorting comes before the cut, so that the oldest days are the ones to go when there are more
  // than 400. Readers of the history rely on the ascending order.
  return [...byDate.values()].sort((a, b) => (a.date < b.date ? -1 : 1)).slice(-keptDays)
}

export const parseHealthHistory = (text: string | null): History => {
  // Stored text that holds something other than an array gives an empty history.
  const stored = parseJsonText(text)
  return Array.isArray(stored) ? clean(stored) : []
}

export const healthHistory = sharedSetting({
  key: "healthHistory",
  scope: "space",
  parse: parseHealthHistory,
  onFailure: () => showErrorToast(translate("healthCheck.saveFailed")),
})

/** Takes the place of what the day had before. */
export const appendHealthSnapshot = (snapshot: HealthSnapshot): Promise<void> =>
  healthHistory.set(clean([...healthHistory.get(), snapshot]))

/**
 * The last match is the nearest day only because the history is sorted by date.
 */
export const snapshotOnOrBefore = (history: History, date: string): HealthSnapshot | undefined =>
  history.findLast(snapshot => snapshot.date <= date)

/** Undefined when there is nothing to compare with. */
export const snapshotDelta = (
  snapshot: HealthSnapshot,
  other: HealthSnapshot | undefined,
): number | undefined =>
  other?.version === snapshot.version ? toTenth(snapshot.total - other.total) : undefined
