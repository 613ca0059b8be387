/** The first body of a new object, from a template or from blocks that the caller has. */

import { assignTemplateIds } from "#exchange/deterministicIds.ts"
import { type BlockRow, blockToRow } from "#exchange/rowMappers.ts"
import type { BlockSpec, BlockTree } from "#model/blocks/block.ts"
import { isBlankSpecs, treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { classOfTemplateKey, templateKeyOf } from "#model/objects/templateKeys.ts"
import { firstLineOf } from "#model/ops/blockContent.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { seededHere } from "../saving/creations.ts"
import { replaceTreesQuietly, unsavedEdits } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { defaultTemplateChoice, loadTemplateBody } from "./templateChoice.ts"

interface InitialBody {
  readonly specs: readonly BlockSpec[]
  /** Names the template; the ids of the blocks are computed from it. */
  readonly templateLabel: string
}

/** The template that the user has chosen for new objects of this class. */
export const initialTemplate = async (record: ObjectRecord): Promise<InitialBody> => {
  if (record.objectClassId === classIds.template) return { specs: [], templateLabel: "blank" }
  const key = templateKeyOf(record.objectClassId, record.properties)
  const choice = hasNotes(classOfTemplateKey(key)) ? defaultTemplateChoice(key) : "blank"
  if (choice === "blank") return { specs: [], templateLabel: choice }
  const specs = await loadTemplateBody(key, choice).catch(error => {
    // The note exists without its template, and offers templates as long as it is empty.
    toastFailure(error)
    return []
  })
  return {
    specs: isBlankSpecs(specs) ? [] : specs,
    templateLabel: choice === "official" ? `official:${key}` : choice,
  }
}

/** The same object and template give blocks with the same ids on every device. */
export const firstBody = (objectId: string, { specs, templateLabel }: InitialBody): BlockTree =>
  treeFromSpecs(
    assignTemplateIds({ objectId, part: "notes", templateLabel, salt: "create" }, specs),
    Date.now(),
  )

export const notesRows = (objectId: string, tree: BlockTree): BlockRow[] =>
  Array.from(tree.blocks.values(), block => blockToRow(block, objectId))

/** Writes the body unless the object has one by now. */
export const seedInitialBody = async (objectId: string, body: InitialBody): Promise<BlockTree> => {
  const tree = firstBody(objectId, body)
  const isLoaded = outlineStore.getState().trees.has(objectId)
  if (!tree.blocks.size || (isLoaded && !isUntouchedPlaceholder(objectId))) return tree
  const { written } = await dataStore.seedBody({ objectId, blocks: notesRows(objectId, tree) })
  if (written) {
    seededHere.add(objectId)
    adoptSeededTree(objectId, tree)
  }
  return tree
}

/** The one empty line that stands in for a missing body; null once somebody has written in it. */
export const isUntouchedPlaceholder = (objectId: string): { readonly blockId: string } | null => {
  const blocks = outlineStore.getState().trees.get(objectId)?.blocks
  if (blocks?.size !== 1) return null
  const [block] = blocks.values()
  if (!block || block.content.length || block.kind) return null
  return unsavedEdits(objectId).blocks.size ? null : { blockId: block.id }
}

/** Shows the real body in place of an untouched placeholder, and moves the caret into it. */
export const adoptSeededTree = (objectId: string, tree: BlockTree): void => {
  const placeholder = isUntouchedPlaceholder(objectId)
  if (!placeholder) return
  const { editing } = outlineStore.getState()
  replaceTreesQuietly(new Map([[objectId, tree]]))
  const first = firstLineOf(tree)
  if (first !== undefined && editing?.id === placeholder.blockId) {
    setEditing({ pane: editing.pane, id: first, caret: "end" })
  }
}
