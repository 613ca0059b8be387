const fence = /^(?:[-*+]\s+|\d{1,3}[.)]\s+)?(`{3,}|~{3,})(?![`~])[^`]*$/

/** What ends the code that begins in the line, if any does. */
export const fenceOf = (line: string): string | null => fence.exec(line.trim())?.[1] ?? null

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
