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
import {
  matchAt,
  readDay,
  readDayRange,
  readRepeat,
  readTime,
  type TimeSpan,
  toPlainSigns,
} from "./taskPhrases.ts"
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

const deadlinePrefix = /截止(?:到|日期|时间)?\s*|(?:due|before)\s+/iy

/** "周五前交", but not "周五前往北京". */
const deadlineSuffix = /之前|以前|前(?![往台端去面后期夕天])/y

/** "10点前到公司": the hour is what is said. */
const timeSuffix = /之[前后]|以[前后]|前(?![往台端去面后期夕天])|后(?![面台天续勤])/y

/** They go with the phrase. "Log on tomorrow" keeps its "on". */
const datePrefix = /在|(?:by|from)\s+|on\s+(?=\d|(?:next |this )?(?:[a-z]{3}|[a-z]+(?<!to)day)\b)/iy
const timePrefix = /(?:at|by|from)\s+/iy

/** "Move the meeting to Friday" and "改到周五": without the day nothing would be said. */
const needsWhatFollows =
  /(?:[到至从]|\b(?:for|to|until|till|since|after|about|of)\s+(?:(?:next|this|every)\s+)?)$/i

/** "Tomorrow morning" is the day, where the morning isn't a part of the title. */
const partOfDay = /\s+(?:morning|afternoon|evening|night)\b/iy

/** What stands in quotation marks is a name. */
const quotation = /《[^》]*》|〈[^〉]*〉|「[^」]*」|『[^』]*』|“[^”]*”|"[^"]*"/y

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
  title = collapseSpace(title + text.slice(at))
  // What set the phrases apart from the title: "明天，开会" and "due friday: send the invoice".
  return tokens.length > 0 ? title.replace(/^[,:;，：；、]\s*|\s*[,，、]$/g, "") : title
}

type Found = { -readonly [Part in keyof TypedTaskParts]: TypedTaskParts[Part] } & {
  time?: TimeSpan
}

/** What stands behind all phrases that follow each other from the place on. */
const textBehind = (text: string, from: number, today: string): string => {
  let at = from
  for (;;) {
    const start = at + matchAt(/\s*/y, text, at)![0].length
    const phrase =
      readRepeat(text, start) ??
      readDay(text, start + partLength(deadlinePrefix, text, start), today) ??
      readTime(text, start + partLength(timePrefix, text, start)) ??
      readQuadrant(text, start)
    if (!phrase) return text.slice(at)
    at = phrase.end
  }
}

/** "Tomorrow's slides" and "明天的演讲" are names. */
const ownsWhatFollows = (text: string, from: number, today: string): boolean =>
  /^(?:['’]s\b|的)/.test(textBehind(text, from, today))

const partLength = (part: RegExp, text: string, at: number): number =>
  matchAt(part, text, at)?.[0].length ?? 0

const readQuadrant = (text: string, at: number): { value: TaskQuadrant; end: number } | null => {
  const match = matchAt(/[!！]([1-4])(?!\d)/y, text, at)
  return match && { value: `q${match[1]}` as TaskQuadrant, end: at + match[0].length }
}

/** Reads the phrase that begins at the place, unless there has been one of its kind. */
const readPhrase = (
  text: string,
  at: number,
  today: string,
  found: Found,
  titleBefore: () => string,
): Omit<TaskToken, "start"> | null => {
  if (isWordStart(text, at) && !needsWhatFollows.test(text.slice(0, at))) {
    const placeFrom = (start: number) => (end: number) => {
      const behind = textBehind(text, end, today)
      const isLast = !behind.trim() || behind.length < text.length - end
      return { before: titleBefore(), prefix: text.slice(at, start), isLast }
    }
    const isName = (end: number) => ownsWhatFollows(text, end, today)
    const repeat = found.repeat ? null : readRepeat(text, at, placeFrom(at))
    if (repeat && !isName(repeat.end)) {
      found.repeat = repeat.value
      return { end: repeat.end, kind: "repeat" }
    }
    const deadlineAt = at + partLength(deadlinePrefix, text, at)
    const dayAt = deadlineAt > at ? deadlineAt : at + partLength(datePrefix, text, at)
    const day = readDay(text, dayAt, today, placeFrom(dayAt))
    const hours = day ? partLength(partOfDay, text, day.end) : 0
    const place = day && hours > 0 ? placeFrom(dayAt)(day.end + hours) : null
    // "Watch Monday Night Football"
    const isPartOfName = place !== null && place.before !== "" && !place.isLast
    if (day && !isPartOfName && !isName(day.end)) {
      const dayEnd = day.end + (place?.isLast ? hours : 0)
      const end = dayEnd + partLength(deadlineSuffix, text, dayEnd)
      const kind = deadlineAt > at || end > dayEnd ? "deadline" : "date"
      if (!found[kind]) {
        found[kind] = { day: day.value }
        return { end, kind }
      }
    }
    const time = found.time ? null : readTime(text, at + partLength(timePrefix, text, at))
    if (time && !isName(time.end)) {
      found.time = time.value
      return { end: time.end + partLength(timeSuffix, text, time.end), kind: "time" }
    }
  }
  const quadrant = found.quadrant ? null : readQuadrant(text, at)
  if (!quadrant) return null
  found.quadrant = quadrant.value
  return { end: quadrant.end, kind: "quadrant" }
}

/**
 * Goes through the text once from left to right. Of each kind the first phrase counts, and a second
 * one stays in the title. With `literal` all of the text is the title.
 */
export const parseTaskInput = (text: string, today: string, literal = false): TaskQuickParse => {
  if (literal) return { title: text.trim(), tokens: [] }
  const tokens: TaskToken[] = []
  const found: Found = {}
  const plain = toPlainSigns(text)
  for (let at = 0; at < text.length; ) {
    const quoted = matchAt(quotation, text, at)
    const range = quoted
      ? at + quoted[0].length
      : isWordStart(plain, at)
        ? readDayRange(plain, at, today)
        : null
    const before = () => titleWithout(text.slice(0, at), tokens)
    const phrase = range ? null : readPhrase(plain, at, today, found, before)
    if (phrase) tokens.push({ start: at, ...phrase })
    at = range ?? phrase?.end ?? at + 1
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
