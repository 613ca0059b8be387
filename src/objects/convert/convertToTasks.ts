/** Turns the selected lines into tasks in one step of undo. */
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { importsSettled, isImporting } from "#data/assets/importFiles.ts"
import { findNote } from "#data/objects/findObjects.ts"
import { runGuardedMerge } from "#data/undo/mergeWithUndo.ts"
import { emptyTree } from "#model/blocks/block.ts"
import { topLevelBlocks } from "#model/blocks/treeReading.ts"
import { collapseSpace } from "#model/content/contentText.ts"
import { nowDateTimeValue } from "#model/dates/timeZone.ts"
import { toIssue } from "#model/errors/appError.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  canBecomeTask,
  convertBlocksToTasks,
  treeKeyOfBlock,
} from "#model/snapshots/convertBlocks.ts"
import { currentBlocks } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { isDoneTask, titleRefusal } from "../fields/takenTitle.ts"
import {
  caretToRemember,
  contentToPlainText,
  conversionGuard,
  conversionSnapshot,
  selectConverted,
  writeConversion,
} from "./blockConversion.ts"
import { conversionStore } from "./conversionRequest.ts"

interface TitledBlock {
  readonly blockId: string
  readonly title: string
}

/** Skips lines whose text is already the title of a note or of a task before them. */
export const pickNewTasks = (lines: readonly TitledBlock[]) => {
  const items: TitledBlock[] = []
  const skipped: string[] = []
  // Holds normalized keys, while both lists keep the titles as they were written.
  const taken = new Set<string>()
  for (const line of lines) {
    const name = titleKey(line.title)
    // Blank lines are not reported as skipped. If all lines are blank, both lists stay empty,
    // which `convert` takes as nothing to convert.
    if (name === "") continue
    if (findNote(line.title) || taken.has(name)) skipped.push(line.title)
    else items.push(line)
    taken.add(name)
  }
  return { items, skipped }
}

const tellSkipped = (titles: readonly string[]): void => {
  const [title] = titles
  if (title === undefined) return
  // Only a single title can get the message with a button, since that button opens one particular
  // note.
  const other = titles.length === 1 ? findNote(title) : undefined
  if (other && isDoneTask(other)) {
    const run = () => navigateToObject(other.id)
    showToast(titleRefusal(other), { action: { label: translate("tasks.open"), run } })
  } else showToast(translate("tasks.convertSkipped", { v0: joinItems(titles) }))
}

const convert = async (objectId: string, ids: readonly string[], pane: string): Promise<void> => {
  // Taken before the first await and before the guard makes the notes busy, as the caret would be
  // lost by then.
  const caret = caretToRemember()
  // Comes before the store is read, so the lines are chosen from the trees as they are after the
  // imports.
  if (isImporting()) await importsSettled()
  const { trees } = outlineStore.getState()
  // The first id decides the tree for all of them, so the ids must belong to the same one.
  const key = treeKeyOfBlock({ trees }, objectId, ids[0]!) ?? objectId
  const shown = trees.get(key) ?? emptyTree
  // Chosen from the store because the notice needs their number before the guard starts; their
  // text is read later, from the saved snapshot.
  const lines = topLevelBlocks(shown, ids).filter(id => canBecomeTask(shown.blocks.get(id)))
  const notice = translate("tasks.converting", { count: lines.length })
  // Keys that are typed before the task exists are kept for its title.
  const { items, skipped } = await runGuardedMerge(conversionGuard(notice), async () => {
    const snapshot = await conversionSnapshot(objectId)
    const titles = lines.map(async blockId => {
      // A line that is no longer in the snapshot gets an empty title, and `pickNewTasks` then
      // drops it.
      const content = snapshot.trees.get(key)?.blocks.get(blockId)?.content ?? []
      const text = await contentToPlainText(content)
      return { blockId, title: collapseSpace(text) }
    })
    // The texts are read concurrently, but `Promise.all` keeps the order of the lines, on which it
    // depends which of two equal names becomes the task.
    const found = pickNewTasks(await Promise.all(titles))
    const tasks = found.items.map(item => ({ ...item, targetId: crypto.randomUUID() }))
    // Returns before anything is written, so there is no empty step of undo and the selection
    // isn't set.
    if (!tasks.length) return found
    const after = convertBlocksToTasks(snapshot, objectId, tasks, Date.now(), nowDateTimeValue())
    await writeConversion(snapshot, after, objectId, caret)
    selectConverted(
      tasks.map(({ blockId }) => blockId),
      pane,
    )
    return found
  })
  // For "Call Ann", "" and "call ann", one task is made and the toast names "call ann". If nothing
  // was skipped, `tellSkipped` stays silent.
  if (items.length || skipped.length) tellSkipped(skipped)
  else showToast(translate("tasks.convertNothing"))
}

export const convertSelectionToTasks = (
  objectId: string,
  ids: readonly string[],
  pane: string,
): void => {
  // `convert` relies on there being a first id.
  if (!ids.length) return
  // The caller doesn't wait, so a failure goes to the store, from which `BlockConversionDialog`
  // shows it in an alert.
  convert(objectId, ids, pane).catch(error => conversionStore.setState({ error: toIssue(error) }))
}

/** False if no line is selected and none has the caret. */
export const convertCurrentToTasks = (): boolean => {
  const state = outlineStore.getState()
  const current = currentBlocks(state)
  const objectId = current && state.panes.get(current.pane)?.objectId
  if (!objectId) return false
  convertSelectionToTasks(objectId, current.ids, current.pane)
  // Means that a conversion was started, not that it has succeeded.
  return true
}
