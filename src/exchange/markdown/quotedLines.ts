/** Callouts and quotes of several lines, as other applications write them. */

const fence = /^(?:[-*+]\s+|\d{1,3}[.)]\s+)?(`{3,}|~{3,})(?![`~])[^`]*$/

/** What ends the code that begins in the line, if any does. */
const fenceOf = (line: string): string | null => fence.exec(line.trim())?.[1] ?? null

/** List items, code, tables and formulas are only known at the beginning of a line. */
export const beginsBlock = (text: string): boolean =>
  /^\s*(?:(?:[-*+]|\d{1,3}[.)])\s|`{3}|~{3}|\||\$\$\s*$)/.test(text)

/** Changes a Markdown text line by line, save for the lines of its code. */
export const changeTextLines = (
  body: string,
  change: (line: string) => readonly string[],
): string => {
  let open: string | null = null
  return body
    .split("\n")
    .flatMap(line => {
      if (open !== null) {
        if (line.trim() === open) open = null
        return [line]
      }
      open = fenceOf(line)
      return change(line)
    })
    .join("\n")
}

const quoteLine = /^([ \t]*)([-*+][ \t]+|\d{1,3}[.)][ \t]+)?>[ \t]?(.*)$/
/** Other applications write behind it whether it is folded. */
const calloutHead = /^\[!([^\]]+)\][-+]?[ \t]*(.*)$/

/**
 * Elsewhere each line of a callout begins as a quote does, and so do the further lines of a quote in
 * a list. Here they go on as the lines of a list item do, and all of it becomes one block.
 */
export const joinCallouts = (body: string): string => {
  /** The mark of a callout without a title, which waits for its first line. */
  let head: string | null = null
  /** What the further lines of the open quote begin with. */
  let below: string | null = null
  /** What ends the code that is open in it. */
  let codeEnd: string | null = null
  /** The mark that still waits, or the end of code that lacks its own and would go on below. */
  const takeRest = (): string[] => {
    const rest = codeEnd === null ? head : below + codeEnd
    head = null
    codeEnd = null
    return rest === null ? [] : [rest]
  }
  const joined = changeTextLines(body, line => {
    const [whole, blanks = "", marker, text = ""] = quoteLine.exec(line) ?? []
    const goesOn = whole !== undefined && marker === undefined && below !== null
    if (goesOn && codeEnd !== null) {
      if (text.trim() === codeEnd) codeEnd = null
      return [below + text]
    }
    const [, type, title = ""] = calloutHead.exec(text) ?? []
    if (type !== undefined) {
      const before = takeRest()
      below = `${blanks}  `
      const name = /^(?:quote|cite)$/i.test(type) ? "" : `[!${type}] `
      const mark = `${blanks}${marker ?? "- "}> ${name}`
      if (title) return [...before, mark + title]
      head = mark
      return before
    }
    if (!goesOn) {
      const before = takeRest()
      below = marker === undefined ? null : `${blanks}  `
      return [...before, line]
    }
    if (!text.trim()) return []
    const mark = takeRest()
    codeEnd = fenceOf(text)
    return mark.length && !beginsBlock(text) ? [mark + text] : [...mark, below + text]
  })
  return [joined, ...takeRest()].join("\n")
}
