const fence = /^(?:[-*+]\s+|\d{1,3}[.)]\s+)?(`{3,}|~{3,})(?![`~])[^`]*$/

/** Changes a Markdown text line by line, save for the lines of its code. */
export const changeTextLines = (
  body: string,
  change: (line: string) => readonly string[],
): string => {
  let open: string | null = null
  return body
    .split("\n")
    .flatMap(line => {
      const text = line.trim()
      if (open !== null) {
        if (text === open) open = null
        return [line]
      }
      open = fence.exec(text)?.[1] ?? null
      return open === null ? change(line) : [line]
    })
    .join("\n")
}
