/** Rewrites forms of Markdown that only outliners use. */

import { calloutAliases } from "#model/kinds/calloutsAndTabs.ts"
import { beginsBlock, changeTextLines } from "../markdown/quotedLines.ts"

/** Markup of outliners, and the text that replaces it. */
const marks: readonly (readonly [RegExp, string])[] = [
  [/^(\s*(?:-|1\.) )(?:TODO|LATER|WAITING|WAIT|DOING|NOW|IN-PROGRESS) /, "$1[ ] "],
  [/^(\s*(?:-|1\.) )(?:DONE|CANCELED|CANCELLED) /, "$1[x] "],
  // Without the backslash, the next two would be read as tags.
  [/#(?=\+(?:BEGIN|END)_\w)/i, "\\#"],
  [/\[#(?=[A-C]\])/, "[\\#"],
  [/\{\{embed (\(\([\da-f-]+\)\))\}\}/gi, "$1"],
  // References to blocks have no text of their own here.
  [/\[([^[\]\n]+)\]\((\(\([\da-f-]{36}\)\))\)/gi, "$1 ($2)"],
  [/\[([^[\]\n]+)\]\(\[\[([^[\]\n]+)\]\]\)/g, "[[$2|$1]]"],
  [/\^\^(?=\S)([^^\n]*[^^\s])\^\^/g, "==$1=="],
  [/\{\{(?:video|youtube|vimeo|bilibili|tweet|twitter) (https?:[^\s{}]+)\}\}/g, "$1"],
  // Images here have a width but no height.
  [/\]\(([^()\s]+)\)\{:(?:height [^,{}]*, :)?width (\d+)[^{}]*\}/g, "|$2]($1)"],
  [/(\]\([^()\s]+\))\{:(?:height|width) [^{}]*\}/g, "$1"],
]

const isListItem = /^\s*- /
const isHeading = /^\s*- #{1,6} /
const isId = /^id:: [\da-f-]{36}$/i
const isNumbered = /^logseq\.order-list-type:: number$/
const frameStart = /^(\s*(?:- )?)#\+BEGIN_(\w+)\s*$/i

/** The markup for a quote or callout, which outliners put between two lines such as "#+BEGIN_QUOTE". */
const quoteMark = (frame: string): string | null => {
  if (frame === "quote") return "> "
  return calloutAliases.has(frame) ? `> [!${frame}] ` : null
}

/** The text of an outliner's page, without the lines that only the outliner needs. */
export const outlineText = (lines: readonly string[]): string => {
  const shown: string[] = []
  let item = -1
  let isLog = false
  let frame: string | null = null
  /** The markup that is put before the first line in the frame. */
  let head = ""
  /** And before its other lines, as long as they are text. */
  let below = ""
  const show = (line: string) => {
    if (isListItem.test(line)) item = shown.length
    shown.push(line)
  }
  for (const line of lines) {
    const text = line.trim()
    if (text === ":LOGBOOK:") isLog = true
    const isHidden = isLog || text === "collapsed:: true"
    if (text === ":END:") isLog = false
    if (isHidden) continue
    const [, start = "", name = ""] = frameStart.exec(line) ?? []
    const mark = quoteMark(name.toLowerCase())
    if (beginsBlock(text)) below = ""
    if (mark !== null) {
      frame = name.toLowerCase()
      head = start + mark
      below = `${start.replace("- ", "  ")}> `
    } else if (frame !== null && text.toLowerCase() === `#+end_${frame}`) {
      frame = null
      head = ""
      below = ""
      // Without an empty line, the text after a quote would belong to it.
      show("")
    } else if (isNumbered.test(text) && item !== -1) {
      // The line belongs to the item above and makes it a numbered one.
      shown[item] = shown[item]!.replace("- ", "1. ")
    } else if (isId.test(text) && isHeading.test(shown[item] ?? "")) {
      // A heading ends with its line, and the id would go to a line below it.
      shown[item] += `<br>${text}`
    } else if (head) {
      if (!text) continue
      if (below) show(head + text)
      else [head, line].forEach(show)
      head = ""
    } else show(below ? below + text : line)
  }
  return changeTextLines(shown.join("\n"), line => [
    marks.reduce((changed, [mark, plain]) => changed.replace(mark, plain), line),
  ])
}
