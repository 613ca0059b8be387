/** Reads a Markdown file of another application: its title, other names, tags, day, fields and text. */
import { exportFileName } from "#model/kinds/svgImages.ts"
import { type ReadDay, readUsualDay } from "./dayNames.ts"
import { outlineText } from "./foreignMarkdown.ts"
import { fieldsOf, listOf, type NoteField, type NoteFields, textsOf } from "./noteFields.ts"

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

const count = (text: string, character: RegExp): number => text.match(character)?.length ?? 0

/** Byte patterns of several usual characters in a row. In Western texts such letters stand alone. */
const usualRuns = {
  gb18030: /(?:[\xA1-\xA3\xB0-\xD7][\xA1-\xFE]){2,}/g,
  big5: /(?:[\xA1-\xC6][\x40-\x7E\xA1-\xFE]){2,}/g,
  shift_jis: /(?:[\x81-\x83][\x40-\x7E\x80-\xFC]|[\x88-\x9F\xE0-\xEA][\x40-\x7E\x80-\xFC]){2,}/g,
  "windows-1251": /[\xA8\xB8\xC0-\xFF]{3,}/g,
} as const

/** Guesses the encoding of a text from an old program on Windows. */
const guessEncoding = (bytes: Buffer): string => {
  const text = bytes.toString("latin1")
  const countHigh = (part: string) => count(part, /[\x80-\xFF]/g)
  const [best] = Object.entries(usualRuns)
    .map(([encoding, usual]) => ({
      encoding,
      found: countHigh((text.match(usual) ?? []).join("")),
    }))
    .sort((a, b) => b.found - a.found)
  return best!.found > countHigh(text) * 0.7 ? best!.encoding : "windows-1252"
}

/** The characters for the bytes 80 to 9F. Some versions of the decoder read them as control characters. */
const westernSigns = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ"

const decodeBytes = (bytes: Buffer, encoding: string): string =>
  encoding === "windows-1252"
    ? bytes
        .toString("latin1")
        .replace(/[\x80-\x9F]/g, sign => westernSigns[sign.charCodeAt(0) - 0x80]!)
    : new TextDecoder(encoding).decode(bytes)

const markedEncodings: Readonly<Record<string, string>> = { fffe: "utf-16le", feff: "utf-16be" }

interface DecodedText {
  readonly text: string
  readonly isGuessed: boolean
}

export const decodeText = (bytes: Buffer): DecodedText => {
  const usual = bytes.toString("utf8")
  // A few damaged letters don't make it another encoding.
  const isOther =
    usual.includes("\uFFFD") && count(usual, /\uFFFD/g) > count(usual, /[^\0-\x7F\uFFFD]/g)
  const marked = markedEncodings[bytes.toString("hex", 0, 2)]
  const text = isOther ? decodeBytes(bytes, marked ?? guessEncoding(bytes)) : usual
  return {
    text: text.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n"),
    isGuessed: isOther && marked === undefined,
  }
}

export const decodeNote = (bytes: Buffer): string => decodeText(bytes).text

export const withoutExtension = (path: string): string => path.replace(/\.md$/i, "")

const baseName = (path: string): string => path.slice(path.lastIndexOf("/") + 1)

const firstHeading = /^\s*#[ \t]+([^\n]+)(?:\n|$)/

/** The heading at the start of a text, and the length of its line. */
export const headingOf = (body: string): { readonly title: string; readonly length: number } => {
  const [whole = "", heading = ""] = firstHeading.exec(body) ?? []
  return { title: heading.trim().replace(/\\([!-/:-@[-`{-~])/g, "$1"), length: whole.length }
}

/** The full title, if the file's name only replaces characters that files can't have: "Why?" for "Why-". */
const fullTitle = (fileName: string, titles: readonly string[]): string | undefined =>
  titles.find(title => {
    const usual = exportFileName("", title, "", "md").slice(0, -3).normalize("NFC")
    return usual !== title && usual === fileName.replace(/ \(\d+\)$/, "")
  })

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
  const title = fullTitle(fileName, [headingOf(body).title, ...written]) ?? fileName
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
