/**
 * Finishes what was being written when its page ended without warning, as phones do with hidden
 * pages. Begin here when words are gone after a reload.
 */
import { keepWhileHidden, watchUnfinishedTexts } from "#data/saving/unfinishedTexts.ts"
import { writeFirstWords } from "#objects/page/firstLetters.ts"
import { returnText } from "#shared/controls/keptFields.ts"
import { finishNewTask, finishTaskLine, taskLineBeingWritten } from "#tasks/unfinishedTasks.ts"

export const finishTexts = (): void => {
  keepWhileHidden(taskLineBeingWritten)
  void watchUnfinishedTexts({
    newTask: finishNewTask,
    taskLine: finishTaskLine,
    field: returnText,
    firstWords: writeFirstWords,
  })
}
