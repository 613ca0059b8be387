/** What the score is made of, and the stored scores of each day. */
import { sharedSetting } from "#data/prefs/sharedSetting.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { translate } from "#model/i18n/translate.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"

// The items of the score, with their points and what earns all of them

interface ItemRule {
  /** "share" rates how well notes are connected, and the others how many there are. */
  readonly kind: "log" | "linear" | "share"
  readonly weight: number
  /** The number or the share that earns all points. */
  readonly full: number
}

export const healthItems = {
  accumulation: { kind: "log", weight: 20, full: 3000 },
  journal: { kind: "linear", weight: 15, full: 20 },
  links: { kind: "log", weight: 10, full: 3000 },
  tags: { kind: "log", weight: 5, full: 50 },
  connected: { kind: "share", weight: 15, full: 0.8 },
  solid: { kind: "share", weight: 12, full: 0.5 },
  classified: { kind: "share", weight: 10, full: 0.5 },
  reachable: { kind: "share", weight: 8, full: 0.25 },
  reciprocal: { kind: "share", weight: 5, full: 0.2 },
} as const satisfies Readonly<Record<string, ItemRule>>

export type HealthItem = keyof typeof healthItems

export const healthItemNames = Object.keys(healthItems) as readonly HealthItem[]

export type StructureItem = {
  [Name in HealthItem]: (typeof healthItems)[Name]["kind"] extends "share" ? Name : never
}[HealthItem]

export type ScaleItem = Exclude<HealthItem, StructureItem>

export const isStructure = (name: HealthItem): name is StructureItem =>
  healthItems[name].kind === "share"

export const structureItems = healthItemNames.filter(isStructure)

export const scaleItems = healthItemNames.filter(name => !isStructure(name))

/** Must change with the rules, as scores of different versions can't be compared. */
export const healthVersion = 2

const gradeThresholds = [30, 50, 70, 85]

/** The grade from 1 to 5. */
export const healthGrade = (score: number): number =>
  1 + gradeThresholds.filter(threshold => Math.round(score) >= threshold).length

/** With fewer notes than this, shares mean little and earn fewer points. */
export const discountNotes = 20
export const journalWindowDays = 30

export const toTenth = (value: number): number =>
  Number.isFinite(value) ? Math.round(value * 10) / 10 : 0

export interface HealthSnapshot {
  readonly date: string
  readonly version: number
  readonly total: number
  readonly items: Readonly<Record<HealthItem, number>>
}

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

export const healthHistory = sharedSetting({
  key: "healthHistory",
  scope: "space",
  parse: parseHealthHistory,
  onFailure: () => showErrorToast(translate("healthCheck.saveFailed")),
})

/** Replaces an earlier score of the same day. */
export const appendHealthSnapshot = (snapshot: HealthSnapshot): Promise<void> =>
  healthHistory.set(clean([...healthHistory.get(), snapshot]))

export const snapshotOnOrBefore = (history: History, date: string): HealthSnapshot | undefined =>
  history.findLast(snapshot => snapshot.date <= date)

/** Undefined if there is no comparable score. */
export const snapshotDelta = (
  snapshot: HealthSnapshot,
  other: HealthSnapshot | undefined,
): number | undefined =>
  other?.version === snapshot.version ? toTenth(snapshot.total - other.total) : undefined
