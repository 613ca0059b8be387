/** Reads guides and the user's progress in them from stored rows. Incomplete rows are skipped. */

import { defaultLanguage, type Language } from "#model/i18n/languages.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { isoToMs } from "./rowMappers.ts"
import { isSettingsSection, type SettingsSection } from "./settingsSectionIds.ts"

export interface GuideModalTexts {
  readonly size: "large" | "default"
  readonly title: string
  readonly body: string
  readonly cta: string
  readonly skip?: string
}

interface GuideEntry {
  /**
   * `auto`: offered once after the start. `whatsNew`: offered in the sidebar. Other guides aren't offered.
   */
  readonly trigger: string
  readonly label?: string
  readonly tooltip?: string
  /** False if the guide may be offered within a day after another one was seen. */
  readonly throttle?: boolean
  readonly modal?: GuideModalTexts
}

/** The page that opens when a guide is started. */
export type GuideLanding =
  | { readonly kind: "doc"; readonly title?: string }
  | { readonly kind: "route"; readonly path: string; readonly anchor?: string }
  | { readonly kind: "settings"; readonly section: SettingsSection; readonly anchor?: string }
  | { readonly kind: "url"; readonly href: string }
  | { readonly kind: "none" }

/** A thing for the user to do. The step is done when the application sends the event `on`. */
export interface GuideStep {
  readonly id: string
  readonly on: string
  /** Values that the event's payload must have. */
  readonly where?: Readonly<Record<string, unknown>>
  readonly optional?: true
}

export interface Guide {
  readonly id: string
  readonly name: string
  readonly entry: GuideEntry
  readonly landing: GuideLanding
  readonly steps: readonly GuideStep[]
  readonly priority: number
  /** Epoch milliseconds, like all times here. */
  readonly startsAt: number
  readonly endsAt: number | null
  readonly sort: number
}

/** When each step was done, as ISO text. */
export type StepTimes = ReadonlyMap<string, string>

export interface UserGuideState {
  /** The id of the stored row. */
  readonly id: string
  readonly guideId: string
  readonly seenAt: number | null
  readonly startedAt: number | null
  readonly dismissedAt: number | null
  /** Written by the server, as is `objectId`, the id of the guide's note. */
  readonly completedAt: number | null
  readonly steps: StepTimes
  readonly objectId: string | null
  readonly version: number
}

export type StoredRow = Readonly<Record<string, unknown>>

const jsonOf = (value: unknown): unknown =>
  typeof value === "string" ? parseJsonText(value) : value

const timeOf = (value: unknown): number | null => {
  const ms = typeof value === "string" ? isoToMs(value) : null
  return Number.isNaN(ms) ? null : ms
}

const textOf = (value: unknown): string | undefined =>
  typeof value === "string" && value !== "" ? value : undefined

const numberOf = (value: unknown): number => (typeof value === "number" ? value : 0)

/** Picks the fields that hold a text. */
const textsOf = <Name extends string>(
  record: StoredRow,
  names: readonly Name[],
): { [Field in Name]?: string } =>
  Object.fromEntries(
    names.flatMap(name => (textOf(record[name]) ? [[name, record[name]]] : [])),
  ) as { [Field in Name]?: string }

// Guides

const parseModal = (value: unknown): GuideModalTexts | undefined => {
  if (!isRecord(value)) return undefined
  const { title, cta, skip } = textsOf(value, ["title", "cta", "skip"])
  if (!title || !cta) return undefined
  return {
    size: value.size === "large" ? "large" : "default",
    title,
    body: textOf(value.body) ?? "",
    cta,
    ...(skip && { skip }),
  }
}

const parseEntry = (value: unknown): GuideEntry | null => {
  if (!isRecord(value)) return null
  const { trigger, ...texts } = textsOf(value, ["trigger", "label", "tooltip"])
  if (!trigger) return null
  const modal = parseModal(value.modal)
  return {
    trigger,
    ...texts,
    ...(typeof value.throttle === "boolean" && { throttle: value.throttle }),
    ...(modal && { modal }),
  }
}

const parseGuideLanding = (value: unknown): GuideLanding | null => {
  if (!isRecord(value)) return null
  const { title, path, href, anchor } = textsOf(value, ["title", "path", "href", "anchor"])
  const at = anchor ? { anchor } : {}
  switch (value.kind) {
    case "doc":
      return { kind: "doc", ...(title && { title }) }
    case "route":
      return path ? { kind: "route", path, ...at } : null
    case "settings":
      return isSettingsSection(value.section)
        ? { kind: "settings", section: value.section, ...at }
        : null
    case "url":
      return href ? { kind: "url", href } : null
    case "none":
      return { kind: "none" }
    default:
      return null
  }
}

const parseSteps = (value: unknown): readonly GuideStep[] =>
  (Array.isArray(value) ? value : []).filter(isRecord).flatMap(step => {
    const { id, on } = textsOf(step, ["id", "on"])
    if (!id || !on) return []
    const { where, optional } = step
    return {
      id,
      on,
      ...(isRecord(where) && { where }),
      ...(optional === true && { optional: true as const }),
    }
  })

/** The entry with its texts in this language, if it has them. */
const entryIn = (entry: unknown, language: Language): unknown => {
  const texts = isRecord(entry) && isRecord(entry.languages) && entry.languages[language]
  return isRecord(entry) && isRecord(texts) ? { ...entry, ...texts } : entry
}

export const parseGuides = (
  rows: readonly StoredRow[],
  language: Language = defaultLanguage,
): readonly Guide[] =>
  rows
    .flatMap((row): Guide[] => {
      const id = String(row.id)
      const stored = entryIn(jsonOf(row.entry), language)
      const name = textOf(isRecord(stored) ? stored.name : null) ?? row.name
      const entry = parseEntry(stored)
      const landing = parseGuideLanding(jsonOf(row.landing))
      const startsAt = timeOf(row.starts_at)
      if (!entry || !landing || startsAt === null) return []
      return [
        {
          id,
          name: typeof name === "string" ? name : id,
          entry,
          landing,
          steps: parseSteps(jsonOf(row.steps)),
          priority: numberOf(row.priority),
          startsAt,
          endsAt: timeOf(row.ends_at),
          sort: numberOf(row.sort),
        },
      ]
    })
    .sort((a, b) => a.sort - b.sort)

// Progress

const parseStepTimes = (value: unknown): StepTimes =>
  new Map(
    Object.entries(isRecord(value) ? value : {}).filter(
      (entry): entry is [string, string] => timeOf(entry[1]) !== null,
    ),
  )

const parseState = (row: StoredRow): UserGuideState => ({
  id: String(row.id),
  guideId: String(row.guide_id),
  seenAt: timeOf(row.seen_at),
  startedAt: timeOf(row.started_at),
  dismissedAt: timeOf(row.dismissed_at),
  completedAt: timeOf(row.completed_at),
  steps: parseStepTimes(jsonOf(row.steps)),
  objectId: textOf(row.object_id) ?? null,
  version: numberOf(row.version),
})

const earlier = (a: number | null, b: number | null): number | null =>
  a === null || b === null ? (a ?? b) : Math.min(a, b)

/** A step keeps the time at which it was first done. */
export const mergeStepTimes = (known: StepTimes, added: StepTimes): StepTimes => {
  const merged = new Map(known)
  for (const [id, time] of added) {
    const old = merged.get(id)
    if (old === undefined || isoToMs(time)! < isoToMs(old)!) merged.set(id, time)
  }
  return merged
}

/** Merges the rows of each guide: two devices may each have made one before they synced. */
export const mergeGuideStates = (
  rows: readonly StoredRow[],
): ReadonlyMap<string, UserGuideState> => {
  const states = new Map<string, UserGuideState>()
  for (const state of rows.map(parseState)) {
    const soFar = states.get(state.guideId)
    const winner = soFar && soFar.version >= state.version ? soFar : state
    states.set(
      state.guideId,
      soFar
        ? {
            ...winner,
            seenAt: earlier(soFar.seenAt, state.seenAt),
            startedAt: earlier(soFar.startedAt, state.startedAt),
            dismissedAt: earlier(soFar.dismissedAt, state.dismissedAt),
            completedAt: earlier(soFar.completedAt, state.completedAt),
            steps: mergeStepTimes(soFar.steps, state.steps),
            objectId: winner.objectId ?? soFar.objectId ?? state.objectId,
          }
        : state,
    )
  }
  return states
}
