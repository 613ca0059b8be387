/** Reads the fields at the top of a Markdown file: names with a text or a list. */
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

export interface NoteField {
  /** Empty for comments and for lines that aren't fields. */
  readonly name: string
  /** The first line stands behind the name, the others below it. */
  readonly lines: readonly string[]
  readonly written: string
}

export type NoteFields = readonly NoteField[]

const quoted = /"[^"\\]*(?:\\.[^"\\]*)*"|'[^']*(?:''[^']*)*'/s.source
const wholeQuoted = new RegExp(`^(?:${quoted})$`, "s")

const unquote = (text: string): string => {
  const whole = text.trim()
  const inner = whole.slice(1, -1)
  if (!wholeQuoted.test(whole)) return whole
  if (whole.startsWith("'")) return inner.replaceAll("''", "'")
  const read = parseJsonText(whole)
  return typeof read === "string" ? read : inner
}

const fieldLine = new RegExp(`^(${quoted}|[^\\s:#"'-][^:]*(?::(?=\\S)[^:]*)*):(?:\\s+(.*))?$`, "s")
const goesOn = /^(?:\s|-\s|[\]}])/

/**
 * Reads the text between the two lines of dashes. Null if it begins with no field: then it is normal text.
 */
export const fieldsOf = (text: string): NoteFields | null => {
  const fields: { name: string; lines: string[]; written: string }[] = []
  for (const line of text.split("\n")) {
    const last = fields.at(-1)
    const [, name, value = ""] = fieldLine.exec(line) ?? []
    if (name !== undefined) {
      fields.push({ name: unquote(name), lines: [value], written: `${name}: ${value}`.trimEnd() })
    } else if (last && goesOn.test(line)) {
      last.lines.push(line)
      last.written += `\n${line}`
    } else if (line.trim()) fields.push({ name: "", lines: [], written: line })
  }
  const first = fields.find(({ written }) => !written.startsWith("#"))
  return first?.name === "" ? null : fields
}

const quotedItem = new RegExp(`^\\s*(${quoted})\\s*(?:[,，]|$)`, "s")
const plainItem = /^(?:\[\[[^[\]]*\]\]|[^,，])*/

const splitList = (text: string): string[] => {
  const items: string[] = []
  for (let rest = text; rest; ) {
    const [whole, quoted] = quotedItem.exec(rest) ?? []
    const item = quoted ?? plainItem.exec(rest)![0]
    items.push(item)
    rest = rest.slice(whole?.length ?? item.length + 1)
  }
  return items
}

/** A list in brackets, such as "[a, b]" or "[[[A]], [[B]]]". "[[A]]" is a link. */
const inBrackets = /^\s*\[(?!\[(?!\[))(.*)\]\s*$/s

/** Whether the text is a record, such as "{a: b}". */
const isMap = (text: string): boolean => {
  const whole = text.trim()
  return whole.startsWith("{") && whole.endsWith("}") && whole.includes(":")
}

const toTexts = (items: readonly string[]): string[] => items.map(unquote).filter(Boolean)

/** The text of a field, or the texts of its list. Null for other values, such as records. */
export const textsOf = ([first = "", ...others]: readonly string[]): string[] | null => {
  const below = others.filter(line => line.trim()).map(line => /^\s*-(?:\s+(.*))?$/s.exec(line))
  if (below.includes(null) || (first.trim() && below.length > 0) || isMap(first)) return null
  const list = inBrackets.exec(first)?.[1]
  const inLine = list === undefined ? [first] : splitList(list)
  return toTexts(below.length > 0 ? below.map(item => item![1] ?? "") : inLine)
}

/** Like `textsOf`, but also splits "a, b" at the comma. */
export const listOf = (lines: readonly string[]): string[] | null => {
  const [first = "", ...others] = lines
  const isPlain = others.every(line => !line.trim()) && !inBrackets.test(first) && !isMap(first)
  return isPlain ? toTexts(splitList(first)) : textsOf(lines)
}

export const fieldsAsCode = (fields: NoteFields): string => {
  const code = fields.map(({ written }) => written).join("\n")
  const fence = code.includes("```") ? "````" : "```"
  return code.trim() ? `${fence}yaml\n${code}\n${fence}\n` : ""
}

const link = /\[\[[^[\]\n]+\]\]|https?:\/\//

/** Escapes markup, which has no meaning in fields. Links to notes stay. */
const escaped = (text: string): string =>
  text.replace(/(\[\[[^[\]\n]+\]\])|[\\*_=~`#]/g, (mark, note?: string) => note ?? `\\${mark}`)

/** Writes fields with links as lines of text and the others as code, since links don't work in code. */
export const fieldsAsText = (fields: NoteFields): string => {
  const asLine = ({ name, lines }: NoteField): string | null => {
    const text = lines.some(line => link.test(line)) && textsOf(lines)?.map(escaped).join(", ")
    return text && !text.includes("\n") ? `${escaped(name)}: ${text}\n\n` : null
  }
  const lines = new Map(fields.map(field => [field, asLine(field)]))
  const code = fieldsAsCode(fields.filter(field => lines.get(field) === null))
  return [...lines.values()].join("") + code
}
