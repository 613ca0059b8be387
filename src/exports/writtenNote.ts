/** Texts of a note for exported files and printed pages. */

import { importsSettled } from "#data/assets/importFiles.ts"
import { wholeBodyArrives } from "#data/bodies/bodyLoading.ts"
import { partSkeletons } from "#data/objects/definitionStores.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { type BlockRow, referencedBlockIds } from "#exchange/rowMappers.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import { type BlockSpec, type ObjectPart, objectParts, treeKey } from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { contentDisplayText, textToContent } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { AppError } from "#model/errors/appError.ts"
import type { Language } from "#model/i18n/languages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate, translatorFor } from "#model/i18n/translate.ts"
import { optionWords } from "#model/objects/classLabels.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { linkedIdsOf, selectedOptions } from "#model/objects/propertyValues.ts"
import { isUntouchedPart } from "#model/objects/templateKeys.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { textOf } from "#shared/lib/textOf.ts"

export interface TextWriting {
  readonly language: Language
  readonly titleOf: (objectId: string) => string
}

/** The value of a property as text; empty if it has none. */
export const propertyInWords = (
  properties: ObjectProperties,
  property: PropertyDefinition,
  { language, titleOf }: TextWriting,
): string => {
  const value = properties[property.id]
  switch (kindInfo(property.kind).value) {
    case "options": {
      const options = selectedOptions(properties, property)
      return joinItems(
        options.map(option => optionWords(option, language)),
        language,
      )
    }
    case "objects":
      return joinItems(linkedIdsOf(properties, property).map(titleOf), language)
    case "boolean":
      return value === true ? "✓" : ""
    case "number":
      return typeof value === "number" ? String(value) : ""
    case "text":
    case "date":
    case "list":
    case "iteration":
    case "objectField":
      return textOf(value).trim()
  }
}

/** Returns a function that gives the text to write in place of a reference to a block. */
export const referenceWriter = (
  rows: readonly ReferencedRow[],
  { language, titleOf }: TextWriting,
): ((blockId: string) => string) => {
  const translate = translatorFor(language)
  const contents = new Map(rows.map(row => [row.id, row.content]))
  return blockId => {
    const text = contentDisplayText(readStoredContent(contents.get(blockId) ?? "[]"), titleOf)
      .replace(/\s*\n\s*/g, " ")
      .trim()
    return text ? translate("export.blockRef", { text }) : translate("export.brokenBlockRef")
  }
}

interface WrittenPart {
  readonly part: ObjectPart
  readonly specs: readonly BlockSpec[]
}

/** The notes, and those other parts in which something was written. */
export const writtenParts = (objectId: string, rows: readonly BlockRow[]): WrittenPart[] => {
  const trees = treesFromRows(rows)
  const skeletons = partSkeletons()
  return objectParts.flatMap(part => {
    const tree = trees.get(treeKey(objectId, part))
    const specs = tree ? specsFromTree(tree, childrenOf(tree, null)) : []
    const isBegun = specs.length > 0 && !isUntouchedPart(skeletons, part, specs)
    return part === "notes" || isBegun ? [{ part, specs }] : []
  })
}

// Reading everything in a note

/** Waits until everything is saved, since the database doesn't have the latest edits before. */
export const waitUntilWritten = async (): Promise<void> => {
  await importsSettled()
  await flushSaves()
  if (outlineStore.getState().saveState !== "saved") throw new AppError("errors.waitSaved")
}

/** Fails if the note's text isn't complete on this device. */
export const readNoteRows = async (objectId: string): Promise<readonly BlockRow[]> => {
  if (!(await wholeBodyArrives(objectId))) throw new AppError("export.notWhole")
  return (await dataStore.loadBlocks({ objectId })).rows
}

/** A block that a reference leads to. */
export type ReferencedRow = Pick<BlockRow, "id" | "content">

/**
 * Reads the blocks of other notes that these rows refer to. Blocks that can't be read now get a
 * text that says so, and don't count as deleted.
 */
export const readReferencedRows = async (
  rows: readonly BlockRow[],
): Promise<readonly ReferencedRow[]> => {
  const own = new Set(rows.map(({ id }) => id))
  const ids = referencedBlockIds(rows).filter(id => !own.has(id))
  if (ids.length === 0) return []
  const { rows: found, pending = [] } = await dataStore.getBlocks({ ids })
  const content = JSON.stringify(textToContent(translate("export.notHere")))
  return [...found, ...pending.map(({ id }) => ({ id, content }))]
}
