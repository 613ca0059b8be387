/** The numbers of numbered lines: the ones that a list shows, and the ones that people write. */
import { joinContent } from "../content/contentText.ts"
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

/**
 * Whether a number that is written before a text, as "12.", becomes that of a numbered line: only where a
 * list shows this number.
 */
export const isListNumber = (mark: string, shown: number): boolean =>
  /^\(?(\d+)[.)]?$/.exec(mark)?.[1] === String(shown)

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
    const isNumbered = number ? isListNumber(number, shown) : spec.kind === "numbered"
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
