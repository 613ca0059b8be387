/** Reads what a Markdown file of another application says about itself, beside its text. */
import { type ReadDay, readUsualDay } from "./dayNames.ts"
import type { Drawing } from "./drawings.ts"
import { fieldsOf, listOf, type NoteFields, unquote } from "./noteFields.ts"

export interface NoteText {
  readonly title: string
  readonly aliases: readonly string[]
  readonly tags: readonly string[]
  /** The day whose journal it is. */
  readonly day: string | null
  /** What else it says about itself. */
  readonly fields?: NoteFields
  readonly body: string
  readonly drawing?: Drawing
}

const tagsOf = (lines: readonly string[]): string[] =>
  listOf(lines)
    .flatMap(item => item.split(/\s+/))
    .map(tag => tag.replace(/^#/, ""))
    .filter(Boolean)

const known = new Set(["title", "alias", "aliases", "tag", "tags"])

const frontMatter = /^---[ \t]*\n(?:([\s\S]*?)\n)?---[ \t]*(?:\n|$)/

const field = (fields: NoteFields, ...names: readonly string[]): readonly string[] =>
  names.flatMap(name => fields.get(name) ?? [])

export const decodeNote = (bytes: Buffer): string =>
  bytes
    .toString("utf8")
    .replace(/^\uFEFF/, "")
    .replace(/\r\n?/g, "\n")

export const withoutExtension = (path: string): string => path.replace(/\.md$/i, "")

const baseName = (path: string): string => path.slice(path.lastIndexOf("/") + 1)

/** A note goes by the name of its file, as its links do. A written title is another name. */
export const readMarkdownNote = (
  path: string,
  text: string,
  readDay: ReadDay = readUsualDay,
): NoteText => {
  const [head = "", yaml = ""] = frontMatter.exec(text) ?? []
  const fields = fieldsOf(yaml)
  const title = baseName(withoutExtension(path)).trim()
  const written = unquote(fields.get("title")?.[0] ?? "")
  const aliases = [
    ...listOf(field(fields, "aliases")),
    ...listOf(field(fields, "alias")),
    ...(written ? [written] : []),
  ]
  return {
    title,
    aliases: [...new Set(aliases)].filter(alias => alias !== title),
    tags: [...new Set([...tagsOf(field(fields, "tags")), ...tagsOf(field(fields, "tag"))])],
    day: readDay(withoutExtension(path)) ?? readDay(title),
    fields: new Map([...fields].filter(([name]) => !known.has(name.toLowerCase()))),
    body: text.slice(head.length),
  }
}

const decodeName = (name: string): string => {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}

const states: readonly (readonly [RegExp, string])[] = [
  [/^(\s*- )(?:TODO|LATER|WAITING|WAIT|DOING|NOW|IN-PROGRESS) /, "$1[ ] "],
  [/^(\s*- )(?:DONE|CANCELED|CANCELLED) /, "$1[x] "],
  [/\{\{embed (\(\([\da-f-]+\)\))\}\}/gi, "$1"],
]

const outlineText = (lines: readonly string[]): string => {
  let isLog = false
  return lines
    .filter(line => {
      const text = line.trim()
      if (text === ":LOGBOOK:") isLog = true
      const isShown = !isLog && text !== "collapsed:: true"
      if (text === ":END:") isLog = false
      return isShown
    })
    .map(line => states.reduce((text, [mark, plain]) => text.replace(mark, plain), line))
    .join("\n")
}

const pageProperty = /^(?:- )?([\w-]+):: ?(.*)$/

/** Pages of an outliner: their properties stand in the first lines, and slashes are written out. */
export const readOutlineNote = (path: string, text: string, readDay: ReadDay): NoteText => {
  const lines = text.split("\n")
  const fields = new Map<string, string>()
  const others: string[] = []
  while (lines.length > 0) {
    const [, name, value] = pageProperty.exec(lines[0]!) ?? []
    if (name === undefined) break
    if (known.has(name)) fields.set(name, value!)
    else others.push(lines[0]!)
    lines.shift()
  }
  const names = (...keys: readonly string[]) =>
    keys
      .flatMap(key => (fields.get(key) ?? "").split(/[,，]/))
      .map(name => name.trim().replace(/^#?(?:\[\[(.*)\]\])?/, "$1"))
      .filter(Boolean)
  const file = decodeName(baseName(withoutExtension(path)).replaceAll("___", "/"))
  const title = fields.get("title")?.trim() || file
  return {
    title,
    aliases: names("alias", "aliases"),
    tags: names("tags", "tag"),
    day: readDay(title) ?? (path.includes("journals/") ? readDay(file) : null),
    body: outlineText([...others, ...lines]),
  }
}
