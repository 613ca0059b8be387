import { changeTextLines } from "./textLines.ts"

const quoteLine = /^([ \t]*)([-*+][ \t]+|\d{1,3}[.)][ \t]+)?>[ \t]?(.*)$/
/** Other applications write behind it whether it is folded. */
const calloutHead = /^\[!([^\]]+)\][-+]?[ \t]*(.*)$/

/**
 * Elsewhere each line of a callout begins as a quote does, and so do the further lines of a quote in
 * a list. Here they go on as the lines of a list item do, and all of it becomes one block.
 */
export const joinCallouts = (body: string): string => {
  /** What the next line of the open quote begins with. */
  let next: string | null = null
  let below = ""
  return changeTextLines(body, line => {
    const [whole, blanks = "", marker, text = ""] = quoteLine.exec(line) ?? []
    const [, type, title = ""] = calloutHead.exec(text) ?? []
    if (type !== undefined) {
      below = `${blanks}  `
      const name = /^(?:quote|cite)$/i.test(type) ? "" : `[!${type}] `
      const head = `${blanks}${marker ?? "- "}> ${name}`
      next = title ? below : head
      return title ? [head + title] : []
    }
    if (whole === undefined || marker !== undefined) {
      below = `${blanks}  `
      next = whole === undefined ? null : below
      return [line]
    }
    if (next === null) return [line]
    if (!text.trim()) return []
    const begin = next
    next = below
    return [begin + text]
  })
}
