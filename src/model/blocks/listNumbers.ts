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

const languages = "cs da de en et fi hr is lv nb pl sk sl sr-Latn tr".split(" ")

/**
 * What stands behind the day in a date: a month, as in "1. Mai 2026" and "1. maja:", or its number. May and
 * March also begin sentences.
 */
const findRestOfDate = (): RegExp => {
  const months = languages.flatMap(language => {
    const format = new Intl.DateTimeFormat(language, {
      day: "numeric",
      month: "long",
      timeZone: "UTC",
    })
    return Array.from(
      { length: 12 },
      (_, month) =>
        format.formatToParts(Date.UTC(2026, month)).find(({ type }) => type === "month")!.value,
    )
  })
  const words = months.filter(month => /^\p{L}+$/u.test(month)).join("|")
  return new RegExp(`^(?:(?:${words})\\s*(?:$|[\\d,:;()/–—-])|\\d{1,2}\\.(?:\\s|$))`, "iu")
}

let restOfDate: RegExp | null = null

/**
 * Whether a number that is written before a text, as "12.", becomes that of a numbered line. It stays in the text if the list
 * shows another one there, or would show another one as soon as a line above it goes: "12. May" is a date.
 */
export const isListNumber = (mark: string, shown: number, text: string): boolean => {
  if (/^\(?(\d+)[.)]?$/.exec(mark)?.[1] !== String(shown)) return false
  restOfDate ??= findRestOfDate()
  return !restOfDate.test(text)
}

/** A block as it was read from a text or a page, with the number that stands before it there, as in "12.". */
export interface MarkedSpec extends BlockSpec {
  readonly mark?: string | undefined
  readonly children?: readonly MarkedSpec[]
}

/**
 * Makes numbered lines of the blocks whose numbers a list shows there, and leaves all other numbers in the
 * texts. `firstNumber` is what a list would show in the first line. It is null if that line joins a text.
 */
export const withListNumbers = (
  specs: readonly MarkedSpec[],
  firstNumber: number | null = 1,
): BlockSpec[] => {
  let shown = firstNumber ?? Number.NaN
  return specs.map(({ mark, children, ...spec }) => {
    const isNumbered = mark
      ? isListNumber(mark, shown, contentPlainText(spec.content))
      : spec.kind === "numbered"
    shown = isNumbered ? shown + 1 : 1
    const start: InlineContent = isNumbered || !mark ? [] : [{ type: "text", text: `${mark} ` }]
    return {
      ...spec,
      content: joinContent(start, spec.content),
      ...(isNumbered && { kind: "numbered" }),
      ...(children && { children: withListNumbers(children) }),
    }
  })
}
