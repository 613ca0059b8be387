/** The note layout of many notes at once. */
import { layoutOverrides, type NoteLayout, noteLayoutLabel } from "#data/objects/noteLayouts.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { writeBulkProperty } from "./writeBulk.ts"

/** `default`: as the type of the note has it. */
export type LayoutChoice = NoteLayout | "default"

/**
 * The menu shows the choices in this order.
 */
export const layoutChoices: readonly LayoutChoice[] = ["document", "outline", "default"]

/**
 * The choice travels with the changes because writing them and reporting the result both need it
 * again.
 */
export interface LayoutPlan {
  readonly choice: LayoutChoice
  readonly changes: ReturnType<typeof layoutOverrides>
}

export const layoutChoiceLabel = (choice: LayoutChoice): string =>
  translate(choice === "default" ? "noteLayout.followDefault" : noteLayoutLabel(choice))

/**
 * Null stands for no layout of its own, so that the note follows its type.
 */
const ownLayoutOf = (choice: LayoutChoice): NoteLayout | null =>
  choice === "default" ? null : choice

/** Null, and a word about it, when all of them look so already. */
export const layoutChangesFor = (
  objects: Iterable<ObjectRecord>,
  choice: LayoutChoice,
): LayoutPlan | null => {
  // Given an Iterable that can be read only once, this call uses it up; everything after works on
  // the returned changes.
  const changes = layoutOverrides(objects, ownLayoutOf(choice))
  if (changes.length) return { choice, changes }
  showToast(translate("noteLayout.batchNothing", { layout: layoutChoiceLabel(choice) }))
  return null
}

/**
 * Every change gets the same new value, and "default" becomes undefined instead of null, so that
 * no layout is set. Since `touch` is false, this isn't meant to count as work on the notes.
 */
export const writeBatchLayout = ({ choice, changes }: LayoutPlan): Promise<number> =>
  writeBulkProperty({
    key: "layout",
    changes: changes.map(change => ({ ...change, after: ownLayoutOf(choice) ?? undefined })),
    touch: false,
    message: count =>
      translate("noteLayout.batchDone", { count, layout: layoutChoiceLabel(choice) }),
  })
