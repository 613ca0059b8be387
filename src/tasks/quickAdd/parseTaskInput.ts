/** Reads a task from one line of text: its title, and the words that say when it is to be done. */
import { collapseSpace } from "#model/content/contentText.ts"
import { type DateValue, dayOfNextTime, formatDateValue } from "#model/dates/dateValue.ts"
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
import { describeRepeat } from "#model/tasks/repeatText.ts"
import type { TaskQuadrant } from "#model/tasks/taskModel.ts"
import { quadrantLabel, taskDateLabel, taskDueLabel } from "../taskLooks.ts"
import { readDay, readSeveralDays } from "./dayPhrases.ts"
import { matchAt, type Phrase, toPlainSigns } from "./readPhrases.ts"
import {
  hourOfPart,
  isHalfOpen,
  rangeLink,
  readRepeat,
  readSeveralTimes,
  readTime,
  readUnclearRange,
  type TimeSpan,
  toAfternoon,
} from "./timePhrases.ts"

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

const deadlinePrefix = /截止(?:到|日期|时间)?\s*|(?:due(?:\s+(?:by|on))?|before|by)\s+/iy

/** Makes a day a deadline: "周五前交", but not "周五前往北京". */
const deadlineSuffix = /\s*(?:之前|以前|截止)|\s+前(?=\s|$)|前(?![往台端去面后期夕天任妻男女])/y

/** Words after a time that don't change it, as in "10点前到公司". */
const timeSuffix =
  /左右|多(?!少)|之[前后]|以[前后]|截止|\s?前(?![往台端去面后期夕天])|后(?![面台天续勤])/y

/** Words before a phrase that belong to it. In "log on tomorrow" the "on" stays in the title. */
const datePrefix =
  /在|从(?=[^\s,，。到至]{1,8}(?:开始|起))|(?:starting\s+)?from\s+|starting\s+(?:on\s+)?|on\s+(?!to(?:day|night|morrow))/iy

/** Words after the first day of a series: "从明天开始每天跑步", "下周一起 每天跑步". */
const firstDaySuffix = /(?:(?<=从[^\s,，。]{1,8})(?:开始|起)|(?:开始|起)(?=\s?每))[,，]?/y

const timePrefix = /(?:at|around|by|before|from)\s+|@\s*/iy

/**
 * Words before a day that keep it in the title. Either nothing would be said without the day
 * ("move the meeting to Friday", "改到周五"), or it isn't the day of the task itself ("book a
 * table for Friday", "告诉妈妈周五回家").
 */
const needsWhatFollows = new RegExp(
  [
    "[到至从是]|改在?",
    "\\b(?:for|to|with|until|till|since|after|about|of|is|are)\\s+(?:(?:next|this|every)\\s+)?",
    "\\bevery\\s+(?:other\\s+)?",
    "(?<!every )\\b(?:a|one|two|three|\\d+) weeks? (?:from )?",
    "\\b(?:if|whether)\\s.*",
    "[买看订写听抢给]|(?<![合签续])约|(?<!检)查|准备|整理|[复预]习",
    "(?:告诉|通知|(?<![访顾学])问|提醒(?!我|自己))[^\\s,，。]*",
  ]
    .map(words => `(?:${words})$`)
    .join("|"),
  "i",
)

const partOfDay = /\s*\b(?:morning|afternoon|evening|night)\b/iy

/** Titles that name an hour: "dinner tonight at 7". */
const saysHour =
  /\b(?:at|around|about|by|before|after|until|till) \d|\d o['’]clock|[\d一二两三四五六七八九十]点/i

/** Words after a day that make it part of a name: "tomorrow's slides", "明天的演讲". "明天是妈妈生日" is a sentence. */
const ownsWhatFollows =
  /^(?:['’]s\b|\s+(?:is|next\s+week)\b|是|(?:[早晚]上?|[上中下]午|早晨|傍晚)?的)/

/** Days that aren't read. A time beside such a day isn't meant for today. */
const otherDay = [
  "\\b(?:(?:mon|tues|wednes|thurs|fri|satur|sun|yester|to)days?|tomorrow|['’]s (?:day|eve)|week(?:end|day)?s?|month|christmas(?: eve)?|easter|halloween|thanksgiving|\\d+(?:st|nd|rd|th))\\b",
  "[-–,/&]\\s?(?:mon|tue|wed|thu|fri|sat|sun)\\b",
  "\\bin (?:\\w+ )?(?:day|week|month|year)s?\\b|\\b(?:day|week|month|year)s? (?:from (?:now|today)|later)\\b",
  "周末|工作日|(?:周|星期|礼拜)(?:[1-7]|(?:[、/]?[一二三四五六日天])+)|次日|第二天|隔天|[上下这本]个?[周月]|月[初中底末]|节|除夕|元旦|[今明后昨前]天|[今明][早晚]|[年月]后",
  "\\d[日号]|月\\d{1,2}(?!\\d)|\\d[/.]\\d{4}",
  // The day before the month: "15.1.", "15/1" and "15. Jan".
  "(?<![\\d./])(?:[12]?\\d|3[01])[./](?:[12]?\\d|3[01])\\.?(?!\\d)",
  "\\d\\. ?(?:jan|feb|mar|apr|may|june?|july?|aug|sept?|oct|nov|dec)[a-z]*\\b",
].join("|")
const endsWithOtherDay = new RegExp(`(?:${otherDay})\\s*$`, "i")
const beginsWithOtherDay = new RegExp(
  `^\\s*(?:(?:on|in|the|next|this|last)\\s+)*(?:${otherDay})`,
  "i",
)

/**
 * Texts in quotation marks are names, and web and mail addresses often contain a day. In "今晚12点"
 * the hour belongs to the next day.
 */
const keptWords =
  /(?<=(?:晚[上间]?|[深半]夜|夜[里间])\s?)(?:12|十二)点|《[^》]*》|〈[^〉]*〉|「[^」]*」|『[^』]*』|“[^”]*”|"[^"]*"|(?:https?:\/\/|www\.|[\w.+-]+@(?=[\w-]+\.)|[\w.-]+\.(?:com|cn|org|net|io)\b)[!-~]*/iy

/** The first day of a task whose text only says how it repeats. */
const firstDay = (written: RepeatRule, today: string): string => {
  // Read as it will be stored, since the user may have typed "every 0 weeks".
  const rule = normalizeRepeatRule(written)
  const followsCalendar = rule?.basis === "calendar" && (rule.weekdays || rule.monthDay)
  if (!followsCalendar) return today
  // "Every second Tuesday" begins on the next Tuesday.
  const isOneDay = rule.weekdays?.length === 1
  return nextOccurrence(isOneDay ? { ...rule, every: 1 } : rule, addDays(today, -1))
}

const titleWithout = (text: string, tokens: readonly TaskToken[]): string => {
  if (!tokens.length) return collapseSpace(text)
  const pieces = [0, ...tokens.map(({ end }) => end)].map((start, index) =>
    text.slice(start, tokens[index]?.start),
  )
  // Chinese has no blanks between words: "记得明天带伞".
  const joined = pieces
    .filter(piece => piece.trim())
    .reduce((before, after) => {
      const isChinese = /\p{Script=Han}$/u.test(before) && /^\p{Script=Han}/u.test(after)
      // "家长会，周四，带上成绩单"
      if (/[,，]\s*$/.test(before)) return before + after.replace(/^\s*[,，]/, "")
      // "Buy milk tomorrow!", but "Acheter du lait tomorrow !"
      if (/^[!?.,:;](?:\s|$)/.test(after)) return before.trimEnd() + after
      return `${before}${isChinese ? "" : " "}${after}`
    }, "")
  // Removes punctuation that separated the phrases from the title: "明天，开会", "due friday: send the
  // invoice".
  return collapseSpace(joined.replace(/[(（]\s+[)）]/g, "")).replace(
    /^(?:[,:;，：；、]|[-–—]\s)\s*|(?:[\s,:，、：]+|\s[-–—])$/g,
    "",
  )
}

type Found = { -readonly [Part in keyof TypedTaskParts]: TypedTaskParts[Part] } & {
  time?: TimeSpan
  /** Whether the time leaves open which half of the day is meant, as it does without "am" or "上午". */
  isTimeOpen?: boolean
  /** The hour that stands for a part of the day, such as "tonight". */
  partHour?: string | undefined
  /** The day of a time that follows a deadline. */
  dueDay?: string
  /** Whether several days stay in the title. */
  hasSeveralDays?: boolean
}

/** The state of reading a text from left to right. */
interface Scan {
  /** The text with the signs that the patterns know. */
  readonly text: string
  readonly today: string
  readonly tokens: TaskToken[]
  readonly found: Found
}

/** Two signs of one word: no phrase begins with the second. */
const withinWord = new RegExp(
  [
    // "overdue" and "5周三", but not "给Tom明天打电话" and "302下午3点".
    "^[a-z\\d][\\s!-~]",
    "^\\d[^今明后大下上中早晚凌清傍深半每截]",
    // "版本周五发布" has no "本周五".
    "^[版课成样剧]本",
    // "八九点", "两三天后" and "早晚" are vague.
    "^(?:一[二两]|[二两]三|三[四五]|四五|五六|六七|七八|八九|早晚)",
  ].join("|"),
  "i",
)

/** Whether a word can begin here, as it can right behind a phrase. */
const isWordStart = ({ text, tokens }: Scan, at: number): boolean =>
  (at === (tokens.at(-1)?.end ?? 0) && text.charAt(at) !== " ") ||
  !withinWord.test(text.slice(at - 1, at + 1))

const partLength = (part: RegExp, text: string, at: number): number =>
  matchAt(part, text, at)?.[0].length ?? 0

const readQuadrant = (text: string, at: number): { value: TaskQuadrant; end: number } | null => {
  const match = matchAt(/[!！]([1-4])(?!\d)/y, text, at)
  return match && { value: `q${match[1]}` as TaskQuadrant, end: at + match[0].length }
}

/** The text after all phrases that follow each other from this place on. */
const textBehind = ({ text, today }: Scan, from: number): string => {
  let at = from
  for (;;) {
    const start = at + partLength(/[\s,，]*/y, text, at)
    const prefix = partLength(deadlinePrefix, text, start) || partLength(datePrefix, text, start)
    const phrase =
      readRepeat(text, start) ??
      readDay(text, start + prefix, today) ??
      readTime(text, start + partLength(timePrefix, text, start)) ??
      readQuadrant(text, start)
    if (!phrase) return text.slice(at)
    at = phrase.end
  }
}

const titleBefore = ({ text, tokens }: Scan, at: number): string =>
  titleWithout(text.slice(0, at), tokens)

/** Whether after the day there is nothing, only another phrase, or a new part of the sentence. */
const isLastBefore = (scan: Scan, dayEnd: number): boolean => {
  const end = dayEnd + partLength(partOfDay, scan.text, dayEnd)
  const behind = textBehind(scan, end)
  return (
    behind.length < scan.text.length - end ||
    /^\s*(?:$|[,;:.(]|(?:about|after|and|at|because|before|if|in|re|so|to|with)\b)/.test(behind)
  )
}

/** The end of a name that stays in the title as a whole. Null if none begins here. */
const readName = (scan: Scan, at: number): number | null => {
  const { text, today, found } = scan
  const quoted = partLength(keptWords, text, at)
  if (quoted) return at + quoted
  if (!isWordStart(scan, at)) return null
  const timeAt = at + partLength(timePrefix, text, at)
  if (needsWhatFollows.test(text.slice(0, at))) {
    // Read as a whole, so that "周一" isn't read as a day in "改到下周一".
    const whole = readDay(text, at, today) ?? readTime(text, at)
    if (whole) return whole.end
  }
  const dayAt = at + partLength(datePrefix, text, at)
  const days = readSeveralDays(text, dayAt, today)
  if (days) found.hasSeveralDays = true
  const several = days ?? readSeveralTimes(text, timeAt) ?? readUnclearRange(text, at)
  if (several) return several
  const time = found.date || found.repeat ? null : readTime(text, timeAt)
  const isOfOtherDay =
    time !== null &&
    (endsWithOtherDay.test(titleBefore(scan, at)) ||
      beginsWithOtherDay.test(textBehind(scan, time.end)))
  return isOfOtherDay ? time.end : null
}

type Read = Omit<TaskToken, "start"> | null

const readRepeatPhrase = (scan: Scan, at: number): Read => {
  const { text, found } = scan
  if (found.repeat) return null
  const repeat = readRepeat(text, at, end => ({
    before: titleBefore(scan, at),
    prefix: "",
    isLast: isLastBefore(scan, end),
  }))
  if (!repeat || ownsWhatFollows.test(textBehind(scan, repeat.end))) return null
  found.repeat = repeat.value
  const hours = matchAt(partOfDay, text, repeat.end)?.[0] ?? ""
  found.partHour ??= hourOfPart(hours)
  return { end: repeat.end + hours.length, kind: "repeat" }
}

const readDayPhrase = (scan: Scan, at: number): Read => {
  const { text, today, tokens, found } = scan
  const due = partLength(deadlinePrefix, text, at)
  const dayAt = at + (due || partLength(datePrefix, text, at))
  const prefix = text.slice(at, dayAt)
  // "7:30 Friday"
  const isBesidePhrase = tokens.length > 0 && !text.slice(tokens.at(-1)!.end, at).trim()
  const day = readDay(text, dayAt, today, end => ({
    before: titleBefore(scan, at),
    prefix,
    isLast: isBesidePhrase || isLastBefore(scan, end),
  }))
  if (!day || ownsWhatFollows.test(textBehind(scan, day.end))) return null
  const hours = matchAt(partOfDay, text, day.end)?.[0] ?? ""
  const dayEnd = day.end + hours.length
  // Excludes "Watch Monday Night Football", but not "Call Tom tomorrow morning about the car".
  const isTitled =
    hours !== "" &&
    !/^t[om]/i.test(text.slice(dayAt, day.end)) &&
    (titleBefore(scan, at) !== "" || /[A-Z]/.test(hours))
  // Excludes "Food for Friday dinner".
  const canBeName = isTitled || /^for/i.test(prefix)
  if (canBeName && !isLastBefore(scan, dayEnd)) return null
  const dueEnd = dayEnd + partLength(deadlineSuffix, text, dayEnd)
  const kind = due || dueEnd > dayEnd ? "deadline" : "date"
  if (found[kind]) return null
  found[kind] = { day: day.value }
  if (kind === "date") found.partHour ??= hourOfPart(text.slice(dayAt, dayEnd))
  return { end: dueEnd + partLength(firstDaySuffix, text, dueEnd), kind }
}

/** Titles in which "Friday 3pm to Monday 4pm" are two appointments, and not the ends of one. */
const movesAppointment = /\b(?:move|reschedule|postpone|change)\b|改|挪|推迟|提前/i

/** Adds the end of a shift that ends on another day: "Friday 10pm to Saturday 6am". */
const withLaterEnd = (scan: Scan, at: number, start: Phrase<TimeSpan>): Phrase<TimeSpan> => {
  const { text, today, found } = scan
  const from = found.date?.day ?? (found.repeat && firstDay(found.repeat, today))
  const link = partLength(rangeLink, text, start.end)
  if (!from || start.value.endTime || !link || movesAppointment.test(titleBefore(scan, at))) {
    return start
  }
  const endAt = start.end + link
  const written = text.slice(endAt)
  // A weekday is the first one after the start.
  const days = [today, from].map(near => readDay(written, 0, near))
  const day = days.find(each => each && each.value > from)
  const end = day && readTime(written, day.end + partLength(/\s*(?:at\s+)?/iy, written, day.end))
  if (!end || end.value.endTime) return start
  const { time } = start.value
  return { value: { time, endTime: end.value.time, endDay: day.value }, end: endAt + end.end }
}

const readTimePhrase = (scan: Scan, at: number): Read => {
  const { text, tokens, found } = scan
  const start = found.time ? null : readTime(text, at + partLength(timePrefix, text, at))
  const time = start && withLaterEnd(scan, at, start)
  if (!time || ownsWhatFollows.test(textBehind(scan, time.end))) return null
  found.time = time.value
  found.isTimeOpen = isHalfOpen(text.slice(at, time.end))
  const last = tokens.at(-1)
  if (last?.kind === "deadline" && /^[\s,，]*$/.test(text.slice(last.end, at))) {
    found.dueDay = found.deadline!.day
  }
  return { end: time.end + partLength(timeSuffix, text, time.end), kind: "time" }
}

/** Reads the phrase that begins at this place. Skips a second phrase of the same kind. */
const readPhrase = (scan: Scan, at: number): Read => {
  const { text, found } = scan
  if (isWordStart(scan, at) && !needsWhatFollows.test(text.slice(0, at))) {
    const phrase = readRepeatPhrase(scan, at) ?? readDayPhrase(scan, at) ?? readTimePhrase(scan, at)
    if (phrase) return phrase
  }
  const quadrant = found.quadrant ? null : readQuadrant(text, at)
  if (!quadrant) return null
  found.quadrant = quadrant.value
  return { end: quadrant.end, kind: "quadrant" }
}

/**
 * The time within its part of the day: "tonight at 8:30" is 20:30. Without a time, the part
 * of the day stands for one.
 */
const timeInPart = ({ time, isTimeOpen, partHour }: Found, title: string): TimeSpan | undefined => {
  const isLater = partHour ? partHour > "12" : /下午|傍晚|晚上/.test(title)
  if (time || !partHour) return time && isTimeOpen && isLater ? toAfternoon(time) : time
  return saysHour.test(title) ? undefined : { time: partHour }
}

/**
 * Reads a typed task from left to right. Only the first phrase of each kind counts; others stay in the
 * title. With `literal`, the whole text is the title.
 */
export const parseTaskInput = (typed: string, today: string, literal = false): TaskQuickParse => {
  if (literal) return { title: typed.trim(), tokens: [] }
  const scan: Scan = { text: toPlainSigns(typed), today, tokens: [], found: {} }
  const { tokens, found } = scan
  for (let at = 0; at < typed.length; ) {
    const nameEnd = readName(scan, at)
    const phrase = nameEnd ? null : readPhrase(scan, at)
    if (phrase) tokens.push({ start: at, ...phrase })
    at = nameEnd ?? phrase?.end ?? at + 1
  }
  // In "周二周四 健身 19:00" the time isn't meant for today.
  if (found.hasSeveralDays && found.time && !(found.date || found.repeat || found.dueDay)) {
    delete found.time
    tokens.splice(
      tokens.findIndex(({ kind }) => kind === "time"),
      1,
    )
  }
  const title = titleWithout(typed, tokens)
  const { time, isTimeOpen, partHour, dueDay, hasSeveralDays, ...parts } = found
  const span = timeInPart(found, title)
  const day =
    parts.date?.day ??
    (parts.repeat && firstDay(parts.repeat, today)) ??
    (span && (dueDay ?? today))
  const date = day && {
    day,
    ...span,
    ...(span?.endTime && {
      endDay: span.endDay ?? dayOfNextTime(day, span.time, span.endTime),
    }),
  }
  return { title, ...parts, ...(date && { date }), tokens }
}

/** The properties of the new task. Typed ones win over the defaults. */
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
