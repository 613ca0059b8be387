/**
 * A template is a note of a class of its own. This creates templates and inserts them into empty
 * notes.
 */

import type { TemplateChoice } from "#data/objects/definitionStores.ts"
import { findNoteTitled, loadedObject } from "#data/objects/findObjects.ts"
import { loadTemplateBody } from "#data/objects/templateChoice.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { replaceTreesQuietly } from "#data/saving/saveScheduler.ts"
import { createByHand } from "#data/undo/creationSteps.ts"
import { assignTemplateIds } from "#exchange/deterministicIds.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { blankSpecs, headingSpec } from "#model/blocks/blockSpecs.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds, settingsClasses } from "#model/objects/builtinClasses.ts"
import { customClassIds, hasNotes } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { templateKeysOf } from "#model/objects/templateKeys.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { uniqueTitle } from "#model/titles/titleKeys.ts"

const createTemplateObject = async (
  templateFor: string,
  specs: readonly BlockSpec[],
  title: string,
): Promise<ObjectRecord> => {
  const free = uniqueTitle(title, name => findNoteTitled(name) !== undefined)
  const record = newObjectRecord(free, classIds.template, { templateFor })
  const tree = await createByHand(record, specs)
  // Loads the lines now. They may leave the device for a moment after their upload, just when the
  // note is opened.
  if (!outlineStore.getState().trees.has(record.id)) {
    replaceTreesQuietly(new Map([[record.id, tree]]))
  }
  return record
}

/** A template for new notes, which begins as a copy of another one. */
export const createTemplateFrom = async (
  key: string,
  choice: TemplateChoice,
): Promise<ObjectRecord> =>
  createTemplateObject(key, await loadTemplateBody(key, choice), translate("templates.myTemplate"))

/** A template that can be inserted into any outline. */
export const createBlockTemplate = (
  title: string,
  specs: readonly BlockSpec[],
): Promise<ObjectRecord> => createTemplateObject("block", specs.length ? specs : blankSpecs, title)

export const setTemplateFor = (objectId: string, templateFor: string): Promise<boolean> =>
  updateObjectFields(objectId, { properties: { templateFor } })

/** The same choice for the same state of a note gives blocks with the same ids on every device. */
export const withTemplateIds = (
  objectId: string,
  key: string,
  choice: TemplateChoice,
  specs: readonly BlockSpec[],
): readonly BlockSpec[] =>
  assignTemplateIds(
    {
      objectId,
      part: "notes",
      templateLabel: choice === "official" ? `official:${key}` : choice,
      salt: String(loadedObject(objectId)?.lastUpdated ?? 0),
    },
    specs,
  )

/** The headings that notes began with before 24 December 2026. They count as an untouched template. */
export const starterNotesBody: readonly BlockSpec[] = ["why", "what", "how", "how good"].map(
  (word, index) => headingSpec("h2", `${index + 1}\u{fe0f}\u{20e3} ${word}`),
)

/** The keys of everything that can have templates: the types of notes, and each kind of period. */
export const allTemplateKeys = (): string[] =>
  [...settingsClasses, ...customClassIds()].filter(hasNotes).flatMap(templateKeysOf)
