/** What is said of the note of a title where that isn't opened: it was there already, for example. */
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { titleConflict } from "#data/objects/byTitle.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isTask, isTaskClosed } from "#model/tasks/taskModel.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"

type Open = (objectId: string) => void

/** Whoever enters one title after the other isn't led away from the list. */
export const offerToOpen = (
  { id, title }: ObjectRecord,
  open: Open = navigateToObject,
  reason: "notesDb.exists" | "notesDb.notShown" | "objects.ready" = "notesDb.exists",
): void => {
  showToast(translate(reason, { name: title }), {
    id: `offer-${id}`,
    action: { label: translate("batchTrash.open"), run: () => open(id) },
  })
}

/** For an answer of `createTitled` or `titleConflict`; null is a text that can be no title. */
export const tellConflict = (conflict: ObjectRecord | null, open?: Open): void => {
  if (conflict) offerToOpen(conflict, open)
  else showErrorToast(translate("errors.emptyTitle"))
}

/** False when the title is free. Else the text is selected: one can mend it, or type another over it. */
export const refuseTaken = (field: HTMLInputElement, open?: Open): boolean => {
  const conflict = titleConflict(field.value)
  if (conflict === undefined) return false
  tellConflict(conflict, open)
  field.select()
  return true
}

export const isDoneTask = (object: ObjectRecord): boolean => isTask(object) && isTaskClosed(object)

/** Why no task gets a title: another object has it, or it can be none. */
export const titleRefusal = (other: ObjectRecord | null | undefined): string => {
  if (!other) return translate("tasks.badName")
  const text = isDoneTask(other) ? "tasks.conflictDone" : "tasks.conflict"
  return translate(text, { title: other.title })
}
