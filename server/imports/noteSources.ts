/** Finds the notes in a package. Each application has its own way to store them. */

import { dayReader, type ReadDay, readUsualDay } from "#exchange/foreignNotes/dayNames.ts"
import { readDrawingNote } from "#exchange/foreignNotes/drawingNotes.ts"
import { folderReaders, isPlainText } from "#exchange/foreignNotes/folderNotes.ts"
import type { NoteMarkup } from "#exchange/foreignNotes/noteHtml.ts"
import type { NoteText } from "#exchange/foreignNotes/noteText.ts"
import {
  type FolderSource,
  type ImportReason,
  isNotePath,
  isPicturePath,
  maxDrawingBytes,
  maxManifestBytes,
  maxNoteBytes,
  type ReadableSource,
} from "#exchange/importSources.ts"
import { exportFolder, isExportedLibrary } from "#exchange/library/noteFolders.ts"
import { isDrawingPath } from "#model/links/mediaFiles.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { decodeNote, decodeText } from "./decodeText.ts"
import { type JournalPlace, journalFiles } from "./journalFiles.ts"
import {
  type ImportPackage,
  type PackageFile,
  PackageRefused,
  parsePackedJson,
} from "./openPackage.ts"

/** Applications from which notes are imported one by one. The other source is an exported library. */
export type NoteSource = Exclude<ReadableSource, "plenk-os">

export interface SourceNote {
  /** The file's path in the package. */
  readonly path: string
  /** Epoch milliseconds, or 0 if unknown. */
  readonly changedAt: number
  readonly markup: NoteMarkup
  /**
   * For files of a folder, reading and decoding wait until this is called. Notes from HTML pages
   * are parsed beforehand, and this just hands them out.
   */
  readonly read: () => Promise<NoteText>
}

/**
 * Reports a single file that was left out while the others go on. A package that is refused as a
 * whole throws `PackageRefused` instead.
 */
export interface ImportProblem {
  readonly code: string
  readonly detail: Readonly<Record<string, string | number | readonly string[]>>
}

export interface SourceContent {
  readonly notes: readonly SourceNote[]
  readonly images: readonly PackageFile[]
  readonly problems: readonly ImportProblem[]
  /** A tag for all imported notes, by which they can be found together. */
  readonly tag: string | null
  readonly bullets: boolean
  /** Whether the folders say where a note belongs. */
  readonly hasFolders: boolean
  /** Whether pictures can be named without their folder. */
  readonly linksByName: boolean
  /** Reads the names of daily notes. */
  readonly readDay: ReadDay
}

/** The most values in the settings of an application, and in the list of a package's files. */
const mostSettings = 1_000_000

/**
 * A file that is absent, too large or holds something other than an object gives an empty record,
 * so callers can take settings out of the result at once. They still have to test the type of each
 * value.
 */
const readJson = async (file: PackageFile | undefined): Promise<Record<string, unknown>> => {
  if (!file || file.size > maxManifestBytes) return {}
  const manifest = parsePackedJson(decodeNote(await file.read()), mostSettings)
  return isRecord(manifest) ? manifest : {}
}

/** Converts a date format from the outliner's letters to those of `dayReader`. */
const outlinerFormat = (format: string): string =>
  format.replace(/'([^']*)'|do|dd?|y+|E+/g, (part, literal?: string) => {
    if (literal !== undefined) return `[${literal}]`
    // The pattern tries "do" before "dd?", or its "d" would be taken alone. "EEEE, do MMM yyyy"
    // becomes "dddd, Do MMM YYYY"; the letters of months match nothing and stay.
    if (part === "do") return "Do"
    return part.startsWith("d") ? part.toUpperCase() : part.startsWith("y") ? "YYYY" : "dddd"
  })

interface FolderRules {
  readonly refusal: ImportReason
  readonly tag: string
  readonly hasFolders: boolean
  /** The forms of the names of daily notes, from the application's settings. */
  readonly dayFormats: (files: ImportPackage["files"]) => Promise<readonly string[]>
  /** Where the journal is, from the application's settings. Without it, every date belongs to the journal. */
  readonly journalPlace?: (files: ImportPackage["files"]) => Promise<JournalPlace>
}

const dailySettings = ".obsidian/daily-notes.json"
const appSettings = ".obsidian/app.json"

const folderRules: Readonly<Record<FolderSource, FolderRules>> = {
  logseq: {
    refusal: "not_logseq_graph",
    tag: "Logseq",
    hasFolders: false,
    dayFormats: async files => {
      const file = files.get("logseq/config.edn")
      const config = file && file.size <= maxNoteBytes ? decodeNote(await file.read()) : ""
      // No semicolon may stand before the setting's name, since it starts a comment in EDN and so
      // switches the setting off.
      const setting = /^[^;\n]*:journal\/(?:page-title|file-name)-format\s+"([^"\n]+)"/gm
      return Array.from(config.matchAll(setting), ([, format]) => outlinerFormat(format!))
    },
  },
  obsidian: {
    refusal: "not_obsidian_vault",
    tag: "Obsidian",
    hasFolders: true,
    dayFormats: async files => {
      const { format } = await readJson(files.get(dailySettings))
      return typeof format === "string" && format ? [format] : []
    },
    journalPlace: async files => {
      const { folder } = await readJson(files.get(dailySettings))
      // "/Journal/" becomes "Journal". A mere "/" becomes empty, which counts as no setting below.
      const named = typeof folder === "string" ? folder.replace(/^\/+|\/+$/g, "") : ""
      if (named) return { folder: named, isWhole: true }
      // Without a setting, daily notes lie beside all folders, as they do in our own exports.
      const isExport = isExportedLibrary([...files.keys()].filter(isNotePath))
      return { folder: isExport ? exportFolder.slice(0, -1) : "", isWhole: false }
    },
  },
}

/**
 * Files that are neither notes nor drawings nor pictures are passed over without a report. Notes
 * and drawings above their limit become problems.
 */
const markdownFiles = (
  files: readonly PackageFile[],
  readNote: (path: string, text: string) => NoteText,
  times: Readonly<Record<string, unknown>>,
): Pick<SourceContent, "notes" | "images" | "problems"> => {
  const notes: SourceNote[] = []
  const problems: ImportProblem[] = []
  for (const file of files) {
    const { path } = file
    const isDrawing = isDrawingPath(path)
    // Drawings are recognised first, so one whose path also counts as a note's still gets the
    // limit and the reader for drawings.
    const limit = isDrawing ? maxDrawingBytes : maxNoteBytes
    if (!isDrawing && !isNotePath(path)) continue
    if (file.size > limit) {
      const detail = { path, size: file.size, limit }
      problems.push({ code: "file_too_large", detail })
    } else {
      const time = times[path]
      // The manifest's time wins over the file's own if it is a plausible number of milliseconds:
      // from 0 to below 1e14, which lies after the year 5000.
      const changedAt = typeof time === "number" && time >= 0 && time < 1e14 ? time : file.changedAt
      const read = async () => {
        const { text, isGuessed } = decodeText(await file.read())
        const note = (isDrawing ? readDrawingNote : readNote)(path, text)
        return isGuessed ? { ...note, isGuessed } : note
      }
      notes.push({ path, changedAt, markup: isPlainText(path) ? "plain" : "markdown", read })
    }
  }
  return { notes, images: files.filter(({ path }) => isPicturePath(path)), problems }
}

const folderContent = async (
  { files }: ImportPackage,
  source: FolderSource,
): Promise<SourceContent> => {
  // The functions and the refusal are taken out here so that they don't get into the result, into
  // which `rules` is spread with the tag and `hasFolders`.
  const { refusal, dayFormats, journalPlace, ...rules } = folderRules[source]
  const { readNote, bullets } = folderReaders[source]
  const manifest = await readJson(files.get("plenk-os-folder.json"))
  // The manifest has to name the application that the caller chose, so a folder packed for one
  // isn't read by the rules of another. This stands before settings and notes are read.
  if (manifest.format !== "plenk-os-folder" || manifest.source !== source) {
    throw new PackageRefused(refusal)
  }
  const times = isRecord(manifest.files) ? manifest.files : {}
  const readDay = dayReader(await dayFormats(files))
  const notePaths = [...files.keys()].filter(isNotePath)
  const journal = journalPlace && journalFiles(notePaths, readDay, await journalPlace(files))
  // Without a journal place, each note gets the full day reader. Otherwise, notes outside the
  // journal get one that returns null for every name, while the returned content still carries the
  // full reader.
  const read = (path: string, text: string) =>
    readNote(path, text, !journal || journal.has(path) ? readDay : () => null)
  const linksByName = files.has(dailySettings) || files.has(appSettings)
  const content = markdownFiles([...files.values()], read, times)
  return { ...content, ...rules, bullets, linksByName, readDay }
}

const entities: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
}

/**
 * Works in a single pass, so an ampersand that comes out of one entity can't start a second one.
 * Names that aren't in the table stay as written.
 */
const decodeEntities = (text: string): string =>
  text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w{2,6}));/gi, (whole, decimal, hex, name) => {
    const code = decimal ? Number(decimal) : hex ? Number.parseInt(hex, 16) : null
    if (code === null) return entities[String(name).toLowerCase()] ?? whole
    // `String.fromCodePoint` throws above 0x10ffff, so such numbers stay as text, as does zero.
    // Hexadecimal 41 is 65 and gives "A".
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
 * Gives null for an empty value as well as for an absent one. Values must stand in double quotes,
 * and the white space required before the name keeps "data-class" from passing as "class".
 */
const attribute = (tag: string, name: string): string | null =>
  decodeEntities(new RegExp(`\\s${name}\\s*=\\s*"([^"]*)"`, "i").exec(tag)?.[1] ?? "") || null

interface MemoLine {
  text: string
  /** Only for items of a numbered list. */
  number?: number
}

interface Memo {
  /**
   * Stays null until a date is read from the memo's time element. `memoDays` leaves out memos
   * without one.
   */
  day: string | null
  time: string
  /**
   * Holds at least one line from the start, since adding text and ending a line both reach for the
   * last one.
   */
  lines: MemoLine[]
}

const tagOrText = /<(\/?)([a-z][a-z\d]*)\b([^<>]*)>|([^<]+|<)/gi

/**
 * Goes through tags and text once and writes Markdown into the last line of the newest memo.
 * Nesting isn't tracked: a few variables hold what the latest tags said, and a memo goes on until
 * the next one begins.
 */
const readMemos = (html: string): Memo[] => {
  const memos: Memo[] = []
  let memo: Memo | undefined
  let isTime = false
  let skipped: string | null = null
  /** The items so far of the innermost list, if it is a numbered one. */
  let items: number | null = null
  const add = (text: string) => {
    if (memo) memo.lines.at(-1)!.text += text
  }
  const endLine = () => {
    // A last line that is still blank is used again, so neighbouring tags that break lines don't
    // pile up empty ones.
    if (memo && memo.lines.at(-1)!.text.trim()) memo.lines.push({ text: "" })
  }
  for (const [, slash, tag, attributes = "", text] of html.matchAll(tagOrText)) {
    const name = tag?.toLowerCase()
    // Inside a script or style element, everything is ignored up to the end tag of the same name,
    // or its code would become text of a memo.
    if (skipped !== null) {
      if (slash && name === skipped) skipped = null
      continue
    }
    if (name === undefined) {
      const plain = decodeEntities(text!).replace(/\s+/g, " ")
      const time = isTime ? /(\d{4}-\d{2}-\d{2})\s+(\d{2}:\d{2})/.exec(plain) : null
      // The time element fills the memo's fields and not its lines: "2024-03-05 08:30:12" sets the
      // day "2024-03-05" and the time "08:30". Other text gets backslashes, so that Markdown
      // doesn't take a typed star or bracket for markup.
      if (memo && time) [, memo.day, memo.time] = time as unknown as [string, string, string]
      else if (!isTime) add(plain.replace(/[\\`*_~=<>&$[\]]/g, "\\$&"))
      continue
    }
    if (!slash && (name === "script" || name === "style")) skipped = name
    const kind = slash ? null : attribute(attributes, "class")
    if (name === "div" && kind === "memo") {
      memos.push((memo = { day: null, time: "", lines: [{ text: "" }] }))
    }
    // Each div tag sets this anew, and an end tag has no class, so text behind the time element
    // belongs to the memo again.
    if (name === "div") isTime = kind === "time"
    if (marks[name]) add(marks[name]!)
    else if (name === "u") add(`<${slash}u>`)
    else if (name === "img" && !slash) {
      endLine()
      add(`![](<${attribute(attributes, "src")}>)`)
      endLine()
    } else if (lineTags.has(name)) endLine()
    if (name === "ol" || name === "ul") items = name === "ol" && !slash ? 0 : null
    // `endLine` has already run for this tag, so the number lands on the item's own new line. A
    // numbered list starts with 0, and its first item gets 1.
    if (name === "li" && !slash && memo && items !== null) memo.lines.at(-1)!.number = ++items
  }
  return memos
}

/** Escapes what Markdown would take for a list or a heading. */
const withPlainStart = (line: string): string =>
  line.replace(/^(?:[-+](?=\s)|#+(?=\s))/, "\\$&").replace(/^(\d+)([.)])(?=\s)/, "$1\\$2")

/** All memos of each day, sorted by time. The further lines of a memo are below its first. */
const memoDays = (html: string): ReadonlyMap<string, string> => {
  const days = new Map<string, string>()
  const memos = readMemos(html).filter(({ day }) => day !== null)
  // Times can be compared as text because hours and minutes have two digits each. Sorting all days
  // together is enough, since the loop keeps this order within each day.
  for (const { day, time, lines } of memos.sort((a, b) => (a.time < b.time ? -1 : 1))) {
    const [first, ...rest] = lines.filter(line => line.text.trim())
    if (!first) continue
    const start = first.number ? `${first.number}. ` : ""
    const below = rest.map(
      ({ text, number }) => `  ${number ? `${number}.` : "-"} ${withPlainStart(text.trim())}`,
    )
    // A memo of 08:30 with the line "Buy" and the numbered items "milk" and "tea" becomes "- 08:30
    // Buy", with "1. milk" and "2. tea" indented by two spaces below it.
    const text = [`- ${time} ${start}${first.text.trim()}`, ...below].join("\n")
    const before = days.get(day!)
    days.set(day!, before === undefined ? text : `${before}\n${text}`)
  }
  return days
}

/** Reads the HTML pages that a memo application exports. Each day becomes a daily note. */
const memoContent = async ({ files }: ImportPackage): Promise<SourceContent> => {
  const pages = [...files.values()].filter(({ path }) => /\.html?$/i.test(path))
  if (pages.length === 0) throw new PackageRefused("not_flomo_export")
  const notes: SourceNote[] = []
  for (const page of pages) {
    // One page that is too large refuses the whole package, whereas a folder reports the file and
    // goes on. That is why the list of problems is empty here.
    if (page.size > maxManifestBytes) throw new PackageRefused("too_big_to_process")
    for (const [day, body] of memoDays(decodeNote(await page.read()))) {
      const note = { title: day, aliases: [], tags: [], day, body }
      // The day stands behind the page's path, so a day that occurs in two pages gives two notes
      // with different paths.
      notes.push({
        path: `${page.path}/${day}`,
        changedAt: 0,
        markup: "markdown",
        read: async () => note,
      })
    }
  }
  // Pages without a single dated memo that has text are refused too, and don't pass as an import
  // of nothing.
  if (notes.length === 0) throw new PackageRefused("not_flomo_export")
  const images = [...files.values()].filter(({ path }) => isPicturePath(path))
  const rules = {
    tag: null,
    bullets: false,
    hasFolders: false,
    linksByName: true,
    readDay: readUsualDay,
  }
  return { notes, images, problems: [], ...rules }
}

/** Finds the notes that an application has exported. */
export const noteReaders: Readonly<
  Record<NoteSource, (content: ImportPackage) => Promise<SourceContent>>
> = {
  logseq: content => folderContent(content, "logseq"),
  obsidian: content => folderContent(content, "obsidian"),
  flomo: memoContent,
}
