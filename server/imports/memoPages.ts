/** Reads the HTML page into which a memo application exports, as Markdown for the journal. */

const entities: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
}

/**
 * Decodes in a single pass, so "&amp;lt;" becomes "&lt;" and not "<". Unknown names stay as
 * written, as do zero and numbers above 0x10ffff, for which String.fromCodePoint would throw.
 */
const decodeEntities = (text: string): string =>
  text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w{2,6}));/gi, (whole, decimal, hex, name) => {
    const code = decimal ? Number(decimal) : hex ? Number.parseInt(hex, 16) : null
    if (code === null) return entities[String(name).toLowerCase()] ?? whole
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })

const marks: Readonly<Record<string, string>> = {
  strong: "**",
  b: "**",
  em: "*",
  i: "*",
  code: "`",
  s: "~~",
  del: "~~",
  mark: "==",
}

const lineTags = new Set(["p", "div", "br", "li", "ul", "ol", "h1", "h2", "h3", "h4", "blockquote"])

/**
 * Finds only values in double quotes. A missing attribute and an empty one both give null.
 */
const attribute = (tag: string, name: string): string | null =>
  decodeEntities(new RegExp(`\\s${name}\\s*=\\s*"([^"]*)"`, "i").exec(tag)?.[1] ?? "") || null

interface Memo {
  day: string | null
  time: string
  lines: string[]
}

/**
 * A "<" that opens no tag matches alone and counts as text.
 */
const tagOrText = /<(\/?)([a-z][a-z\d]*)\b([^<>]*)>|([^<]+|<)/gi

/**
 * Walks through tags and text in one flat pass without tracking nesting: a memo lasts until the
 * next div of class "memo", and text before the first one is dropped.
 */
const readMemos = (html: string): Memo[] => {
  const memos: Memo[] = []
  let memo: Memo | undefined
  let isTime = false
  let skipped: string | null = null
  const add = (text: string) => {
    if (memo) memo.lines[memo.lines.length - 1] += text
  }
  for (const [, slash, tag, attributes = "", text] of html.matchAll(tagOrText)) {
    const name = tag?.toLowerCase()
    if (skipped !== null) {
      if (slash && name === skipped) skipped = null
      continue
    }
    if (name === undefined) {
      const plain = decodeEntities(text!).replace(/\s+/g, " ")
      // From "2024-05-01 09:30:12" this takes the day and "09:30". Other text in a time div is
      // left out of the memo.
      const time = isTime ? /(\d{4}-\d{2}-\d{2})\s+(\d{2}:\d{2})/.exec(plain) : null
      if (memo && time) [, memo.day, memo.time] = time as unknown as [string, string, string]
      else if (!isTime) add(plain)
      continue
    }
    if (!slash && (name === "script" || name === "style")) skipped = name
    const kind = slash ? null : attribute(attributes, "class")
    if (name === "div" && kind === "memo") memos.push((memo = { day: null, time: "", lines: [""] }))
    // Any div tag, opening or closing, ends the time unless it opens another one.
    if (name === "div") isTime = kind === "time"
    // Opening and closing tags add the same mark, so "<b>x</b>" becomes "**x**".
    if (marks[name]) add(marks[name]!)
    else if (name === "img" && !slash)
      memo?.lines.push(`![](<${attribute(attributes, "src")}>)`, "")
    else if (lineTags.has(name)) memo?.lines.push("")
  }
  return memos
}

/** All memos of a day, in the order of their times, each with its further lines under the first. */
export const memoDays = (html: string): ReadonlyMap<string, string> => {
  const days = new Map<string, string>()
  const memos = readMemos(html).filter(({ day }) => day !== null)
  // Times are "HH:MM" with leading zeros, so comparing them as text gives their order.
  for (const { day, time, lines } of memos.sort((a, b) => (a.time < b.time ? -1 : 1))) {
    // Drops the empty lines that block tags leave behind. Lines "Milk" and "Eggs" at 09:30 give "-
    // 09:30 Milk" with "  - Eggs" below.
    const [first = "", ...rest] = lines.map(line => line.trim()).filter(Boolean)
    if (!first) continue
    const text = [`- ${time} ${first}`, ...rest.map(line => `  - ${line}`)].join("\n")
    const before = days.get(day!)
    days.set(day!, before === undefined ? text : `${before}\n${text}`)
  }
  return days
}
