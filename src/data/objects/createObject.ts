import { objectFromRow, objectToRow } from "#exchange/rowMappers.ts"
import { type BlockSpec, type BlockTree, emptyTree } from "#model/blocks/block.ts"
import { linkText } from "#model/content/contentText.ts"
import type { TextNode, WikiLinkNode } from "#model/content/inlineContent.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { replaceLinks } from "#model/kinds/blockLinks.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore, removeObject, setTree, upsertObject } from "#model/store/outlineStore.ts"
import { changeInSteps } from "#model/store/undoSteps.ts"
import { rereadMarks, setBodyMark } from "../bodies/bodyLoading.ts"
import { createdHere, seededHere, trackCreation } from "../saving/creations.ts"
import { dataStore } from "../store/dataStore.ts"
import { readObjectRows } from "../store/rowReads.ts"
import { checkDatedDuplicate, isDatedNote } from "./datedLookup.ts"
import { requireTitles } from "./findObjects.ts"
import { showSaveFailure } from "./recordChanges.ts"
import {
  adoptSeededTree,
  firstBody,
  initialTemplate,
  notesRows,
  seedInitialBody,
} from "./seedBody.ts"

/**
 * Shows a new object at once and writes it together with its first blocks. Resolves with the
 * object's body. If the write fails the object disappears again, and links to it become plain text.
 */
export const persistNewObject = (
  record: ObjectRecord,
  specs?: readonly BlockSpec[],
): Promise<BlockTree> =>
  writeNewObject(record, specs ? firstBody(record.id, { specs, templateLabel: "copy" }) : null)

const writeNewObject = (record: ObjectRecord, body: BlockTree | null): Promise<BlockTree> => {
  const { id } = record
  // The object is queued before it is shown, so that every later edit of it is written after it.
  const written = dataStore.createObject({
    object: objectToRow(record),
    ...(body && { blocks: notesRows(id, body) }),
  })
  createdHere.add(id)
  const finished = trackCreation(id, finishCreation(record, body, written))
  upsertObject(record)
  return finished
}

/** Returns the id at once; a failed write shows in the save state. */
export const createInBackground = (record: ObjectRecord): string => {
  requireTitles()
  persistNewObject(record).catch(showSaveFailure)
  return record.id
}

const finishCreation = async (
  record: ObjectRecord,
  body: BlockTree | null,
  written: ReturnType<typeof dataStore.createObject>,
): Promise<BlockTree> => {
  const { id, objectClassId } = record
  const awaitsCheck = !body && isDatedNote(record)
  const endCheck = () => setBodyMark(rereadMarks, id, false)
  if (awaitsCheck) setBodyMark(rereadMarks, id, true)
  const answer = await written.catch(error => {
    writeNameForLinks(record)
    removeObject(id)
    createdHere.delete(id)
    if (awaitsCheck) endCheck()
    throw error
  })
  if (answer.existed) {
    createdHere.delete(id)
    if (awaitsCheck) endCheck()
    await showStoredRecord(record)
    return emptyTree
  }
  if (objectClassId !== classIds.template) {
    emitEvent("object.created", { objectId: id, classId: objectClassId })
  }
  if (awaitsCheck) {
    void checkDatedDuplicate(record).catch(showSaveFailure).finally(endCheck)
    return emptyTree
  }
  if (!body) {
    // The note exists even if its template could not be written, as on a full disk.
    return seedInitialBody(id, await initialTemplate(record)).catch(error => {
      showSaveFailure(error)
      return emptyTree
    })
  }
  if (body.blocks.size) {
    seededHere.add(id)
    adoptSeededTree(id, body)
  }
  return body
}

/**
 * Links to an object that could not be written become its title, or the words that somebody wrote
 * as a link would be lost.
 */
const writeNameForLinks = ({ id, title }: ObjectRecord): void => {
  const toText = ({ attrs, marks }: WikiLinkNode): TextNode => ({
    type: "text",
    text: linkText(attrs, () => title) || " ",
    ...(marks && { marks }),
  })
  const now = Date.now()
  for (const [key, tree] of outlineStore.getState().trees) {
    const blocks = tree.blocks.edit()
    for (const block of tree.blocks.values()) {
      const next = replaceLinks(block, id, toText)
      if (next !== block) blocks.set(block.id, { ...next, lastUpdated: now })
    }
    const named = blocks.finish()
    if (named !== tree.blocks) setTree(key, { ...tree, blocks: named })
  }
  // The steps of undo and redo change as well, or one would bring back a link to nothing.
  outlineStore.setState(state => changeInSteps(state, block => replaceLinks(block, id, toText)))
}

/**
 * Another device or tab has created the same object first. Its record replaces ours, or ours would
 * overwrite it.
 */
const showStoredRecord = async (record: ObjectRecord): Promise<void> => {
  const [row] = await readObjectRows("WHERE id = ?", [record.id])
  const isUnchanged = outlineStore.getState().objects.get(record.id) === record
  if (row && isUnchanged) upsertObject(objectFromRow(row))
}
