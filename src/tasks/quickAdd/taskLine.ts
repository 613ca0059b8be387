/**
 * Every day, time, repeat and "!1" that the line names is read once, shown before Enter, and leaves the
 * title; directly behind a joining word, before "'s", "的" and "内", and in a span of days, the whole phrase is
 * text; Esc takes the whole line as text.
 */
import { collapseSpace } from "#model/content/contentText.ts"
import { type DateValue, formatDateValue } from "#model/dates/dateValue.ts"
import { addDays, weekdayIndex } from "#model/dates/dayMath.ts"
import {
  taskDateProperty,
  taskDeadlineProperty,
  taskQuadrantProperty,
  taskRelatedProperty,
  taskRepeatProperty,
} from "#model/objects/builtinProperties.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { nextOccurrence, normalizeRepeatRule, type RepeatRule } from "#model/tasks/repeatRules.ts"
import { describeRepeat } from "#model/tasks/repeatText.ts"
import type { TaskQuadrant } from "#model/tasks/taskModel.ts"
import { quadrantLabel, taskDateLabel, taskDueLabel } from "../taskLooks.ts"
import {
  am,
  type Clock,
  days,
  type HalfOfDay,
  halfWithin,
  matchAt,
  partsOfDay,
  pm,
  type Read,
  readRow,
  repeats,
  times,
  toPlainSigns,
} from "./phraseTables.ts"

/** The parts of a typed task that were understood. */
interface TypedTaskParts {
  readonly date?: DateValue
  readonly deadline?: DateValue
  readonly repeat?: RepeatRule
  readonly quadrant?: TaskQuadrant
}

export interface TaskPreviewChip {
  readonly kind: "date" | "time" | "deadline" | "repeat" | "quadrant"
  readonly label: string
}

/** A phrase that was understood, with its place in the text. */
export interface TaskToken {
  readonly start: number
  readonly end: number
  readonly kind: TaskPreviewChip["kind"]
}

interface TaskQuickParse extends TypedTaskParts {
  readonly title: string
  readonly tokens: readonly TaskToken[]
}

interface Span {
  readonly start: Clock
  readonly end?: Clock
}

/** Minutes since the day began, which can be on the next day: "tonight at 12". */
const minutesOf = ({ hour, minute, half }: Clock, other: HalfOfDay = hour => hour): number =>
  (half ?? other)(hour) * 60 + minute

const momentOf = (day: string, minutes: number) => {
  const [hour, minute] = [Math.floor(minutes / 60) % 24, minutes % 60]
  const time = [hour, minute].map(part => String(part).padStart(2, "0")).join(":")
  return { day: addDays(day, minutes < 24 * 60 ? 0 : 1), time }
}

const lengthAt = (pattern: RegExp, text: string, at: number): number =>
  matchAt(pattern, text, at)?.[0].length ?? 0

const readClock = (text: string, at: number): Read<Clock> | null => {
  const part = readRow(partsOfDay, text, at)
  const clock = readRow(times, text, part ? part.end + lengthAt(/\s?/y, text, part.end) : at)
  return part && clock ? { ...clock, value: { half: part.value, ...clock.value } } : clock
}

/** Leads from the first time or day of a span to the last one. */
const spanLink = /\s*(?:[-–~到至]|(?:to|until)\s)\s*/iy

/** Reads a time, or a span if a second and later one follows. */
const readTime = (text: string, at: number): Read<Span> | null => {
  const first = readClock(text, at)
  if (!first) return null
  const start = first.value
  const link = lengthAt(spanLink, text, first.end)
  const last = link ? readClock(text, first.end + link) : null
  if (last && !last.isWeak) {
    // "下午3点到5点" and "12:30-1:30"
    const half = start.half ?? (start.hour === 12 ? pm : undefined)
    const end = { ...(half && { half }), ...last.value }
    // "3-5pm", but "11-1pm"
    const halves = last.value.half === pm ? [pm, am] : []
    const starts = [...halves.map(half => ({ half, ...start })), start]
    const fitting = starts.find(each => minutesOf(each) < minutesOf(end))
    if (fitting) return { ...last, value: { start: fitting, end } }
  }
  return first.isWeak ? null : { ...first, value: { start } }
}

/** What was read, each at most once. */
interface Found {
  readonly repeat?: RepeatRule
  readonly time?: Span
  /** A part of the day that stands apart from its hour. */
  readonly part?: HalfOfDay
  /** In a deadline with an hour, the day on which the hour is planned. */
  readonly date?: string
  readonly deadline?: string
  readonly quadrant?: TaskQuadrant
}

interface Token extends Omit<TaskToken, "kind"> {
  readonly kind: keyof Found
}

const readPiece = (text: string, at: number, today: string, locale?: string) => {
  const as = <Value>(kind: keyof Found, read: Read<Value> | null) =>
    read && { ...read, kind, value: { [kind]: read.value } as Found }
  return (
    as("repeat", readRow(repeats, text, at)) ??
    as("time", readTime(text, at)) ??
    as("part", readRow(partsOfDay, text, at)) ??
    as("date", readRow(days, text, at, today, locale))
  )
}

/** Words that lead to a phrase and leave the title with it. */
const leads =
  /(?:due(?:\s+(?:by|on))?|by|before|on|at|around|from)\s+|@\s*|截止(?:到|日期|时间)?:?\s*|[在从]/iy

/** Those that make a day a deadline. */
const dueLead = /^(?:due|by|before|截止)/i

/** A dash or slash joins words, too: "sun-dried", "Mon/Wed". */
const behindJoiningWord =
  /(?<=\b(?:to|for|until|since|about|of|the)\s+|[到至是]|\p{Script=Latin}[-–/])/iuy
const beforeOwned = /(?=['’]s\b|[的内]|[-–/]\p{Script=Latin})/iuy

/** A phrase that is only text has nothing but its end. */
interface Phrase {
  readonly found: Found
  readonly tokens: readonly Token[]
  readonly end: number
}

/** Reads a day, an hour and a repeat that stand beside each other, in any order. */
const readPhrase = (text: string, start: number, today: string, locale?: string): Phrase | null => {
  const tokens: Token[] = []
  let found: Found = {}
  let end = start
  const firstLead = matchAt(leads, text, start)?.[0] ?? ""
  let isWeak = !/^(?:on|by|due|在|截止)/i.test(firstLead)
  for (;;) {
    const from = end + (tokens.length ? lengthAt(/[\s,]*/y, text, end) : 0)
    const lead = matchAt(leads, text, from)?.[0] ?? ""
    const piece = readPiece(text, from + lead.length, today, locale)
    if (!piece) break
    const { kind, value } = piece
    // In "tomorrow, due Friday" the deadline is a phrase of its own.
    if (tokens.length && kind === "date" && dueLead.test(lead)) break
    if (kind in found) {
      // "Friday, March 13" is one day, but "Friday 9-10" isn't.
      const isSameDay = value.date && weekdayIndex(value.date) === weekdayIndex(found.date!)
      if (!isSameDay || piece.isWeak) break
      found = { ...found, date: [found.date!, value.date!].sort()[1]! }
    } else found = { ...found, ...value }
    isWeak &&= piece.isWeak
    tokens.push({ start: from, end: piece.end, kind })
    end = piece.end
  }
  if (!tokens.length) return null
  const { date, ...others } = found
  // "Due 3pm" names no day: "due" stays in the title.
  if (!date && /^(?:due|截止)/i.test(firstLead)) return null
  const behind = lengthAt(date ? /[之以]?前|\s前(?=\s|$)|截止/y : /[之以]?前/y, text, end)
  end += behind
  tokens.push({ ...tokens.pop()!, end })
  const link = date && !found.time ? lengthAt(spanLink, text, end) : 0
  const lastDay = link ? readRow(days, text, end + link, today, locale) : null
  const isOwned = lastDay || matchAt(beforeOwned, text, end)
  if (isWeak || isOwned || matchAt(behindJoiningWord, text, start)) {
    return { found: {}, tokens: [], end: lastDay?.end ?? end }
  }
  if (!date || (!behind && !dueLead.test(firstLead))) return { found, tokens, end }
  return {
    found: { ...others, deadline: date, ...(found.time && { date }) },
    tokens: tokens.map(token => (token.kind === "date" ? { ...token, kind: "deadline" } : token)),
    end,
  }
}

const readQuadrant = (text: string, at: number): Phrase | null => {
  const match = matchAt(/!([1-4])(?!\d)/y, text, at)
  const end = at + 2
  const found = { quadrant: `q${match?.[1]}` as TaskQuadrant }
  return match && { found, tokens: [{ start: at, end, kind: "quadrant" }], end }
}

/** The first day of a task whose text only says how it repeats. */
const firstDay = (written: RepeatRule, today: string): string => {
  // Read as it will be stored, since the user may have typed "every 0 weeks".
  const rule = normalizeRepeatRule(written)
  const followsCalendar = rule?.basis === "calendar" && (rule.weekdays || rule.monthDay)
  if (!followsCalendar) return today
  // "Every second Tuesday" begins on the next Tuesday.
  const isOneDay = rule.monthDay || rule.weekdays?.length === 1
  return nextOccurrence(isOneDay ? { ...rule, every: 1 } : rule, addDays(today, -1))
}

const chineseSign = /[\p{Script=Han}\u3000-\u303f\uff00-\uff5e]/u

/** Joins what stood before and behind a phrase, without the blanks and marks that set the phrase apart. */
const joinTitle = (before: string, after: string): string => {
  const [left, right] = [before.trimEnd(), after.trimStart()]
  if (/^[!?.,:;)]/.test(toPlainSigns(right))) return left.replace(/[,:;，、：；]$/, "") + right
  const isChinese = [left.slice(-1), right.charAt(0)].every(sign => chineseSign.test(sign))
  return `${left}${isChinese ? "" : " "}${right}`
}

const titleWithout = (text: string, tokens: readonly TaskToken[]): string => {
  if (!tokens.length) return collapseSpace(text)
  const title = [0, ...tokens.map(({ end }) => end)]
    .map((start, index) => text.slice(start, tokens[index]?.start))
    .filter(piece => /[^\s,，、]/.test(piece))
    .reduce(joinTitle, "")
  return collapseSpace(title.replace(/[(（][)）]/g, "")).replace(
    /^(?:[,:;，：；、]|[-–—]\s)\s*|(?:[\s,:，、：]+|\s[-–—])$/g,
    "",
  )
}

/** An address, a word or a number: no phrase begins within one. */
const word =
  /https?:\/\/\S+|第?(?:(?:[\p{Script=Latin}\d]|\.(?=[\p{Script=Latin}\d])|(?<=\d)-(?=\d))+|[一二两三四五六七八九十]+)|./suy

/**
 * Reads a typed task from left to right. With `literal`, the whole line is the title. The locale
 * is that of the device, unless another one is given.
 */
export const parseTaskInput = (
  typed: string,
  today: string,
  literal = false,
  locale?: string,
): TaskQuickParse => {
  if (literal) return { title: typed.trim(), tokens: [] }
  const text = toPlainSigns(typed)
  const tokens: Token[] = []
  let found: Found = {}
  for (let at = 0; at < text.length; ) {
    const phrase = readPhrase(text, at, today, locale) ?? readQuadrant(text, at)
    at = phrase?.end ?? at + lengthAt(word, text, at)
    if (!phrase) continue
    // Of several days or times, the first counts.
    const isNew = Object.keys(phrase.found).every(kind => kind === "part" || !(kind in found))
    if (!isNew) continue
    tokens.push(...phrase.tokens.filter(({ kind }) => !(kind in found)))
    found = { ...phrase.found, ...found }
  }
  const { time, repeat, deadline, quadrant } = found
  const isHalfOpen = time && !time.start.half
  const understood = tokens.flatMap(({ kind, ...place }): TaskToken[] =>
    kind !== "part" ? [{ ...place, kind }] : isHalfOpen ? [{ ...place, kind: "time" }] : [],
  )
  const day = found.date ?? (repeat && firstDay(repeat, today)) ?? (time && today)
  const named = tokens
    .filter(({ kind }) => kind !== "time")
    .map(({ start, end }) => text.slice(start, end))
  const half = found.part ?? halfWithin(named.join())
  const start = time && momentOf(day!, minutesOf(time.start, half))
  const end = time?.end && momentOf(day!, minutesOf(time.end, half))
  return {
    title: titleWithout(typed, understood),
    ...(day && { date: { day, ...start, ...(end && { endDay: end.day, endTime: end.time }) } }),
    ...(deadline && { deadline: { day: deadline } }),
    ...(repeat && { repeat }),
    ...(quadrant && { quadrant }),
    tokens: understood,
  }
}

/** The properties of the new task. Typed ones win over the defaults. */
export const taskPropertiesFromParse = (
  { date, deadline, quadrant, repeat }: TaskQuickParse,
  contexts: readonly string[] = [],
  defaults: ObjectProperties = {},
): ObjectProperties => {
  const { [taskDateProperty.id]: _today, ...undated } = defaults
  return {
    // A task that only has to be done by some day isn't planned for today.
    ...(deadline ? undated : defaults),
    ...(date && { [taskDateProperty.id]: formatDateValue(date) }),
    ...(deadline && { [taskDeadlineProperty.id]: formatDateValue(deadline) }),
    ...(quadrant && { [taskQuadrantProperty.id]: [quadrant] }),
    ...(repeat && { [taskRepeatProperty.id]: repeat }),
    ...(contexts.length > 0 && { [taskRelatedProperty.id]: contexts }),
  }
}

/** The phrases that were understood, in words and in the order in which they are shown. */
export const taskPreviewChips = (
  { date, deadline, repeat, quadrant }: TypedTaskParts,
  today: string,
): TaskPreviewChip[] => {
  const chips: TaskPreviewChip[] = []
  if (date) chips.push({ kind: date.time ? "time" : "date", label: taskDateLabel(date, today) })
  if (deadline) chips.push({ kind: "deadline", label: taskDueLabel(deadline, today) })
  if (repeat) chips.push({ kind: "repeat", label: describeRepeat(repeat, date?.day ?? today) })
  if (quadrant) chips.push({ kind: "quadrant", label: quadrantLabel(quadrant) })
  return chips
}
