/** Finishes tasks that were being written when their page ended without warning. */
import { loadPart } from "#data/bodies/bodyLoading.ts"
import { createTitled } from "#data/objects/byTitle.ts"
import type { UnfinishedText } from "#data/saving/textRecords.ts"
import { type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isDraftTaskBlock } from "#model/tasks/taskModel.ts"
import { tellConflict } from "#objects/fields/takenTitle.ts"

interface NewTask {
  readonly title: string
  readonly properties: ObjectProperties
}

interface TaskLine {
  readonly objectId: string
  readonly part: ObjectPart
  readonly blockId: string
}

export const finishNewTask = async ({ title, properties }: NewTask): Promise<void> => {
  const { conflict } = await createTitled(title, classIds.task, properties, { history: false })
  if (conflict !== undefined) tellConflict(conflict)
}

/** The line with the caret, if it is the draft of a task. */
export const taskLineBeingWritten = (): UnfinishedText | null => {
  const state = outlineStore.getState()
  const { editing } = state
  const place = editing && resolvePane(state, editing.pane)
  const block = place?.tree.blocks.get(editing!.id)
  if (!place || !block || !isDraftTaskBlock(block)) return null
  const { objectId, part } = place
  return { kind: "taskLine", data: { objectId, part, blockId: block.id } satisfies TaskLine }
}

export const finishTaskLine = async ({ objectId, part, blockId }: TaskLine): Promise<void> => {
  await loadPart(objectId, part)
  // The user is writing in the line again. It becomes a task when the caret leaves it.
  if (outlineStore.getState().editing?.id === blockId) return
  const { commitDraftTaskBlock } = await import("./blocks/draftTaskBlocks.ts")
  await commitDraftTaskBlock(treeKey(objectId, part), blockId)
}
