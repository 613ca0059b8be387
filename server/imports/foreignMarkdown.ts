/** What only other applications write in a Markdown text, as it is written here. */
import { calloutAliases } from "#model/kinds/calloutsAndTabs.ts"

const fence = /^(?:[-*+]\s+|\d{1,3}[.)]\s+)?(`{3,}|~{3,})(?![`~])[^`]*$/

/** What ends the code that begins in the line, if any does. */
const fenceOf = (line: string): string | null => fence.exec(line.trim())?.[1] ?? null

/** List items, code, tables and formulas are only known at the beginning of a line. */
const beginsBlock = (text: string): boolean =>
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

/** What outliners write, and what stands for it. */
const marks: readonly (readonly [RegExp, string])[] = [
  [/^(\s*(?:-|1\.) )(?:TODO|LATER|WAITING|WAIT|DOING|NOW|IN-PROGRESS) /, "$1[ ] "],
  [/^(\s*(?:-|1\.) )(?:DONE|CANCELED|CANCELLED) /, "$1[x] "],
  // What would look like tags.
  [/#(?=\+(?:BEGIN|END)_\w)/i, "\\#"],
  [/\[#(?=[A-C]\])/, "[\\#"],
  [/\{\{embed (\(\([\da-f-]+\)\))\}\}/gi, "$1"],
  [/\{\{(?:video|youtube|vimeo|bilibili|tweet|twitter) (https?:[^\s{}]+)\}\}/g, "$1"],
  // The size of a picture, of which only the width can be kept.
  [/\]\(([^()\s]+)\)\{:(?:height [^,{}]*, :)?width (\d+)[^{}]*\}/g, "|$2]($1)"],
  [/(\]\([^()\s]+\))\{:(?:height|width) [^{}]*\}/g, "$1"],
]

const isListItem = /^\s*- /
const isNumbered = /^logseq\.order-list-type:: number$/
const frameStart = /^(\s*- )#\+BEGIN_(\w+)\s*$/i

/** Quotes and callouts stand between two lines of their own. */
const quoteMark = (frame: string): string | null => {
  if (frame === "quote") return "> "
  return calloutAliases.has(frame) ? `> [!${frame}] ` : null
}

/** The lines of an outliner's page. */
export const outlineText = (lines: readonly string[]): string => {
  const shown: string[] = []
  let item = -1
  let isLog = false
  let frame: string | null = null
  /** What the first line in the frame begins with. */
  let head = ""
  for (const line of lines) {
    const text = line.trim()
    if (text === ":LOGBOOK:") isLog = true
    const isHidden = isLog || text === "collapsed:: true"
    if (text === ":END:") isLog = false
    if (isHidden) continue
    const [, start = "", name = ""] = frameStart.exec(line) ?? []
    const mark = quoteMark(name.toLowerCase())
    if (mark !== null) {
      frame = name.toLowerCase()
      head = start + mark
    } else if (frame !== null && text.toLowerCase() === `#+end_${frame}`) {
      frame = null
      head = ""
    } else if (isNumbered.test(text) && item !== -1) {
      // It says so of the item above.
      shown[item] = shown[item]!.replace("- ", "1. ")
    } else {
      if (head || isListItem.test(line)) item = shown.length
      if (head && beginsBlock(text)) shown.push(head, line)
      else shown.push(head && text ? head + text : line)
      if (text) head = ""
    }
  }
  return shown
    .map(line => marks.reduce((changed, [mark, plain]) => changed.replace(mark, plain), line))
    .join("\n")
}
