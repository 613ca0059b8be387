/** Natural-language input of a task: one line with its title and, among it, when it is to be done. */
import { collapseSpace } from "#model/content/contentText.ts"
import { formatDateValue } from "#model/dates/dateValue.ts"
import { addDays } from "#model/dates/dayMath.ts"
import {
  taskDateProperty,
  taskDeadlineProperty,
  taskQuadrantProperty,
  taskRelatedProperty,
  taskRepeatProperty,
} from "#model/objects/builtinProperties.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { nextOccurrence, normalizeRepeatRule, type RepeatRule } from "#model/tasks/repeatRules.ts"
import type { TaskQuadrant } from "#model/tasks/taskModel.ts"
import { matchAt, readDay, readRepeat, readTime, type TimeSpan } from "./taskPhrases.ts"
import type { TaskPreviewChip, TypedTaskParts } from "./taskPreviewChips.ts"

/** A phrase that was understood, as a range of the text. */
export interface TaskToken {
  readonly start: number
  readonly end: number
  readonly kind: TaskPreviewChip["kind"]
}

interface TaskQuickParse extends TypedTaskParts {
  readonly title: string
  readonly tokens: readonly TaskToken[]
}

const deadlinePrefix = /截止(?:到|日期|时间)?\s*|due\s+/iy

/** They go with the phrase. "Log on tomorrow" keeps its "on", and so does "work on monthly report". */
const datePrefix = /(?:by|from)\s+|on\s+(?=\d|(?:next )?(?:[a-z]{3}|[a-z]+(?<!to)day)\b)/iy
const timePrefix = /(?:at|by|from)\s+/iy

/** Chinese characters, blanks and punctuation all separate words. */
const isWordStart = (text: string, at: number): boolean =>
  at === 0 || !/[a-z\d]/i.test(text.charAt(at - 1))

/** On which day a task is due first that says only how it repeats. */
const firstDay = (written: RepeatRule, today: string): string => {
  // As it will be read back: somebody may have typed "every 0 weeks".
  const rule = normalizeRepeatRule(written)
  const followsCalendar = rule?.basis === "calendar" && (rule.weekdays || rule.monthDay)
  return followsCalendar ? nextOccurrence(rule, addDays(today, -1)) : today
}

const titleWithout = (text: string, tokens: readonly TaskToken[]): string => {
  let title = ""
  let at = 0
  for (const { start, end } of tokens) {
    title += `${text.slice(at, start)} `
    at = end
  }
  return collapseSpace(title + text.slice(at))
}

type Found = { -readonly [Part in keyof TypedTaskParts]: TypedTaskParts[Part] } & {
  time?: TimeSpan
}

/** Reads the phrase that begins at the place, unless there has been one of its kind. */
const readPhrase = (
  text: string,
  at: number,
  today: string,
  found: Found,
): Omit<TaskToken, "start"> | null => {
  if (isWordStart(text, at)) {
    const repeat = found.repeat ? null : readRepeat(text, at)
    if (repeat) {
      found.repeat = repeat.value
      return { end: repeat.end, kind: "repeat" }
    }
    const after = (prefix: RegExp) => at + (matchAt(prefix, text, at)?.[0].length ?? 0)
    const deadlineAt = after(deadlinePrefix)
    const kind = deadlineAt > at ? "deadline" : "date"
    const dayAt = deadlineAt > at ? deadlineAt : after(datePrefix)
    const day = found[kind] ? null : readDay(text, dayAt, today)
    if (day) {
      found[kind] = { day: day.value }
      return { end: day.end, kind }
    }
    const time = found.time ? null : readTime(text, after(timePrefix))
    if (time) {
      found.time = time.value
      return { end: time.end, kind: "time" }
    }
  }
  const quadrant = found.quadrant ? null : matchAt(/[!！]([1-4])(?!\d)/y, text, at)
  if (!quadrant) return null
  found.quadrant = `q${quadrant[1]}` as TaskQuadrant
  return { end: at + quadrant[0].length, kind: "quadrant" }
}

/**
 * Goes through the text once from left to right. Of each kind the first phrase counts, and a second
 * one stays in the title. With `literal` all of the text is the title.
 */
export const parseTaskInput = (text: string, today: string, literal = false): TaskQuickParse => {
  if (literal) return { title: text.trim(), tokens: [] }
  const tokens: TaskToken[] = []
  const found: Found = {}
  for (let at = 0; at < text.length; ) {
    const phrase = readPhrase(text, at, today, found)
    if (phrase) tokens.push({ start: at, ...phrase })
    at = phrase?.end ?? at + 1
  }
  const { time: span, ...parts } = found
  const day = parts.date?.day ?? (parts.repeat && firstDay(parts.repeat, today)) ?? (span && today)
  const date = day && { day, ...span, ...(span?.endTime && { endDay: day }) }
  return { title: titleWithout(text, tokens), ...parts, ...(date && { date }), tokens }
}

/** What was typed stands above the defaults. */
export const taskPropertiesFromParse = (
  { date, deadline, quadrant, repeat }: TaskQuickParse,
  contexts: readonly string[] = [],
  defaults: ObjectProperties = {},
): ObjectProperties => ({
  ...defaults,
  ...(date && { [taskDateProperty.id]: formatDateValue(date) }),
  ...(deadline && { [taskDeadlineProperty.id]: formatDateValue(deadline) }),
  ...(quadrant && { [taskQuadrantProperty.id]: [quadrant] }),
  ...(repeat && { [taskRepeatProperty.id]: repeat }),
  ...(contexts.length > 0 && { [taskRelatedProperty.id]: contexts }),
})
