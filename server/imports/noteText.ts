/** Reads what a Markdown file of another application says about itself, beside its text. */
import { exportFileName } from "#model/kinds/svgImages.ts"
import { type ReadDay, readUsualDay } from "./dayNames.ts"
import { outlineText } from "./foreignMarkdown.ts"
import { fieldsOf, listOf, type NoteField, type NoteFields, textsOf } from "./noteFields.ts"

/** A file of a drawing tool. The first device that shows it draws its preview. */
export interface Drawing {
  /** The JSON text of the drawing tool. */
  readonly scene: string
  /** Pictures that lie beside the file, by their ids in the drawing. */
  readonly pictures: ReadonlyMap<string, string>
}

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
  /** Its letters were guessed: nothing in an old file says how they are written. */
  readonly isGuessed?: boolean
}

const known = new Set(["title", "alias", "aliases", "tag", "tags"])

const frontMatter = /^---[ \t]*\n(?:([\s\S]*?)\n)?---[ \t]*(?:\n|$)/

/** "#tag" and "[[tag]]" name the same one. */
const bareName = (name: string): string => name.trim().replace(/^#?(?:\[\[(.*)\]\])?/, "$1")

/** Only in a line without brackets are tags words. */
const tagsOf = (lines: readonly string[]): string[] | null => {
  const tags = listOf(lines)
  const isLine = lines.length === 1 && !/^\s*["'[]/.test(lines[0]!)
  return (
    (isLine ? tags?.flatMap(tag => tag.split(/\s+/)) : tags)?.map(bareName).filter(Boolean) ?? null
  )
}

const count = (text: string, character: RegExp): number => text.match(character)?.length ?? 0

/** Several of the usual characters in a row, as bytes. In the West, letters like these stand alone. */
const usualRuns = {
  gb18030: /(?:[\xA1-\xA3\xB0-\xD7][\xA1-\xFE]){2,}/g,
  big5: /(?:[\xA1-\xC6][\x40-\x7E\xA1-\xFE]){2,}/g,
  shift_jis: /(?:[\x81-\x83][\x40-\x7E\x80-\xFC]|[\x88-\x9F\xE0-\xEA][\x40-\x7E\x80-\xFC]){2,}/g,
  "windows-1251": /[\xA8\xB8\xC0-\xFF]{3,}/g,
} as const

/** How old programs on Windows wrote the text. */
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

/** Of the bytes 80 to 9F. Some versions of the decoder take them for invisible signs. */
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
  // A single damaged letter makes no other kind of text.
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

/** The heading that a text begins with, and how much of it that takes. */
export const headingOf = (body: string): { readonly title: string; readonly length: number } => {
  const [whole = "", heading = ""] = firstHeading.exec(body) ?? []
  return { title: heading.trim().replace(/\\([!-/:-@[-`{-~])/g, "$1"), length: whole.length }
}

/** The title that a file can't have for a name, such as "Why?" for "Why-". */
const fullTitle = (fileName: string, titles: readonly string[]): string | undefined =>
  titles.find(title => {
    const usual = exportFileName("", title, "", "md").slice(0, -3).normalize("NFC")
    return usual !== title && usual === fileName.replace(/ \(\d+\)$/, "")
  })

/** A note goes by the name of its file, as its links do. A written title is another name. */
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
  // A day has no other names, so that they have to stand in its text.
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

/** Pages of an outliner: their properties stand in the first lines, and slashes are written out. */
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
