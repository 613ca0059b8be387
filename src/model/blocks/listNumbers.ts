/** The numbers of numbered lines: the ones that a list shows, and the ones that people write. */
import { contentPlainText, joinContent } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import type { BlockSpec, BlockTree } from "./block.ts"
import { indexInParent, siblingsOf } from "./treeReading.ts"

// Shown numbers

const numbersOfTree = new WeakMap<BlockTree, Map<string, number>>()

/** The numbers are kept for each tree, or every row of a long list would count from the beginning. */
const numbersOf = (tree: BlockTree): Map<string, number> => {
  const known = numbersOfTree.get(tree)
  if (known) return known
  const numbers = new Map<string, number>()
  numbersOfTree.set(tree, numbers)
  return numbers
}

/** The number of a block in the run of numbered blocks around it. It would be that of any other block, too. */
export const listNumber = (tree: BlockTree, id: string): number => {
  const numbers = numbersOf(tree)
  const siblings = siblingsOf(tree, id)
  const index = indexInParent(tree, id)
  const isNumbered = (at: number) => tree.blocks.get(siblings[at] ?? "")?.kind === "numbered"
  let first = index
  while (isNumbered(first - 1) && !numbers.has(siblings[first - 1]!)) first--
  let number = isNumbered(first - 1) ? numbers.get(siblings[first - 1]!)! : 0
  for (let at = first; at < index; at++) numbers.set(siblings[at]!, ++number)
  return number + 1
}

// Written numbers

/** The languages in which a day is written as "1." before its month. */
const languages = "cs da de et fi hr is lv nb pl sk sl sr-Latn tr".split(" ")

/** The names of the months beside a day, or the abbreviations that end with a point. */
const monthsIn = (language: string, month: "long" | "short" = "long"): string[] => {
  const format = new Intl.DateTimeFormat(language, { day: "numeric", month, timeZone: "UTC" })
  return Array.from(
    { length: 12 },
    (_, at) => format.formatToParts(Date.UTC(2026, at)).find(({ type }) => type === "month")!.value,
  )
    .filter(name => (month === "long" ? /^\p{L}+$/u : /^\p{L}+\.$/u).test(name))
    .map(name => name.replace(".", "\\."))
}

/**
 * What stands behind the day in a date: a month, as in "1. Mai 2026" and "1. maja:", or its number. In
 * English, May and March also begin sentences, and June can be somebody.
 */
const findRestOfDate = (): RegExp => {
  // For a language that a browser doesn't know, it would name the months in English.
  const months = Intl.DateTimeFormat.supportedLocalesOf(languages)
    .flatMap(language => [...monthsIn(language), ...monthsIn(language, "short")])
    .join("|")
  const english = [...monthsIn("en"), ...monthsIn("it")].join("|")
  // "12. Mai" behind a number is a date of its own.
  const monthNumber = `(?:0?[1-9]|1[0-2])\\.(?!\\s*(?:${months}))`
  return new RegExp(
    `^(?:(?:${months})(?!-?\\p{L})|(?:${english})(?:$|\\s*[\\d,:;()/–—])|${monthNumber}(?:\\s|$))`,
    "iu",
  )
}

let restOfDate: RegExp | null = null

/** Whether the text behind a number shows that it is the day of a date. */
export const beginsWithDate = (text: string): boolean => {
  restOfDate ??= findRestOfDate()
  return restOfDate.test(text)
}

/**
 * Whether a number that is written before a text, as "12.", becomes that of a numbered line. It stays in the text if the list
 * shows another one there, or would show another one as soon as a line above it goes: "12. May" is a date.
 */
export const isListNumber = (mark: string, shown: number, text: string): boolean =>
  /^\(?(\d+)[.)]?$/.exec(mark)?.[1] === String(shown) && !beginsWithDate(text)

/** A block as it was read from a text or a page, with the number that stands before it there, as in "12.". */
export interface MarkedSpec extends BlockSpec {
  readonly mark?: string | undefined
  readonly children?: readonly MarkedSpec[]
}

/** The mark as it stands before the text. Wide punctuation, as in "一、", has its blank within. */
export const beforeText = (mark: string): string => (/[、，．）]$/.test(mark) ? mark : `${mark} `)

const isOne = (spec: MarkedSpec | undefined): boolean => /^1[.)]$/.test(spec?.mark ?? "")

/** In Markdown, a list can have a one before each line, and is counted by the program that shows it. */
const isUncounted = (specs: readonly MarkedSpec[], at: number): boolean =>
  isOne(specs[at]) && (isOne(specs[at - 1]) || isOne(specs[at + 1]))

/**
 * Makes numbered lines of the blocks whose numbers a list shows there, and leaves all other numbers in the
 * texts. `firstNumber` is what a list would show in the first line. It is null if that line joins a text.
 */
export const withListNumbers = (
  specs: readonly MarkedSpec[],
  firstNumber: number | null = 1,
): BlockSpec[] => {
  let shown = firstNumber ?? Number.NaN
  return specs.map(({ mark, children, ...spec }, at) => {
    const number = isUncounted(specs, at) ? `${shown}` : mark
    const isNumbered = number
      ? isListNumber(number, shown, contentPlainText(spec.content))
      : spec.kind === "numbered"
    shown = isNumbered ? shown + 1 : 1
    const start: InlineContent =
      isNumbered || !mark ? [] : [{ type: "text", text: beforeText(mark) }]
    return {
      ...spec,
      content: joinContent(start, spec.content),
      ...(isNumbered && { kind: "numbered" }),
      ...(children && { children: withListNumbers(children) }),
    }
  })
}
