/*
 * Gives quotes a boxed row of 44 pixels, plus 24 for each further line.
 */
import type { RowKind } from "../rowKind.ts"
import "./quote.css"

export const quote: RowKind = {
  layout: { row: "row-boxed", marker: "h-6", text: "row-box row-quote", height: 44, line: 24 },
  hasHandle: true,
}
