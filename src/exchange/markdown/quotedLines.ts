/** Reads callouts and quotes of several lines in the form in which other applications write them. */

const fence = /^(?:[-*+]\s+|\d{1,3}[.)]\s+)?(`{3,}|~{3,})(?![`~])[^`]*$/

/** The fence of the code block that begins in this line, or null. The same fence ends it. */
const fenceOf = (line: string): string | null => fence.exec(line.trim())?.[1] ?? null

/** Whether the text begins a list item, code, a table or a formula, which need a line of their own. */
export const beginsBlock = (text: string): boolean =>
  /^\s*(?:(?:[-*+]|\d{1,3}[.)])\s|`{3}|~{3}|\||\$\$\s*$)/.test(text)

/** Changes a Markdown text line by line, except for lines inside code blocks. */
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
/** The head of a callout. Other applications put a sign behind the type if the callout can be folded. */
const calloutHead = /^\[!([^\]]+)\][-+]?[ \t]*(.*)$/

/**
 * Makes each callout one list item with a quote, which is read as one block. In other applications every
 * line of a callout begins with ">", and so does every line of a quote in a list.
 */
export const joinCallouts = (body: string): string => {
  /** The written head of a callout without a title. The callout's first line is put behind it. */
  let head: string | null = null
  /** The indentation of the further lines of the open quote. Null outside of quotes. */
  let below: string | null = null
  /** The fence that ends the open code block in the quote. */
  let codeEnd: string | null = null
  /** The callout's head if no line followed it, or the missing end of a code block. */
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
