/** The content of a printed note as data. */

import type { NoteLayout } from "#data/objects/noteLayouts.ts"
import { type BlockRow, blockFromRow } from "#exchange/rowMappers.ts"
import {
  propertyInWords,
  type ReferencedRow,
  referenceWriter,
  type TextWriting,
  writtenParts,
} from "#exports/writtenNote.ts"
import type { BlockProps, BlockSpec, ObjectPart } from "#model/blocks/block.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translatorFor } from "#model/i18n/translate.ts"
import { embedDisplayOf, embeddedObjectId } from "#model/kinds/embedDisplay.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import { type CoverValue, readCover, readIcon } from "#model/links/iconsAndCovers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel, propertyLabel } from "#model/objects/classLabels.ts"
import { customProperties } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { iterationDays, tagsOf } from "#model/objects/propertyValues.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import { textOf } from "#shared/lib/textOf.ts"

export type Objects = ReadonlyMap<string, ObjectRecord>

interface PropertyRow {
  readonly name: string
  readonly value: string
}

/**
 * Holds data only, with references already written out, so drawing it needs no further reading of
 * block rows.
 */
export interface PrintDocumentModel {
  readonly noteId: string
  readonly title: string
  readonly icon: string | undefined
  readonly cover: CoverValue | undefined
  readonly properties: readonly PropertyRow[]
  readonly sections: readonly { readonly part: ObjectPart; readonly blocks: readonly BlockSpec[] }[]
  readonly layout: NoteLayout
  /** Embedded notes that are printed with their text. */
  readonly embeds: ReadonlyMap<string, readonly BlockSpec[]>
}

/**
 * Lists the class first, then the properties of that class, then the fields that are read for
 * objects of any class. Names and values use the language of `writing`, and tags are written as
 * titles instead of ids.
 */
const printPropertyRows = (object: ObjectRecord, writing: TextWriting): PropertyRow[] => {
  const { language, titleOf } = writing
  const { objectClassId, properties } = object
  const translate = translatorFor(language)
  const { description } = properties
  const rows: readonly PropertyRow[] = [
    { name: translate("notesDb.class"), value: classLabel(objectClassId, language) },
    ...customProperties(objectClassId).map(property => ({
      name: propertyLabel(property, language),
      value: propertyInWords(properties, property, writing),
    })),
    {
      name: translate("notesDb.iteration"),
      value: joinItems(iterationDays(properties), language),
    },
    {
      name: translate("notesDb.tags"),
      value: joinItems(tagsOf(object).map(titleOf), language),
    },
    {
      name: translate("objectHeader.description"),
      value: textOf(description),
    },
    { name: translate("objectHeader.aliases"), value: joinItems(aliasesOf(object), language) },
  ]
  // Fields without a value come out as empty texts and would only waste lines on paper.
  return rows.filter(({ value }) => value)
}

/**
 * The notes to print inside this one. Databases have no text, and a note can't be printed inside
 * itself.
 */
export const expandedEmbedIds = (
  rows: readonly BlockRow[],
  noteId: string,
  objects: Objects,
): string[] => {
  // Rows of other notes are skipped, so embeds within embedded notes don't add to the list. The
  // kind is checked on the raw row first, which saves parsing the others.
  const ids = rows
    .filter(row => row.kind === "embed" && row.object_id === noteId)
    .map(blockFromRow)
    .filter(({ props }) => embedDisplayOf(props) === "expanded")
    .flatMap(({ content }) => embeddedObjectId(content) ?? [])
  // The set drops repeats but keeps the order of first appearance: inner, card, inner gives inner,
  // card.
  return [...new Set(ids)].filter(id => {
    const object = objects.get(id)
    // An id without an object is dropped as well, since there would be no title or state to go by.
    return id !== noteId && object && isLive(object) && object.objectClassId !== classIds.database
  })
}

type WriteReference = (blockId: string) => string

/**
 * Swaps each block reference for a text node and keeps its marks, so a bold reference stays bold.
 * Other nodes are passed on as they are, and the stored content isn't changed.
 */
const writeReferences = (content: InlineContent, write: WriteReference): InlineContent =>
  content.map(node =>
    node.type === "blockRef"
      ? { type: "text", text: write(node.attrs.id), ...(node.marks && { marks: node.marks }) }
      : node,
  )

/**
 * Tables keep the content of their cells in the props, where the pass over the block's own content
 * wouldn't reach it. Blocks without cells keep their props unchanged.
 */
const printedProps = (block: BlockSpec, write: WriteReference): BlockProps | undefined => {
  const cells = tableCellsOf(block)
  if (!cells) return block.props
  return { ...block.props, cells: cells.map(row => row.map(cell => writeReferences(cell, write))) }
}

/** Replaces references by their text, since they can't be followed on paper. */
const printedBlocks = (blocks: readonly BlockSpec[], write: WriteReference): BlockSpec[] =>
  blocks.map(block => {
    // The keys below are set only if they have a value, so a block without children doesn't get an
    // empty list. Children go through the same replacement at every depth.
    const props = printedProps(block, write)
    return {
      content: writeReferences(block.content, write),
      ...(block.kind && { kind: block.kind }),
      ...(props && { props }),
      ...(block.children && { children: printedBlocks(block.children, write) }),
    }
  })

/**
 * Everything must be loaded before, as building the document reads nothing itself.
 */
interface PrintedNote {
  readonly object: ObjectRecord
  readonly rows: readonly BlockRow[]
  /** Blocks of other notes that the note refers to. */
  readonly referenced: readonly ReferencedRow[]
  /** The rows of embedded notes by the note's id. */
  readonly embedded: ReadonlyMap<string, readonly BlockRow[]>
  readonly layout: NoteLayout
  readonly withProperties: boolean
}

/**
 * Turns loaded rows into the printed model. The same reference writer serves the sections and the
 * embedded notes, so a block is worded alike in both.
 */
export const buildPrintDocument = (
  { object, rows, referenced, embedded, layout, withProperties }: PrintedNote,
  writing: TextWriting,
): PrintDocumentModel => {
  // The writer gets the rows of all three sources, because a reference may point into this note,
  // an embedded one or some other note. Leaving one out would print its blocks as missing.
  const write = referenceWriter([...referenced, ...[...embedded.values()].flat(), ...rows], writing)
  // The printed note shows each of its written parts as a section, while an embedded note gives
  // only its first part. One without any part is kept with an empty list, which still differs from
  // a note that isn't in the map.
  return {
    noteId: object.id,
    title: object.title,
    icon: readIcon(object),
    cover: readCover(object),
    properties: withProperties ? printPropertyRows(object, writing) : [],
    sections: writtenParts(object.id, rows).map(({ part, specs }) => ({
      part,
      blocks: printedBlocks(specs, write),
    })),
    layout,
    embeds: new Map(
      Array.from(embedded, ([id, own]) => [
        id,
        printedBlocks(writtenParts(id, own)[0]?.specs ?? [], write),
      ]),
    ),
  }
}
