/** The fields that stand before the text of a Markdown file: names with a value or a list. */
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

/** The first line of each value stands behind its name, the others as they are written below it. */
export type NoteFields = ReadonlyMap<string, readonly string[]>

export const noFields: NoteFields = new Map()

export const unquote = (text: string): string => {
  const whole = text.trim()
  const [, mark, inner = ""] = /^(["'])(.*)\1$/.exec(whole) ?? []
  const read = mark === '"' ? parseJsonText(whole) : undefined
  return typeof read === "string" ? read : mark ? inner : whole
}

/** "a, b", "[a, b]" or lines with "- a". */
export const listOf = (lines: readonly string[]): string[] =>
  lines
    .flatMap((line, index) =>
      index === 0
        ? line.replace(/^\s*\[(.*)\]\s*$/, "$1").split(/[,，]/)
        : line.replace(/^\s*-\s/, ""),
    )
    .map(unquote)
    .filter(Boolean)

export const fieldsOf = (text: string): NoteFields => {
  const fields = new Map<string, string[]>()
  let last: string[] | undefined
  for (const line of text.split("\n")) {
    const field = /^([^\s:#-][^:]*):(?:\s+(.*))?$/.exec(line)
    if (field) fields.set(field[1]!, (last = [field[2] ?? ""]))
    else last?.push(line)
  }
  return fields
}

const asWritten = (fields: NoteFields): string[] =>
  [...fields].flatMap(([name, [first, ...rest]]) => [`${name}: ${first}`.trimEnd(), ...rest])

export const fieldsAsCode = (fields: NoteFields): string => {
  const lines = asWritten(fields)
  return lines.some(line => line.trim()) ? `\`\`\`yaml\n${lines.join("\n")}\n\`\`\`\n` : ""
}

const link = /\[\[[^[\]\n]+\]\]|https?:\/\//

/** Lists in brackets, "[a, b]"; a single link has brackets of its own. */
const inBrackets = /^\s*\[(?:["']|\[\[)/

const asLine = (name: string, lines: readonly string[]): string => {
  const values = inBrackets.test(lines[0]!)
    ? listOf(lines)
    : lines.map(line => unquote(line.replace(/^\s*-\s/, ""))).filter(Boolean)
  return `${name}: ${values.join(", ")}\n\n`
}

/** Links lead nowhere in code, so values that have one are lines of text. */
export const fieldsAsText = (fields: NoteFields): string => {
  const isLinked = ([, [first = "", ...rest]]: readonly [string, readonly string[]]) =>
    rest.length === 0 ? link.test(first) : !first.trim() && rest.every(line => link.test(line))
  const entries = [...fields]
  const lines = entries.filter(isLinked).map(([name, values]) => asLine(name, values))
  return lines.join("") + fieldsAsCode(new Map(entries.filter(entry => !isLinked(entry))))
}
