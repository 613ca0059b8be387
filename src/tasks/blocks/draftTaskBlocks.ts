/** A task is written as the text of a block. It becomes an object when the caret leaves the block. */
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { createTitled, titleConflict } from "#data/objects/byTitle.ts"
import { createInBackground } from "#data/objects/createObject.ts"
import { areTitlesKnown, findNote } from "#data/objects/findObjects.ts"
import { pendingCreations } from "#data/saving/creations.ts"
import { trashObject } from "#data/undo/trash.ts"
import { type Block, parseTreeKey } from "#model/blocks/block.ts"
import { collapseSpace, contentDisplayText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskDateProperty, taskRelatedProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { keepsFirstBlock } from "#model/snapshots/convertBlocks.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { isDraftTaskBlock, isTask } from "#model/tasks/taskModel.ts"
import { setTaskConflict } from "./taskConflicts.ts"

/** The blocks whose tasks are being made, with the keys of their trees. */
const inFlight = new Map<string, string>()

const draftIn = (tree: string, blockId: string): Block | null => {
  const block = outlineStore.getState().trees.get(tree)?.blocks.get(blockId)
  return block && isDraftTaskBlock(block) ? block : null
}

const titleOf = ({ content }: Block): string => {
  const { objects } = outlineStore.getState()
  return collapseSpace(contentDisplayText(content, id => objects.get(id)?.title))
}

/** A task belongs to the day or the note that it was written in. */
const defaultsIn = (objectId: string): ObjectProperties => {
  const page = outlineStore.getState().objects.get(objectId)
  const day = dailyNoteDay(page)
  if (day) return { [taskDateProperty.id]: day }
  return page && !isTask(page) ? { [taskRelatedProperty.id]: [objectId] } : {}
}

/** For each block that was a draft, the task that was made from it and the text at that time. */
const madeTasks = new Map<string, { readonly taskId: string; readonly text: InlineContent }>()

/**
 * The old task of a draft, if an undo has made the block a draft again and its text hasn't changed. The
 * old task still has its dates and notes.
 */
const undoneTaskOf = ({ id, content }: Block): string | null => {
  const made = madeTasks.get(id)
  const task = made?.text === content && outlineStore.getState().objects.get(made.taskId)
  return task && isTask(task) ? task.id : null
}

const commit = (tree: string, { id, content }: Block, taskId: string): void => {
  madeTasks.set(id, { taskId, text: content })
  dispatch({ type: "commitTask", id, objectId: taskId }, undefined, parseTreeKey(tree))
}

const createTask = async (tree: string, block: Block, title: string): Promise<void> => {
  const undone = undoneTaskOf(block)
  if (undone) {
    commit(tree, block, undone)
    return
  }
  // A title can't hold links and line breaks. They stay in the notes of the task.
  const specs = keepsFirstBlock(block.content) ? [{ content: block.content }] : undefined
  const { made: task, conflict } = await createTitled(
    title,
    classIds.task,
    defaultsIn(parseTreeKey(tree).objectId),
    { specs, history: false },
  )
  if (!task) {
    setTaskConflict(block.id, conflict?.id ?? null)
    return
  }
  if (finishedWhileLeaving.has(task.id)) return
  const draft = draftIn(tree, block.id)
  if (!draft || titleOf(draft) !== title) await trashObject(task.id)
  else commit(tree, draft, task.id)
}

const finishedWhileLeaving = new Set<string>()

/**
 * Finishes drafts whose tasks have already been recorded. On the next page they would
 * otherwise stand beside these tasks.
 */
export const finishDraftsWhileLeaving = (): void => {
  for (const [blockId, tree] of inFlight) {
    const block = draftIn(tree, blockId)
    const task = block && findNote(titleOf(block))
    if (!task || !isTask(task) || !pendingCreations.has(task.id)) continue
    finishedWhileLeaving.add(task.id)
    commit(tree, block, task.id)
  }
}

/**
 * Makes the task of a draft while the page closes. Both changes are recorded at once, and
 * the next page writes them.
 */
export const commitDraftWhileLeaving = (tree: string, blockId: string): void => {
  const block = draftIn(tree, blockId)
  if (!block || inFlight.has(blockId) || keepsFirstBlock(block.content)) return
  const title = titleOf(block)
  if (!title || !areTitlesKnown() || titleConflict(title) !== undefined) return
  const task = newObjectRecord(title, classIds.task, defaultsIn(parseTreeKey(tree).objectId))
  commit(tree, block, undoneTaskOf(block) ?? createInBackground(task))
}

/** Shows the conflict of a draft that had one before the page was opened. */
export const showConflictAgain = (tree: string, blockId: string): void => {
  const block = draftIn(tree, blockId)
  if (!block || inFlight.has(blockId) || madeTasks.has(blockId)) return
  const conflict = titleOf(block) ? titleConflict(titleOf(block)) : undefined
  if (conflict !== undefined) setTaskConflict(blockId, conflict?.id ?? null)
}

export const commitDraftTaskBlock = async (tree: string, blockId: string): Promise<void> => {
  const block = draftIn(tree, blockId)
  if (!block || inFlight.has(blockId)) return
  setTaskConflict(blockId)
  const title = titleOf(block)
  if (!title) {
    dispatch({ type: "setKind", ids: [blockId], kind: null }, undefined, parseTreeKey(tree))
    return
  }
  inFlight.set(blockId, tree)
  try {
    await createTask(tree, block, title)
  } catch (error) {
    console.error("[tasks] could not create a task", error)
  } finally {
    inFlight.delete(blockId)
  }
  // The user may have come back, changed the title and left the line before the task was made.
  const draft = draftIn(tree, blockId)
  const hasCaret = outlineStore.getState().editing?.id === blockId
  if (draft && !hasCaret && titleOf(draft) !== title) await commitDraftTaskBlock(tree, blockId)
}
