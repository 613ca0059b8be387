/** Writes a note as Markdown: its title, its properties and its whole text. */

import type { NoteLayout } from "#data/objects/noteLayouts.ts"
import {
  blocksToMarkdownDocument,
  blocksToMarkdownSections,
} from "#exchange/markdown/markdownBlockWriter.ts"
import { escapeMarkdown, type MarkdownOptions } from "#exchange/markdown/markdownInlineWriter.ts"
import type { BlockRow } from "#exchange/rowMappers.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import type { Language } from "#model/i18n/languages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translatorFor } from "#model/i18n/translate.ts"
import { classLabel, propertyLabel } from "#model/objects/classLabels.ts"
import { customProperties } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectProperties, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { iterationDays, tagsOf } from "#model/objects/propertyValues.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import {
  propertyInWords,
  type ReferencedRow,
  referenceWriter,
  type TextWriting,
  writtenParts,
} from "./writtenNote.ts"

/** As `propertyInWords`, but writes links to notes as links. */
export const propertyMarkdown = (
  properties: ObjectProperties,
  property: PropertyDefinition,
  { language, titleOf }: TextWriting,
): string =>
  propertyInWords(properties, property, { language, titleOf: id => `[[${titleOf(id)}]]` })

/** Lines with the type and properties of the note, its description and its aliases. */
const exportMetaLines = (object: ObjectRecord, writing: TextWriting): readonly string[] => {
  const { language, titleOf } = writing
  const { objectClassId, properties } = object
  const translate = translatorFor(language)
  // A property without a value stays in this list as an empty text, and the filter below drops it.
  const values: (readonly [name: string, value: string])[] = customProperties(objectClassId).map(
    property => [
      propertyLabel(property, language),
      propertyMarkdown(properties, property, writing),
    ],
  )
  // Goes through the same filter as the custom properties, so a note without iteration days gets
  // no such item.
  values.push(["iteration", joinItems(iterationDays(properties), language)])
  // This `titleOf` already falls back to the id, so a tag whose object is gone is still written.
  const tags = tagsOf(object).map(titleOf)
  const { description } = properties
  const aliases = aliasesOf(object)
  // The type stands first and needs no condition, so this line is never empty, even for a note
  // without properties.
  const line = [
    translate("export.type", { value: classLabel(objectClassId, language) }),
    ...(isLive(object) ? [] : [translate("refs.inTrash")]),
    ...values
      .filter(([, value]) => value)
      .map(([name, value]) => translate("export.property", { name, value })),
    ...(tags.length ? [translate("export.tags", { value: joinItems(tags, language) })] : []),
  ]
  // Gives one to three lines: the description and the aliases each get a line of their own only if
  // there are some.
  return [
    line.join(" ｜ "),
    ...(description ? [translate("export.description", { value: description })] : []),
    ...(aliases.length
      ? [translate("export.aliases", { value: joinItems(aliases, language) })]
      : []),
  ]
}

/**
 * The optional fields have defaults in `objectToMarkdown`, so a caller needs to give just the
 * object, its rows and a way to find titles.
 */
interface ExportedNote {
  readonly object: ObjectRecord
  readonly rows: readonly BlockRow[]
  /** Blocks of other notes that the note refers to. */
  readonly referenced?: readonly ReferencedRow[]
  /** Undefined for an object that doesn't exist. */
  readonly titleOf: (objectId: string) => string | undefined
  readonly isTag?: (objectId: string) => boolean
  readonly language?: Language
  readonly layout?: NoteLayout
  /** The table of a database. */
  readonly database?: readonly BlockSpec[]
}

/**
 * Collects lines and joins them at the end. An empty entry makes a blank line, and the empty entry
 * at the very end gives the text its closing line break.
 */
export const objectToMarkdown = ({
  object,
  rows,
  referenced = [],
  titleOf: findTitle,
  isTag = () => false,
  language = "zh-CN",
  layout = "outline",
  database = [],
}: ExportedNote): string => {
  const translate = translatorFor(language)
  // The writers need a string for each id, so an object without a title is written as its id.
  const titleOf = (id: string) => findTitle(id) ?? id
  // The note's own rows come after the referenced ones. `referenceWriter` puts them into a map by
  // id, where a later entry replaces an earlier one, so the note's own content wins.
  const options: MarkdownOptions = {
    objectTitle: titleOf,
    isTag,
    blockRef: referenceWriter([...referenced, ...rows], { language, titleOf }),
    localImage: translate("export.localImage"),
    localFile: translate("export.localFile"),
    diagram: translate("export.diagram"),
    isFile: true,
  }
  // A layout other than "document", the default "outline" included, is written as sections.
  const write = layout === "document" ? blocksToMarkdownDocument : blocksToMarkdownSections
  // `writtenParts` returns the notes even when they are empty, but other parts only once something
  // was written in them.
  const sections = writtenParts(object.id, rows).flatMap(({ part, specs }) => {
    const text = write(specs, options)
    // A begun part is introduced by its key in bold between blank lines, as with "reference" in
    // the test.
    if (part !== "notes") return ["", `**${part}**`, "", text]
    // Empty notes add nothing, not even a blank line, so a bare note ends right after the lines
    // about its type.
    return text ? ["", text] : []
  })
  return [
    `# ${escapeMarkdown(object.title, options)}`,
    "",
    ...exportMetaLines(object, { language, titleOf }),
    ...(database.length ? ["", write(database, options)] : []),
    ...sections,
    "",
  ].join("\n")
}
