/**
 * Finishes what was being written when its page ended without warning, as phones do with hidden
 * pages. Begin here when words are gone after a reload.
 */
import { keepWhileHidden, watchUnfinishedTexts } from "#data/saving/unfinishedTexts.ts"
import { writeBehind } from "#editor/nextWord/typedText.ts"
import type { ObjectPart } from "#model/blocks/block.ts"
import { writeFirstWords } from "#objects/page/firstLetters.ts"
import { returnText } from "#shared/controls/keptFields.ts"
import { finishNewTask, finishTaskLine, taskLineBeingWritten } from "#tasks/unfinishedTasks.ts"

interface TypedText {
  readonly objectId: string
  readonly part?: ObjectPart
  readonly text: string
}

export const finishTexts = (): void => {
  keepWhileHidden(taskLineBeingWritten)
  void watchUnfinishedTexts({
    newTask: finishNewTask,
    taskLine: finishTaskLine,
    field: returnText,
    firstWords: writeFirstWords,
    typedText: ({ objectId, text, part }: TypedText) => writeBehind(objectId, { text }, part),
  })
}
