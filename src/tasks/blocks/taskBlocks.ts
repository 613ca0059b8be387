/** The blocks of notes that show tasks. This keeps blocks and tasks in step, and ticks and renames tasks. */
import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { queuedSql } from "#data/store/dataStore.ts"
import { restoreObject, trashObject } from "#data/undo/trash.ts"
import { type Block, type BlockTree, type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { type OutlineState, resolvePane, resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { type ChangeSource, createStateStore } from "#model/store/stateStore.ts"
import { isTask, isTaskLinkBlock, taskLinkTarget } from "#model/tasks/taskModel.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"

// What the page remembers of task blocks

/** The block whose task is being renamed, if there is one. */
export const taskBlockEditStore = createStateStore<{ readonly blockId: string | null }>({
  blockId: null,
})

export const enterTaskBlock = (blockId: string): void => taskBlockEditStore.setState({ blockId })

export const leaveTaskBlock = (blockId: string): void => {
  if (taskBlockEditStore.getState().blockId === blockId) {
    taskBlockEditStore.setState({ blockId: null })
  }
}

// Keeping blocks and tasks in step

const linkedTask = (block: Block | undefined): string | null =>
  block && isTaskLinkBlock(block) ? taskLinkTarget(block.content) : null

const isLinkedIn = (tree: BlockTree, taskId: string): boolean => {
  for (const block of tree.blocks.values()) if (linkedTask(block) === taskId) return true
  return false
}

const isLinkedHere = (taskId: string): boolean =>
  [...outlineStore.getState().trees.values()].some(tree => isLinkedIn(tree, taskId))

/**
 * Whether a note that isn't loaded shows the task. Its blocks are in the database, or only its links if
 * the note was never read on this device.
 */
const isLinkedElsewhere = async (taskId: string): Promise<boolean> => {
  const rows = await queuedSql.rows<{ object_id: string; part: ObjectPart | null }>(
    `SELECT b.object_id, b.part FROM blocks b
      JOIN objects o ON o.id = b.object_id AND o.deleted_at IS NULL
      WHERE b.kind = 'task' AND instr(b.content, ?)
    UNION
    SELECT r.object_id, r.part FROM refs r
      JOIN objects o ON o.id = r.object_id AND o.deleted_at IS NULL
      WHERE r.target_object_id = ? AND r.block_id NOT IN (SELECT id FROM blocks)`,
    () => [taskId, taskId],
  )
  const { trees } = outlineStore.getState()
  return rows.some(({ object_id, part }) => !trees.has(treeKey(object_id, part ?? "notes")))
}

const taskOf = (taskId: string): ObjectRecord | null => {
  const object = outlineStore.getState().objects.get(taskId)
  return object && isTask(object) ? object : null
}

/** Trashes a task together with the last block that showed it. */
const trashUnlinked = async (taskId: string): Promise<void> => {
  const task = taskOf(taskId)
  if (!task || !isLive(task) || isLinkedHere(taskId) || (await isLinkedElsewhere(taskId))) return
  // Meanwhile an undo may have brought the block back.
  if (!isLinkedHere(taskId)) await trashObject(taskId)
}

const restoreLinked = async (taskId: string): Promise<void> => {
  const task = taskOf(taskId)
  if (task && !isLive(task)) await restoreObject(taskId)
}

type Trees = OutlineState["trees"]

/** The tasks that have lost or got a block. Opening and closing notes doesn't count. */
const changedLinks = (trees: Trees, previous: Trees) => {
  const removed = new Set<string>()
  const added = new Set<string>()
  for (const [key, tree] of trees) {
    const before = previous.get(key)
    if (!before || before === tree) continue
    diffMaps(before.blocks, tree.blocks, (_id, old, now) => {
      const [was, is] = [linkedTask(old), linkedTask(now)]
      if (was === is) return
      if (was) removed.add(was)
      if (is) added.add(is)
    })
  }
  return { removed, added }
}

const followLinks = (trees: Trees, previous: Trees): void => {
  const { removed, added } = changedLinks(trees, previous)
  for (const id of removed) if (!added.has(id)) trashUnlinked(id).catch(showSaveFailure)
  for (const id of added) restoreLinked(id).catch(showSaveFailure)
}

let commits: typeof import("./draftTaskBlocks.ts") | undefined
const loadCommit = async () => {
  commits = await import("./draftTaskBlocks.ts")
  return commits
}

/** The last typed task becomes an object here, since the caret never leaves its line. */
const commitWhileLeaving = (): void => {
  commits?.finishDraftsWhileLeaving()
  const state = outlineStore.getState()
  const { editing } = state
  const place = editing && resolvePane(state, editing.pane)
  if (place) commits?.commitDraftWhileLeaving(treeKey(place.objectId, place.part), editing.id)
}

/** Makes a task from the block that the caret has left, if that is a draft. */
const followCaret = ({ editing }: OutlineState, previous: OutlineState): void => {
  const old = previous.editing
  if (!old || (old.id === editing?.id && old.pane === editing.pane)) return
  const place = resolvePane(previous, old.pane)
  if (place?.tree.blocks.get(old.id)?.kind !== "task") return
  setTimeout(async () => {
    const { commitDraftTaskBlock } = await loadCommit()
    if (outlineStore.getState().editing?.id === old.id) return
    await commitDraftTaskBlock(treeKey(place.objectId, place.part), old.id)
  })
}

/** Runs at every change of the store, so it must be quick when blocks and caret are the same. */
const syncTaskBlocks = (
  state: OutlineState,
  previous: OutlineState,
  source: ChangeSource,
): void => {
  if (state.editing !== previous.editing) followCaret(state, previous)
  // The device that deleted a block has already dealt with its task.
  if (state.trees !== previous.trees && source !== "database") {
    followLinks(state.trees, previous.trees)
  }
}

let isInstalled = false

export const installTaskBlockSync = (): void => {
  if (isInstalled) return
  isInstalled = true
  registerPreload(loadCommit)
  outlineStore.subscribe(syncTaskBlocks)
  atPageEnd("take", commitWhileLeaving)
}

// Ticking

/** Ticks the tasks that the blocks of a note show. Returns whether there are any. */
export const toggleTaskBlocks = (objectId: string, blocks: readonly Block[]): boolean => {
  const { objects, redirects } = outlineStore.getState()
  const tasks = blocks.flatMap(block => {
    const link = isTaskLinkBlock(block) ? taskLinkTarget(block.content) : null
    const task = link && objects.get(resolveRedirect(link, redirects))
    return task && isTask(task) && isLive(task) ? [task] : []
  })
  const toggle = async () => {
    const { toggleTasks } = await import("../actions/ticking.ts")
    await toggleTasks(tasks, dailyNoteDay(objects.get(objectId)) ?? undefined)
  }
  if (tasks.length) toggle().catch(toastFailure)
  return tasks.length > 0
}
