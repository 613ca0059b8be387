/** Reads a Markdown file of another application: its title, other names, tags, day, fields and text. */
import { exportFileName } from "#model/kinds/svgImages.ts"
import { splitTitleSegments } from "#model/titles/titlePaths.ts"
import { type ReadDay, readUsualDay } from "./dayNames.ts"
import { outlineText } from "./foreignMarkdown.ts"
import { fieldsOf, listOf, type NoteField, type NoteFields, textsOf } from "./noteFields.ts"
import { lineText } from "./noteHtml.ts"

/** A drawing from another application. It has no preview until a device shows it. */
export interface Drawing {
  /** The drawing's data as JSON text. */
  readonly scene: string
  /** The paths of pictures beside the file, by their ids in the drawing. */
  readonly pictures: ReadonlyMap<string, string>
}

export interface NoteText {
  readonly title: string
  readonly aliases: readonly string[]
  readonly tags: readonly string[]
  /** The day, if the file is a daily note. */
  readonly day: string | null
  /** Fields that have no place among the other members. */
  readonly fields?: NoteFields
  readonly body: string
  readonly drawing?: Drawing
  /** The file doesn't name its encoding, which was therefore guessed. */
  readonly isGuessed?: boolean
}

const known = new Set(["title", "alias", "aliases", "tag", "tags"])

const frontMatter = /^---[ \t]*\n(?:([\s\S]*?)\n)?---[ \t]*(?:\n|$)/

/** Tags can be written as "tag", "#tag" or "[[tag]]". */
const bareName = (name: string): string => name.trim().replace(/^#?(?:\[\[(.*)\]\])?/, "$1")

/** Splits a line of tags at its blanks, unless it begins with a bracket or a quote. */
const tagsOf = (lines: readonly string[]): string[] | null => {
  const tags = listOf(lines)
  const isLine = lines.length === 1 && !/^\s*["'[]/.test(lines[0]!)
  return (
    (isLine ? tags?.flatMap(tag => tag.split(/\s+/)) : tags)?.map(bareName).filter(Boolean) ?? null
  )
}

export const withoutExtension = (path: string): string =>
  path.replace(/\.(?:md|markdown|txt)$/i, "")

export const baseName = (path: string): string => path.slice(path.lastIndexOf("/") + 1)

/**
 * Some applications put an id behind the name of each file and folder, as in "Trip 0a1b…", and have the page's
 * title as the first heading.
 */
export const withoutId = (name: string): string => name.replace(/(?<=.) [\da-f]{32}$/, "")

/** In characters. A longer line is no title. */
const longestHeading = 2000

/** A heading at the start of a text, with or without a line below it. */
const headingOf = (body: string): string => {
  const start = body.trimStart().slice(0, longestHeading)
  const [first = "", below] = start.split("\n", 2).map(line => line.trimEnd())
  if (first.length === longestHeading) return ""
  const heading = /^#[ \t]+(?=[^ \t])/.exec(first)?.[0]
  if (heading) return lineText(first.slice(heading.length).replace(/(?<=[^ \t])[ \t]+#+$/, ""))
  return /^=+$/.test(below ?? "") ? lineText(first) : ""
}

/** The name of the file that an export makes for a title. */
export const usualName = (title: string): string =>
  exportFileName("", title, "", "md").slice(0, -3).normalize("NFC")

/**
 * The full title, if the file's path only replaces characters that files can't have, or names its folders:
 * "Why?" for "Why-", and "Travel/Japan" for "Japan" in the folder "Travel".
 */
const fullTitle = (path: string, titles: readonly string[]): string | undefined => {
  const file = `/${withoutExtension(path).replace(/ \(\d+\)$/, "")}`
  return titles.find(title => {
    const steps = splitTitleSegments(title).segments.map(usualName)
    return [steps.join("/"), usualName(title)].some(
      usual => (usual !== title || steps.length > 1) && file.endsWith(`/${usual}`),
    )
  })
}

/** Reads a Markdown file. Links use its name, so that is the title; a written title is another name. */
export const readMarkdownNote = (
  path: string,
  text: string,
  readDay: ReadDay = readUsualDay,
): NoteText => {
  const [head = "", yaml = ""] = frontMatter.exec(text) ?? []
  const read = fieldsOf(yaml)
  const [fields, body] = read ? [read, text.slice(head.length)] : [[], text]
  const fileName = baseName(withoutExtension(path)).trim()
  const day = readDay(withoutExtension(path)) ?? readDay(fileName)
  const taken = new Set<NoteField>()
  const take = (readTexts: typeof textsOf, ...names: readonly string[]): string[] =>
    fields.flatMap(field => {
      const texts = names.includes(field.name.toLowerCase()) ? readTexts(field.lines) : null
      if (texts) taken.add(field)
      return texts ?? []
    })
  const tags = take(tagsOf, "tags", "tag")
  const written = take(textsOf, "title")
  const aliases = [...take(listOf, "aliases", "alias"), ...written]
  const name = withoutId(fileName)
  const heading = headingOf(body)
  const title =
    name === fileName ? (fullTitle(path, [heading, ...written]) ?? fileName) : heading || name
  // Daily notes can't have other names, so these stay in the text.
  const isName = ({ name, lines }: NoteField) =>
    !/^tags?$/i.test(name) && listOf(lines)?.some(alias => readDay(alias) !== day)
  return {
    title,
    aliases: [...new Set(aliases)].filter(alias => alias !== title),
    tags: [...new Set(tags)],
    day,
    fields: fields.filter(field => !taken.has(field) || (day !== null && isName(field))),
    body,
  }
}

const decodeName = (name: string): string => {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}

const pageProperty = /^(?:- )?([\w-]+):: ?(.*)$/

/** Reads a page of an outliner: its properties are in the first lines, and its file name encodes slashes. */
export const readOutlineNote = (path: string, text: string, readDay: ReadDay): NoteText => {
  const lines = text.split("\n")
  const fields = new Map<string, string>()
  const others: string[] = []
  while (lines.length > 0) {
    const [, name, value] = pageProperty.exec(lines[0]!) ?? []
    if (name === undefined) break
    if (known.has(name) && !fields.has(name)) fields.set(name, value!)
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
  const day = readDay(title) ?? (path.includes("journals/") ? readDay(file) : null)
  for (const name of day === null ? [] : ["alias", "aliases"]) {
    if (fields.has(name)) others.push(`${name}:: ${fields.get(name)}`)
  }
  return {
    title,
    aliases: names("alias", "aliases"),
    tags: names("tags", "tag"),
    day,
    body: outlineText([...others, ...lines]),
  }
}
