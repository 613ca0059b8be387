/** Raised and lowered digits keep their height by signs of their own, as in 10⁶ and IC₅₀. All else is plain. */

/** Of a page in the browser, or of a file that the server reads. */
interface PageNode {
  readonly childNodes?: Iterable<PageNode>
  /** Of a text. */
  data?: string
}

const signs = "0123456789+-−–"
const heights = { sup: "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁻", sub: "₀₁₂₃₄₅₆₇₈₉₊₋₋₋" }

const textOf = ({ data = "", childNodes = [] }: PageNode): string =>
  [data, ...Array.from(childNodes, textOf)].join("")

/** Writes the digits in a raised or lowered element, and the sign of a power or a charge beside them. */
export const keepShiftedDigits = (element: PageNode, height: keyof typeof heights): void => {
  const write = (node: PageNode): void => {
    node.data &&= node.data.replace(/[+−–-]?\d+[+−–-]?/g, number =>
      number.replace(/./g, sign => heights[height][signs.indexOf(sign)]!),
    )
    for (const child of node.childNodes ?? []) write(child)
  }
  // The number of a reference may have brackets already.
  if (!textOf(element).trim().startsWith("[")) write(element)
}
