/** Messages about a note that already has a title, with a button to open it. */
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { titleConflict } from "#data/objects/byTitle.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isTask, isTaskClosed } from "#model/tasks/taskModel.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"

type Open = (objectId: string) => void

/**
 * Offers to open the note instead of doing so, since the user may want to go on entering titles.
 */
export const offerToOpen = (
  { id, title }: ObjectRecord,
  open: Open = navigateToObject,
  reason: "notesDb.exists" | "notesDb.notShown" = "notesDb.exists",
): void => {
  showToast(translate(reason, { name: title }), {
    id: `offer-${id}`,
    action: { label: translate("batchTrash.open"), run: () => open(id) },
  })
}

/**
 * Shows the result of `createTitled` or `titleConflict`; null means that the text can't be a title.
 */
export const tellConflict = (conflict: ObjectRecord | null, open?: Open): void => {
  if (conflict) offerToOpen(conflict, open)
  else showErrorToast(translate("errors.emptyTitle"))
}

/** If the title is taken, says so, and leaves what was typed to be corrected. False when it is free. */
export const refuseTaken = (field: HTMLInputElement, open?: Open): boolean => {
  const conflict = titleConflict(field.value)
  if (conflict === undefined) return false
  tellConflict(conflict, open)
  return true
}

export const isDoneTask = (object: ObjectRecord): boolean => isTask(object) && isTaskClosed(object)

/** The reason why a task can't get a title: another object has it, or it can't be one. */
export const titleRefusal = (other: ObjectRecord | null | undefined): string => {
  if (!other) return translate("tasks.badName")
  const text = isDoneTask(other) ? "tasks.conflictDone" : "tasks.conflict"
  return translate(text, { title: other.title })
}
