/** The notes of a library as Markdown, for people and other programs. */
import type { BlockRow } from "#exchange/rowMappers.ts"
import { objectParts, treeKey } from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { contentDisplayText, wikiLinkMarkup } from "#model/content/contentText.ts"
import type { WikiLinkAttrs } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { exportFileName } from "#model/kinds/svgImages.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import {
  blocksToMarkdownDocument,
  blocksToMarkdownSections,
} from "../markdown/markdownBlockWriter.ts"
import { escapeMarkdown, type MarkdownOptions } from "../markdown/markdownInlineWriter.ts"
import { treesFromRows } from "../treesFromRows.ts"
import { noteHead } from "./noteHead.ts"

/** An object that isn't deleted for good. */
export interface LibraryNote {
  readonly id: string
  readonly title: string
  readonly class_id: string
  readonly layout: string | null
  readonly deleted_at: string | null
}

export interface LibraryTexts {
  /** By id, the first made first. */
  readonly objects: ReadonlyMap<string, LibraryNote>
  /** The names of the files by their ids. */
  readonly files: ReadonlyMap<string, string>
  readonly types: ReadonlyMap<string, ClassDefinition>
  /** As stored. */
  readonly propertiesOf: (objectId: string) => string | undefined
  readonly blockOf: (
    blockId: string,
  ) => { readonly object_id: string; readonly content: string } | undefined
}

/** In bytes, which Linux and Android count: with its ending, a file's name has up to 255. */
const longestName = 250

/** Without its ending. */
const fileName = (title: string, number: number): string => {
  const name = exportFileName("", title, "untitled", "md").slice(0, -".md".length)
  const mark = number === 1 ? "" : ` (${number})`
  const bytes = new TextEncoder()
    .encode(name.normalize("NFC"))
    .subarray(0, longestName - mark.length)
  // The cut may go through a letter.
  return (
    new TextDecoder()
      .decode(bytes)
      .replace(/\uFFFD+$/, "")
      .trim() + mark
  )
}

/** Names that no other file has, also where capitals don't count. */
const createNames = () => {
  const taken = new Set<string>()
  /** The next number of a title: a task may have been done a thousand times. */
  const next = new Map<string, number>()
  return (title: string): string => {
    for (let n = next.get(title) ?? 1; ; n++) {
      const name = fileName(title, n)
      const key = name.toLowerCase()
      if (taken.has(key)) continue
      taken.add(key)
      next.set(title, n + 1)
      return name
    }
  }
}

export interface NoteWriter {
  /** Of the notes that aren't in the trash: the names of their files, without an ending. */
  readonly names: ReadonlyMap<string, string>
  readonly write: (object: LibraryNote, rows: readonly BlockRow[]) => string
}

export const createNoteWriter = (library: LibraryTexts): NoteWriter => {
  const { objects, files, types, propertiesOf, blockOf } = library
  const nameOf = createNames()
  const names = new Map<string, string>()
  for (const { id, title, deleted_at: deletedAt } of objects.values()) {
    if (deletedAt === null) names.set(id, nameOf(title))
  }
  const titleOf = (id: string): string => objects.get(id)?.title ?? id
  /** Other programs look for a file of the name that the link says. */
  const linkTo = ({ id, label, title: wanted }: WikiLinkAttrs): string => {
    const title = objects.get(id)?.title ?? wanted ?? id
    const name = names.get(id) ?? title
    const shown = label || title
    return wikiLinkMarkup({ id: "", title: name, ...(shown !== name && { label: shown }) }, titleOf)
  }
  const headOf = ({ id, class_id: classId }: LibraryNote): string => {
    const values = parseJsonText(propertiesOf(id) ?? "{}")
    const known = (other: string) => objects.get(other)?.title
    const link = (other: string) => linkTo({ id: other })
    return noteHead(classId, types.get(classId), isRecord(values) ? values : {}, known, link)
  }
  /** Other programs know no ids: they get the text, as a link to the note that it stands in. */
  const writeReference = (id: string): string => {
    const block = blockOf(id)
    if (!block) return `((${id}))`
    const text = contentDisplayText(readStoredContent(block.content), titleOf)
    const label = text.replace(/\s+/g, " ").trim()
    return linkTo({ id: block.object_id, ...(label && { label }) })
  }
  const options: MarkdownOptions = {
    objectTitle: titleOf,
    objectLink: linkTo,
    blockRef: writeReference,
    isTag: id => objects.get(id)?.class_id === classIds.tag,
    fileName: id => files.get(id) ?? id,
    isFile: true,
  }

  const textOf = (object: LibraryNote, rows: readonly BlockRow[]): string => {
    const { id, title, layout } = object
    const trees = treesFromRows(rows)
    const toMarkdown = layout === "document" ? blocksToMarkdownDocument : blocksToMarkdownSections
    const parts = objectParts.flatMap(part => {
      const tree = trees.get(treeKey(id, part))
      const text = tree && toMarkdown(specsFromTree(tree, childrenOf(tree, null)), options)
      if (!text) return []
      return part === "notes" ? [text] : [`**${part}**`, text]
    })
    return `${headOf(object)}${[`# ${escapeMarkdown(title, options)}`, ...parts].join("\n\n")}\n`
  }

  return {
    names,
    write: (object, rows) => {
      try {
        return textOf(object, rows)
      } catch (error) {
        if (!(error instanceof RangeError)) throw error
        // Nested deeper than anyone writes, and than a program can follow: its lines stand one by one.
        return textOf(
          object,
          rows.map(row => ({ ...row, parent_id: null })),
        )
      }
    },
  }
}
