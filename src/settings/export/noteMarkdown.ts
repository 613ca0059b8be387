/** A note as one Markdown text: its title, a line about it, and everything written in it. */
import { classLabel, optionLabel, propertyLabel } from "#core/navigation/classLooks/classLabels.ts"
import type { NoteLayout } from "#data/objects/noteLayouts.ts"
import { partSkeletons } from "#data/rows/definitionStores.ts"
import type { BlockRow } from "#data/rows/rowMappers.ts"
import { treesFromRows } from "#data/rows/treesFromRows.ts"
import {
  blocksToMarkdownDocument,
  blocksToMarkdownSections,
} from "#editor/content/markdownBlockWriter.ts"
import { extraParts, type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import type { MarkdownOptions } from "#model/content/markdownOptions.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import type { Language } from "#model/i18n/languages.ts"
import { translatorFor } from "#model/i18n/translate.ts"
import { ratingLevelOf } from "#model/objects/builtinProperties.ts"
import { customProperties } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectProperties, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { iterationDays, linkedIdsOf, selectedOptions } from "#model/objects/propertyValues.ts"
import { isUntouchedPart } from "#model/objects/templateKeys.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"

export interface TextWriting {
  readonly language: Language
  /**
   * Must give a text for every id. ExportedNote's titleOf may give undefined, so objectToMarkdown
   * wraps it first.
   */
  readonly titleOf: (objectId: string) => string
}

/**
 * English lists get a comma and a space, other languages the ideographic comma, which needs no
 * space.
 */
const joined = (items: readonly string[], language: Language): string =>
  items.join(language === "en" ? ", " : "、")

/** A property's value in words; empty when it has none. */
export const propertyMarkdown = (
  properties: ObjectProperties,
  property: PropertyDefinition,
  { language, titleOf }: TextWriting,
): string => {
  // Stored values aren't assumed to fit the property's kind: each branch below checks the type or
  // uses a reader, and a mismatch ends up as an empty text.
  const value = properties[property.id]
  switch (property.kind) {
    case "label": {
      const options = selectedOptions(properties, property)
      return joined(
        options.map(option =>
          ratingLevelOf(option.id) ? option.name : optionLabel(option, language),
        ),
        language,
      )
    }
    // Linked objects are written as [[title]], by title and not by id.
    case "object":
      return joined(
        linkedIdsOf(properties, property).map(id => `[[${titleOf(id)}]]`),
        language,
      )
    // An unchecked box counts as no value, so exportMetaLines leaves the property out.
    case "checkbox":
      return value === true ? "✓" : ""
    // Zero becomes "0", which is a non-empty text and so survives the filter in exportMetaLines.
    case "number":
      return typeof value === "number" ? String(value) : ""
    default:
      return typeof value === "string" ? value.trim() : ""
  }
}

/** What the note is, then its description and its other names. */
export const exportMetaLines = (object: ObjectRecord, writing: TextWriting): readonly string[] => {
  const { language, titleOf } = writing
  const { objectClassId, properties } = object
  const translate = translatorFor(language)
  // Values are collected with their names first, and the empty ones are dropped in one place when
  // the line is built.
  const values: (readonly [name: string, value: string])[] = customProperties(objectClassId).map(
    property => [
      propertyLabel(property, language),
      propertyMarkdown(properties, property, writing),
    ],
  )
  // Iteration days are joined to the same list, under a fixed name that isn't translated.
  values.push(["iteration", joined(iterationDays(properties), language)])
  const tags = linkedIdsOf(properties, { id: "tags" }).map(titleOf)
  const { description } = properties
  const aliases = aliasesOf(object)
  // The order is type, trash mark, properties, tags. The type is there in every case, so this line
  // is never without parts.
  const line = [
    translate("export.type", { value: classLabel(objectClassId, language) }),
    ...(isLive(object) ? [] : [translate("refs.inTrash")]),
    ...values
      .filter(([, value]) => value)
      .map(([name, value]) => translate("export.property", { name, value })),
    ...(tags.length ? [translate("export.tags", { value: joined(tags, language) })] : []),
  ]
  // Description and aliases get lines of their own, and only if there are any.
  return [
    line.join(" ｜ "),
    ...(description ? [translate("export.description", { value: description })] : []),
    ...(aliases.length ? [translate("export.aliases", { value: joined(aliases, language) })] : []),
  ]
}

export interface ExportedNote {
  readonly object: ObjectRecord
  readonly rows: readonly BlockRow[]
  /** The blocks of other notes that are shown in this one. */
  readonly referenced?: readonly BlockRow[]
  /** Undefined for an object that isn't there. */
  readonly titleOf: (objectId: string) => string | undefined
  readonly isTag?: (objectId: string) => boolean
  readonly language?: Language
  readonly layout?: NoteLayout
}

export const objectToMarkdown = ({
  object,
  rows,
  referenced = [],
  titleOf: findTitle,
  isTag = () => false,
  language = "zh-CN",
  layout = "outline",
}: ExportedNote): string => {
  const translate = translatorFor(language)
  // An object without a title is shown by its id, so links to it still name something.
  const titleOf = (id: string) => findTitle(id) ?? id
  // A later entry replaces an earlier one with the same id, so the note's own rows win over
  // referenced ones.
  const texts = new Map([...referenced, ...rows].map(row => [row.id, row.content]))
  // Text of a block on a single line: breaks and the spaces around them become one space, so a
  // quoted block can't break the line it stands in. A block in neither list is read as empty
  // content, "[]".
  const textOf = (blockId: string): string =>
    contentDisplayText(readStoredContent(texts.get(blockId) ?? "[]"), titleOf)
      .replace(/\s*\n\s*/g, " ")
      .trim()
  const options: MarkdownOptions = {
    objectTitle: titleOf,
    isTag,
    // A block that is gone and one that has no text look the same here: both give the broken
    // reference text.
    blockRef: id => {
      const text = textOf(id)
      return text ? translate("export.blockRef", { text }) : translate("export.brokenBlockRef")
    },
    localImage: translate("export.localImage"),
    localFile: translate("export.localFile"),
    diagram: translate("export.diagram"),
  }
  const write = layout === "document" ? blocksToMarkdownDocument : blocksToMarkdownSections
  const trees = treesFromRows(rows)
  // Blocks of one part of the note, from the top level down. A part without rows has no tree and
  // gives an empty list.
  const specsOf = (part: ObjectPart) => {
    const tree = trees.get(treeKey(object.id, part))
    return tree ? specsFromTree(tree, childrenOf(tree, null)) : []
  }
  const notes = write(specsOf("notes"), options)
  const skeletons = partSkeletons()
  // A part is left out if it has no blocks or still equals its skeleton, so that an unused part
  // leaves no bare heading.
  const sections = extraParts.flatMap(part => {
    const specs = specsOf(part)
    if (specs.length === 0 || isUntouchedPart(skeletons, part, specs)) return []
    // The empty strings become blank lines around the heading once everything is joined.
    return ["", `**${part}**`, "", write(specs, options)]
  })
  // The last empty string makes the text end with a line break. Without notes, their blank line is
  // left out as well.
  return [
    `# ${object.title}`,
    "",
    ...exportMetaLines(object, { language, titleOf }),
    ...(notes ? ["", notes] : []),
    ...sections,
    "",
  ].join("\n")
}
