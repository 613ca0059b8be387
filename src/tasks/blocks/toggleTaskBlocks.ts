/*
 * Follows the task links in the given blocks to live tasks in the outline store and hands them
 * over together to be toggled. The answer is returned at once, before the toggling has finished.
 */
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import type { Block } from "#model/blocks/block.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isTask, isTaskLinkBlock, taskLinkTarget } from "#model/tasks/taskModel.ts"

/** Ticks the tasks that the blocks of a note show; answers whether there are any. */
export const toggleTaskBlocks = (objectId: string, blocks: readonly Block[]): boolean => {
  const { objects, redirects } = outlineStore.getState()
  const tasks = blocks.flatMap(block => {
    const link = isTaskLinkBlock(block) ? taskLinkTarget(block.content) : null
    // A link may point to an id that has since been redirected, so it is resolved before the
    // lookup.
    const task = link && objects.get(resolveRedirect(link, redirects))
    return task && isTask(task) && isLive(task) ? [task] : []
  })
  const toggle = async () => {
    const { toggleTasks } = await import("../actions/toggleTasks.ts")
    await toggleTasks(tasks, dailyNoteDay(objects.get(objectId)) ?? undefined)
  }
  // Nobody awaits this, so a failed import or write has to surface as a toast.
  if (tasks.length) toggle().catch(toastFailure)
  return tasks.length > 0
}
