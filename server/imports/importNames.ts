/** Finds the object that a name in an imported text means: one of the package, an existing or a new one. */
import { posix } from "node:path"
import { dailyNoteIdIn, importedId } from "#exchange/deterministicIds.ts"
import type { ReadDay } from "#exchange/foreignNotes/dayNames.ts"
import { withoutExtension } from "#exchange/foreignNotes/noteText.ts"
import { anchorOf } from "#exchange/markdown/anchors.ts"
import { isFileName } from "#exchange/markdown/linkTitles.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { limits } from "#model/limits.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { titlePathSteps } from "#model/titles/titlePaths.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { Row } from "../store/buckets.ts"
import { freeIdIn, mayWriteInSpace } from "../store/ownRows.ts"
import type { ReadStore } from "./readStore.ts"

/** An object that an import creates because a note names it. */
export interface NamedObject {
  readonly id: string
  readonly title: string
  readonly classId: string
  readonly properties: Readonly<Record<string, unknown>>
}

export interface LinkedHeading {
  readonly noteId: string
  /** Its entry in `headings`. */
  readonly key: string
}

export interface ImportNames {
  /** Gives a name to a note. False if another note of the import has it already. */
  claim(name: string, noteId: string, title: string): boolean
  claimFile(path: string, noteId: string): void
  /** Names the tag that stands for a folder. */
  claimFolder(path: string, tag: string): void
  /** The blocks that links lead to, each as the id of its note and the mark behind the block. */
  readonly markedBlocks: Set<string>
  /** The headings that links lead to, each as the id of its note, "#" and the heading's anchor. */
  readonly headings: Set<string>
  /** The heading that is meant by an address such as "Costs.md#winter", or by a name such as "Costs#Winter". */
  heading(target: string, from: string, isName: boolean): LinkedHeading | null
  file(target: string, from: string): string | null
  /** The note of that name. If there is none, it is created with the given class. */
  note(name: string, from: string, classId?: string): string | null
  tag(name: string, isKnown?: boolean): string | null
  day(date: string): string
  titleOf(noteId: string): string | undefined
  /** Returns the objects that were created since the last call. */
  takeNew(): NamedObject[]
  /** The names of tags that are too long. They stay text. */
  readonly tooLong: ReadonlySet<string>
}

const decode = (text: string): string => {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** The path in an address. Some programs for Windows write it with backslashes. */
const decodeTarget = (target: string): string =>
  decode(target.replace(/[?#].*$/s, "")).replaceAll("\\", "/")

/** The anchor of the heading at the end of an address or a name. */
export const headingAnchor = (target: string): string =>
  anchorOf(decode(target.slice(target.lastIndexOf("#") + 1)))

/** The path in the package that a note at `from` means by `target`. */
export const pathFrom = (from: string, target: string): string =>
  posix.join(posix.dirname(from), decodeTarget(target)).normalize("NFC")

/** The number of folders between two files. */
const distance = (from: string, to: string): number => {
  const [a, b] = [from, to].map(path => path.toLowerCase().split("/").slice(0, -1)) as [
    string[],
    string[],
  ]
  const shared = a.findIndex((folder, at) => folder !== b[at])
  return a.length + b.length - 2 * (shared < 0 ? a.length : shared)
}

export const createImportNames = (
  store: ReadStore,
  spaceId: string,
  readDay: ReadDay,
): ImportNames => {
  const files = new Map<string, string>()
  /** The paths of all files by their bare name, in lower case. */
  const pathsByName = new Map<string, string[]>()
  /** The notes of this import, and those that were here before, by the keys of their names. */
  const imported = new Map<string, string>()
  const existing = new Map<string, string>()
  const tags = new Map<string, string>()
  const days = new Map<string, string>()
  const titles = new Map<string, string>()
  let added: NamedObject[] = []

  const present = store.db.prepare<[string], Row>(
    `SELECT id, title, class_id, properties FROM objects
     WHERE space_id = ? AND deleted_at IS NULL AND purged_at IS NULL ORDER BY created_at, id`,
  )
  for (const { id, title, class_id: classId, properties } of present.iterate(spaceId)) {
    const values = parseJsonText(String(properties))
    const { date = null, aliases = [] } = isRecord(values) ? values : {}
    if (classId === classIds.dailyNote && isDayString(date) && !days.has(date)) days.set(date, id)
    const names = [title, ...(Array.isArray(aliases) ? aliases : [])].map(String)
    const map = classId === classIds.tag ? tags : existing
    for (const key of names.map(titleKey)) if (key && !map.has(key)) map.set(key, id)
    titles.set(id, String(title))
  }

  const add = (title: string, classId: string, properties = {}, id?: string): string => {
    const newId =
      id ?? freeIdIn(store, spaceId, "objects", importedId(spaceId, classId, titleKey(title)))
    added.push({ id: newId, title, classId, properties })
    titles.set(newId, title)
    return newId
  }

  const tooLong = new Set<string>()
  const tag: ImportNames["tag"] = (name, isKnown) => {
    const path = name
      .split("/")
      .map(part => part.trim())
      .filter(Boolean)
      .join("/")
    if (!titleKey(path) || (isKnown && !tags.has(titleKey(path)))) return null
    if (path.length > limits.name) {
      tooLong.add(path)
      return null
    }
    // Creates the tags above it first.
    for (const step of titlePathSteps(path)) {
      const key = titleKey(step.path)
      if (!tags.has(key)) tags.set(key, add(step.path, classIds.tag))
    }
    return tags.get(titleKey(path)) ?? null
  }

  const day: ImportNames["day"] = date => {
    let id = days.get(date)
    if (id === undefined) {
      const usual = dailyNoteIdIn(spaceId, date)
      // The usual id isn't free if the day's note was deleted for good.
      const isDeleted = (store.readRow("objects", usual)?.purged_at ?? null) !== null
      const isFree = !isDeleted && mayWriteInSpace(store, spaceId, "objects", usual)
      id = add(date, classIds.dailyNote, { date }, isFree ? usual : undefined)
      days.set(date, id)
    }
    return id
  }

  const findFile = (path: string): string | undefined =>
    files.get(withoutExtension(path).toLowerCase())

  /** The nearest file with this name, or with this end of its path. */
  const findNearest = (name: string, from: string): string | undefined => {
    const wanted = withoutExtension(name).toLowerCase()
    const [nearest] = (pathsByName.get(posix.basename(wanted)) ?? [])
      .filter(path => `/${path}`.endsWith(`/${wanted}`))
      .map(path => ({ path, steps: distance(from, path) }))
      .sort((a, b) => a.steps - b.steps)
    return nearest && files.get(nearest.path)
  }

  const find = (name: string, from: string): string | undefined => {
    const key = titleKey(withoutExtension(name))
    const path = name.normalize("NFC")
    return (
      (path.includes("/") ? findFile(path) : undefined) ??
      (/^\.{1,2}\//.test(name) ? findFile(pathFrom(from, name)) : undefined) ??
      findNearest(path, from) ??
      imported.get(key) ??
      existing.get(key) ??
      imported.get(titleKey(posix.basename(withoutExtension(name))))
    )
  }

  const headings = new Set<string>()

  const folderTags = new Map<string, string>()

  /** The folder with the rows of a table as notes. The table itself is a file of values beside it. */
  const findRows = (path: string): string | null => {
    const folder = /^(.+?)(?:_all)?\.csv$/i.exec(path)?.[1]?.toLowerCase()
    const title = folder === undefined ? undefined : folderTags.get(folder)
    return title === undefined ? null : tag(title)
  }

  const file: ImportNames["file"] = (target, from) => {
    if (/^(?:[a-z][\w+.-]*:|#|\/\/)/i.test(target)) return null
    const path = decodeTarget(target)
    // "/guides/start" begins at a folder above, and not always at the chosen one.
    const below = /^\/+(.*\/.*)/s.exec(path)?.[1]
    return (
      findFile(pathFrom(from, target)) ??
      findFile(path) ??
      (below && findNearest(below, from)) ??
      findRows(pathFrom(from, target))
    )
  }

  return {
    claim: (name, noteId, title) => {
      titles.set(noteId, title)
      const key = titleKey(name)
      if (!key || imported.has(key)) return imported.get(key) === noteId
      imported.set(key, noteId)
      return true
    },
    claimFile: (file, noteId) => {
      const path = withoutExtension(file).toLowerCase()
      const name = posix.basename(path)
      const namesakes = pathsByName.get(name) ?? []
      if (!files.has(path)) namesakes.push(path)
      pathsByName.set(name, namesakes)
      files.set(path, noteId)
    },
    claimFolder: (path, title) => folderTags.set(path.toLowerCase(), title),
    markedBlocks: new Set(),
    headings,
    heading: (target, from, isName) => {
      const at = target.indexOf("#")
      if (at <= 0 || headings.size === 0) return null
      const noteId = isName ? find(target.slice(0, at).trim(), from) : file(target, from)
      const key = `${noteId}#${headingAnchor(target)}`
      return noteId && headings.has(key) ? { noteId, key } : null
    },
    file,
    note: (name, from, classId = classIds.concept) => {
      const found = find(name, from)
      if (found !== undefined) return found
      // A link to a heading or a line of a note leads to the note.
      const [title = ""] = name.split(/[#^]/, 1)
      const trimmed = title.trim()
      if (!trimmed && name.startsWith("#")) return findFile(from) ?? null
      const other = trimmed === name ? undefined : find(trimmed, from)
      if (other !== undefined) return other
      const date = readDay(trimmed)
      if (date) return day(date)
      if (!titleKey(trimmed) || isFileName(trimmed)) return null
      const id = add(trimmed, classId)
      imported.set(titleKey(trimmed), id)
      return id
    },
    tag,
    tooLong,
    day,
    titleOf: id => titles.get(id),
    takeNew: () => {
      const taken = added
      added = []
      return taken
    },
  }
}
