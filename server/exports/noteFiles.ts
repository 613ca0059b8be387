import type { ZipFile } from "yazl"
import {
  blocksToMarkdownDocument,
  blocksToMarkdownSections,
} from "#exchange/markdown/markdownBlockWriter.ts"
import type { MarkdownOptions } from "#exchange/markdown/markdownInlineWriter.ts"
import { blockColumns, blockRowFromSql } from "#exchange/rowMappers.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import { objectParts, treeKey } from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { contentDisplayText, wikiLinkMarkup } from "#model/content/contentText.ts"
import { readStoredContent, type WikiLinkAttrs } from "#model/content/inlineContent.ts"
import { exportFileName } from "#model/kinds/svgImages.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { Row } from "../store/buckets.ts"
import { spaceTypes } from "../store/spaceTypes.ts"
import { addMadeFile, type Library, type LibraryObject } from "./libraryPackage.ts"
import { noteHead } from "./noteHead.ts"

/** In bytes, which Linux and Android count: with its ending, a file's name has up to 255. */
const longestName = 250

/** Without its ending. */
const fileName = (title: string, number: number): string => {
  const name = exportFileName("", title, "untitled", "md").slice(0, -".md".length)
  const mark = number === 1 ? "" : ` (${number})`
  const bytes = Buffer.from(name.normalize("NFC")).subarray(0, longestName - mark.length)
  // The cut may go through a letter.
  return (
    bytes
      .toString()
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

/** The notes that aren't in the trash as Markdown, each written when its turn comes. */
export const addNoteFiles = (zip: ZipFile, library: Library): void => {
  const { db, spaceId, objects, files } = library
  // There is no column for it: folds are each user's own.
  const columns = blockColumns.filter(column => column !== "collapsed")
  const blocks = db.prepare<[string], Row>(
    `SELECT ${columns.join(", ")} FROM blocks WHERE object_id = ? AND deleted_at IS NULL ORDER BY id`,
  )
  const properties = db
    .prepare<[string], string>("SELECT properties FROM objects WHERE id = ?")
    .pluck()
  const types = spaceTypes(library, spaceId)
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
  const headOf = ({ id, class_id: classId }: LibraryObject): string => {
    const values = parseJsonText(properties.get(id) ?? "{}")
    const known = (other: string) => objects.get(other)?.title
    const link = (other: string) => linkTo({ id: other })
    return noteHead(classId, types.get(classId), isRecord(values) ? values : {}, known, link)
  }
  const referenced = db.prepare<[string, string], { object_id: string; content: string }>(
    "SELECT object_id, content FROM blocks WHERE id = ? AND space_id = ? AND deleted_at IS NULL",
  )
  /** Other programs know no ids: they get the text, as a link to the note that it stands in. */
  const writeReference = (id: string): string => {
    const block = referenced.get(id, spaceId)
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
  }

  const textOf = (object: LibraryObject, rows: readonly Row[]): string => {
    const { id, title, layout } = object
    const trees = treesFromRows(rows.map(blockRowFromSql))
    const toMarkdown = layout === "document" ? blocksToMarkdownDocument : blocksToMarkdownSections
    const parts = objectParts.flatMap(part => {
      const tree = trees.get(treeKey(id, part))
      const text = tree && toMarkdown(specsFromTree(tree, childrenOf(tree, null)), options)
      if (!text) return []
      return part === "notes" ? [text] : [`**${part}**`, text]
    })
    return `${headOf(object)}${[`# ${title}`, ...parts].join("\n\n")}\n`
  }

  function* make(object: LibraryObject): Generator<Buffer> {
    const rows = blocks.all(object.id)
    try {
      yield Buffer.from(textOf(object, rows))
    } catch (error) {
      if (!(error instanceof RangeError)) throw error
      // Nested deeper than anyone writes, and than a program can follow: its lines stand one by one.
      const flat = rows.map(row => ({ ...row, parent_id: null }))
      yield Buffer.from(textOf(object, flat))
    }
  }

  for (const [id, name] of names) {
    addMadeFile(zip, `notes/${name}.md`, () => make(objects.get(id)!))
  }
}
