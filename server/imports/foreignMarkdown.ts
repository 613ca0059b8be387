/** What only other applications write in a Markdown text, as it is written here. */
import { beginsBlock } from "#exchange/markdown/quotedLines.ts"
import { calloutAliases } from "#model/kinds/calloutsAndTabs.ts"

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
