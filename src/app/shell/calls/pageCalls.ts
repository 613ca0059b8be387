/** What the menu of a page does that a shell draws. */

import { trashObject } from "#data/history/trash.ts"
import { toggleFavoriteObject } from "#data/objects/favorites.ts"
import { loadedObject } from "#data/objects/findObjects.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { exportObjectMarkdown } from "#exports/exportNote.ts"
import { loadConflicts } from "#history/historyRequests.ts"
import { isPartName } from "#model/blocks/block.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { setNoteLayout } from "#objects/page/chooseNoteLayout.ts"
import { openPartAndEdit } from "#outline/commands/partPanes.ts"
import { wordCountLabel } from "../../frame/topbar/wordCount.ts"
import { type NoteMenuActionId, noteMenuActions } from "../../noteActions/noteActions.ts"
import { canRunNoteAction, shellPageInfo } from "../records/shellPageInfo.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"

/**
 * There may be no loaded object for the id, so callers check the result before they use it.
 */
const objectOf = ({ id }: CallArguments) => loadedObject(textArgument(id))

export const isFavorite = ({ id }: CallArguments): boolean =>
  outlineStore.getState().favorites.includes(textArgument(id))

/**
 * The answer is read from the store after the change, not derived by flipping the old value. For
 * an unknown id nothing is toggled.
 */
export const toggleFavorite = async (args: CallArguments): Promise<boolean> => {
  const object = objectOf(args)
  if (object) await toggleFavoriteObject(object.id)
  return isFavorite(args)
}

/**
 * Null tells the shell that no such note is loaded. The word count is the one for the main pane.
 */
export const pageInfoFor = (args: CallArguments) => {
  const object = objectOf(args)
  if (!object) return null
  const wordCount = wordCountLabel(object.id, "main")
  return { ...shellPageInfo(object), favorite: isFavorite(args), wordCount }
}

/** Only the server knows them; nobody is told that it can't be asked. */
export const countConflicts = async (args: CallArguments): Promise<number> => {
  const object = objectOf(args)
  // The answer 0 can mean no conflicts, a note that isn't loaded or a request that failed.
  const conflicts = object ? await loadConflicts(object.id).catch(() => []) : []
  return conflicts.length
}

export const pageMarkdown = async ({ id }: CallArguments): Promise<string | null> =>
  (await exportObjectMarkdown(textArgument(id)))?.text ?? null

/**
 * A missing layout or null is passed on as null, so that the note has no layout of its own. Any
 * other unknown value changes nothing.
 */
export const setPageLayout = async ({ id, layout }: CallArguments): Promise<void> => {
  if (layout === "outline" || layout === "document") await setNoteLayout(textArgument(id), layout)
  else if (layout === undefined || layout === null) await setNoteLayout(textArgument(id), null)
}

/**
 * Binds an action of the menu table to a call that takes the note from its arguments.
 */
export const runNoteAction =
  (action: NoteMenuActionId) =>
  async (args: CallArguments): Promise<void> => {
    const object = objectOf(args)
    // The annotation gives all actions one shape with an optional run, so an action without it
    // does nothing.
    const { run }: { run?: (id: string) => unknown } = noteMenuActions[action]
    // Checked at the time of the call, since the note may have changed after the shell drew its
    // menu.
    if (object && canRunNoteAction(object, action)) await run?.(object.id)
  }

/**
 * A part name that isn't known is ignored without an error.
 */
export const writeInPart = async ({ id, part }: CallArguments): Promise<void> => {
  if (isPartName(part)) await openPartAndEdit("main", textArgument(id), part)
}

export const trashPage = async ({ id }: CallArguments): Promise<void> => {
  await trashObject(textArgument(id))
  // Waits for the pending saves, so the call doesn't end while the deletion is still queued.
  await flushSaves()
}
