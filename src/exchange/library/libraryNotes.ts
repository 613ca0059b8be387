/** Writes the notes of an exported library as Markdown, for people and other programs. */
import { type BlockRow, blockFromRow, isoToMs } from "#exchange/rowMappers.ts"
import {
  type Block,
  type BlockSpec,
  type BlockTree,
  normalizePart,
  type ObjectPart,
  objectParts,
  treeKey,
} from "#model/blocks/block.ts"
import { kindCaps, knownKind } from "#model/blocks/blockKinds.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { contentDisplayText, wikiLinkMarkup } from "#model/content/contentText.ts"
import type { WikiLinkAttrs } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { exportFileName } from "#model/kinds/svgImages.ts"
import { readAppLink } from "#model/links/appLinks.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { type ObjectProperties, soundProperties } from "#model/objects/objectRecord.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { anchorOf } from "../markdown/anchors.ts"
import { documentLines, sectionLines } from "../markdown/markdownBlockWriter.ts"
import { escapeMarkdown, type MarkdownOptions } from "../markdown/markdownInlineWriter.ts"
import { buildTreeFromRows, treesFromRows } from "../treesFromRows.ts"
import { fileSteps, folderReader } from "./noteFolders.ts"
import { noteHead } from "./noteHead.ts"

/** A note or other object, which may be in the trash. */
export interface LibraryNote {
  readonly id: string
  readonly title: string
  readonly class_id: string
  readonly layout: string | null
  readonly deleted_at: string | null
  readonly created_at: string | null
  readonly updated_at: string | null
}

/** The earliest time that a zip file can hold. */
const firstFileTime = Date.UTC(1980, 0, 2)

/** The time of the note's file, by which other programs sort notes and another import dates them. */
export const noteFileTime = ({ updated_at }: LibraryNote): Date =>
  new Date(Math.max(firstFileTime, isoToMs(updated_at) ?? Date.now()))

/** When the note was written, if its file's time doesn't say the same day. */
const createdBefore = ({ class_id, created_at, updated_at }: LibraryNote): string | null => {
  const [created, updated] = [isoToMs(created_at), isoToMs(updated_at)]
  if (!created || !updated || class_id === classIds.dailyNote) return null
  const time = new Date(created).toISOString()
  return time.slice(0, 10) < new Date(updated).toISOString().slice(0, 10) ? time : null
}

export interface LibraryTexts {
  /** By id, the oldest first. */
  readonly objects: ReadonlyMap<string, LibraryNote>
  /** File names by the ids of the files. */
  readonly files: ReadonlyMap<string, string>
  readonly types: ReadonlyMap<string, ClassDefinition>
  /** The JSON text of the object's properties. */
  readonly propertiesOf: (objectId: string) => string | undefined
  readonly blockOf: (
    blockId: string,
  ) => Pick<BlockRow, "object_id" | "kind" | "content" | "props"> | undefined
}

/** The place of a line in its note. */
export type LinePlace = Pick<
  BlockRow,
  "id" | "object_id" | "part" | "parent_id" | "sort_key" | "kind"
>

/** In bytes. Linux and Android allow 255 for a file's name with its ending. */
const longestName = 250

/** The file name for a title, without its ending. `number` tells notes with the same title apart. */
const fileName = (title: string, number: number): string => {
  // Files that begin with a dot are hidden.
  const shown = title.replace(/^\./, "_.")
  const name = exportFileName("", shown, "untitled", "md").slice(0, -".md".length)
  const mark = number === 1 ? "" : ` (${number})`
  const bytes = new TextEncoder()
    .encode(name.normalize("NFC"))
    .subarray(0, longestName - mark.length)
  // The cut may have split a letter in two.
  return (
    new TextDecoder()
      .decode(bytes)
      .replace(/\uFFFD+$/, "")
      .trim() + mark
  )
}

/** No account has so many notes. */
const highestNumber = 999_999_999

/** The name of a folder for a step of a title. No system has folders that end in a dot. */
const folderName = (step: string): string => fileName(step, 1).replace(/\.+$/, "") || "untitled"

/**
 * Gives each note a file of its own, also on systems that ignore capitals. A title such as "Travel/Japan" is
 * a file in a folder.
 */
const createNames = () => {
  const taken = new Set<string>()
  /**
   * The number to try next for all names that begin alike, since a task that repeats can leave a thousand notes of
   * one title, and long titles can differ only in letters that a name has no room for.
   */
  const next = new Map<string, number>()
  return (steps: readonly string[]): string => {
    const folders = steps.slice(0, -1).map(step => `${folderName(step)}/`)
    const nameWith = (n: number) => folders.join("") + fileName(steps.at(-1)!, n)
    const start = nameWith(highestNumber).toLowerCase()
    for (let n = 1; ; n = Math.max(n + 1, next.get(start) ?? 0)) {
      const name = nameWith(n)
      const key = name.toLowerCase()
      if (taken.has(key)) continue
      taken.add(key)
      if (n > 1) next.set(start, n + 1)
      return name
    }
  }
}

/** Lines that are nested deeper all go on one level: nobody writes so, and they are written recursively. */
const deepest = 500

const isTooDeep = (tree: BlockTree): boolean => {
  let ids = childrenOf(tree, null)
  for (let depth = 0; ids.length > 0; depth++) {
    if (depth > deepest) return true
    ids = ids.flatMap(id => childrenOf(tree, id))
  }
  return false
}

/** Returns a function that reads an outline of a note. The lines' texts and props are read when they are asked for. */
const createSpecReader = (places: readonly LinePlace[], { blockOf }: LibraryTexts) => {
  const rows = places.map(
    ({ id, object_id, part, parent_id, sort_key, kind }): BlockRow => ({
      ...{ id, object_id, part, parent_id, sort_key, kind },
      ...{ content: "[]", props: null, collapsed: 0, created_at: 0, last_updated: 0 },
    }),
  )
  const rowOf = new Map(rows.map(row => [row.id, row]))
  let latest: Block | undefined
  const read = (id: string): Block => {
    // A line is asked several times in a row.
    if (latest?.id !== id) latest = blockFromRow({ ...rowOf.get(id)!, ...blockOf(id) })
    return latest
  }
  const specOf = (tree: BlockTree, id: string): BlockSpec => {
    const { kind } = tree.blocks.get(id)!
    const below = childrenOf(tree, id)
    return {
      get content() {
        return read(id).content
      },
      ...(kind && { kind }),
      get props() {
        return read(id).props ?? {}
      },
      ...(below.length > 0 && { children: below.map(child => specOf(tree, child)) }),
    }
  }
  const trees = treesFromRows(rows)
  return (objectId: string, part: ObjectPart): readonly BlockSpec[] => {
    let tree = trees.get(treeKey(objectId, part))
    if (!tree) return []
    if (isTooDeep(tree)) {
      const ofPart = rows.filter(row => normalizePart(row.part) === part)
      tree = buildTreeFromRows(ofPart.map(row => ({ ...row, parent_id: null })))
    }
    return childrenOf(tree, null).map(id => specOf(tree, id))
  }
}

interface NoteWriter {
  /** The files of the notes that aren't in the trash, with their folders and without their ending. */
  readonly names: ReadonlyMap<string, string>
  /** Writes a note line by line. The text of each is only read when it has come. */
  readonly write: (object: LibraryNote, places: readonly LinePlace[]) => Iterable<string>
}

export const createNoteWriter = (library: LibraryTexts): NoteWriter => {
  const { objects, files, types, propertiesOf, blockOf } = library
  const nameOf = createNames()
  const names = new Map<string, string>()
  const valuesOf = (id: string): ObjectProperties => {
    const values = parseJsonText(propertiesOf(id) ?? "{}")
    return isRecord(values) ? soundProperties(values) : {}
  }
  const live = [...objects.values()].filter(object => object.deleted_at === null)
  const folderOf = folderReader(live, valuesOf)
  for (const note of live) names.set(note.id, nameOf(fileSteps(note.title, folderOf(note))))
  const titleOf = (id: string): string => objects.get(id)?.title ?? id
  /** Links name the file of a note, since other programs look for it by that name. */
  const linkTo = ({ id, label, title: wanted }: WikiLinkAttrs): string => {
    const title = objects.get(id)?.title ?? wanted ?? id
    const name = names.get(id) ?? title
    const shown = label || title
    return wikiLinkMarkup({ id: "", title: name, ...(shown !== name && { label: shown }) }, titleOf)
  }
  const headOf = (note: LibraryNote): string => {
    const { id, class_id: classId } = note
    const known = (other: string) => objects.get(other)?.title
    const link = (other: string) => linkTo({ id: other })
    return noteHead(classId, types.get(classId), valuesOf(id), known, link, createdBefore(note))
  }
  /** Writes a block reference as the block's text with a link to its note: other programs know no ids. */
  const writeReference = (id: string): string => {
    const block = blockOf(id)
    if (!block) return `((${id}))`
    const text = contentDisplayText(readStoredContent(block.content), titleOf)
    const label = text.replace(/\s+/g, " ").trim()
    const name = names.get(block.object_id)
    if (!label || !name || !kindCaps(knownKind(block.kind)).sectionHeading) {
      return linkTo({ id: block.object_id, ...(label && { label }) })
    }
    const heading = label.replace(/[#^|[\]]+/g, " ")
    return wikiLinkMarkup({ id: "", title: `${name}#${heading}`, label }, titleOf)
  }
  const options: MarkdownOptions = {
    objectTitle: titleOf,
    objectLink: linkTo,
    blockRef: writeReference,
    isTag: id => objects.get(id)?.class_id === classIds.tag,
    fileName: id => files.get(id) ?? id,
    isFile: true,
  }

  /** The way from a note's file to the folder of all notes. */
  const upFrom = (noteId: string): string =>
    "../".repeat((names.get(noteId) ?? "").split("/").length - 1)

  /** Links to blocks name the heading there, or else the note's file. */
  const addressFrom =
    (noteId: string) =>
    (href: string): string => {
      const blockId = readAppLink(href)?.blockId
      const block = blockId && blockOf(blockId)
      if (!block) return href
      const anchor = anchorOf(contentDisplayText(readStoredContent(block.content), titleOf))
      const file =
        block.object_id === noteId ? "" : `${upFrom(noteId)}${names.get(block.object_id)}.md`
      return encodeURI(file) + (anchor && `#${anchor}`)
    }

  function* write(object: LibraryNote, places: readonly LinePlace[]): Generator<string> {
    const { id, title, layout } = object
    const noteOptions = { ...options, address: addressFrom(id), assetFolder: `${upFrom(id)}assets` }
    const linesOf = layout === "document" ? documentLines : sectionLines
    const specsOf = createSpecReader(places, library)
    yield `${headOf(object)}# ${escapeMarkdown(title, options)}\n`
    for (const part of objectParts) {
      let isBegun = false
      for (const line of linesOf(specsOf(id, part), noteOptions)) {
        if (!isBegun) yield part === "notes" ? "\n" : `\n**${part}**\n\n`
        isBegun = true
        yield `${line}\n`
      }
    }
  }

  return { names, write }
}
