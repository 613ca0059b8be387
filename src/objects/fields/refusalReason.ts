import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isTask, isTaskClosed } from "#model/tasks/taskModel.ts"

/** Why a text was not saved; for a title, when no other object has it. */
export const refusalReason = (): string => {
  const { mergeBusy, saveError } = outlineStore.getState()
  return mergeBusy
    ? translate("merge.busy")
    : issueText(saveError) || translate("errors.emptyTitle")
}

/** Why no task gets a title: another object has it, or it can be none. */
export const titleRefusal = (other: ObjectRecord | null | undefined): string => {
  if (!other) return translate("tasks.badName")
  const isDone = isTask(other) && isTaskClosed(other)
  return translate(isDone ? "tasks.conflictDone" : "tasks.conflict", { title: other.title })
}
