/** Changes the type or the layout of many notes at once, and asks first. */
import { useState } from "react"
import { combinationLabel } from "#core/navigation/keys/shortcutKeys.ts"
import { layoutOverrides, type NoteLayout, noteLayoutLabel } from "#data/objects/noteLayouts.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { isNoteClass, noteClasses, otherNoteClasses } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { showToast } from "#shared/lib/toasts.ts"
import { applyBulkChanges, type BulkChange, setProperty } from "./bulkChanges.ts"

// The note layout of many notes at once

/** `default` stands for the layout of the note's type. */
export type LayoutChoice = NoteLayout | "default"

/**
 * Menus and buttons show the choices in this order.
 */
export const layoutChoices: readonly LayoutChoice[] = ["document", "outline", "default"]

/**
 * Made by layoutChangesFor, shown by LayoutConfirm and written by writeBatchLayout, so the number
 * in the question is that of the changes handed on for writing.
 */
export interface LayoutPlan {
  readonly choice: LayoutChoice
  readonly changes: ReturnType<typeof layoutOverrides>
}

export const layoutChoiceLabel = (choice: LayoutChoice): string =>
  translate(choice === "default" ? "noteLayout.followDefault" : noteLayoutLabel(choice))

/**
 * A note that follows its type has no layout of its own, so "default" becomes null and the other
 * choices stay as they are.
 */
const ownLayoutOf = (choice: LayoutChoice): NoteLayout | null =>
  choice === "default" ? null : choice

/** The changes that give all objects a layout. Null, with a message to the user, if all have it already. */
export const layoutChangesFor = (
  objects: Iterable<ObjectRecord>,
  choice: LayoutChoice,
): LayoutPlan | null => {
  const changes = layoutOverrides(objects, ownLayoutOf(choice))
  // A plan has at least one change, so a confirmation never asks about zero notes.
  if (changes.length) return { choice, changes }
  showToast(translate("noteLayout.batchNothing", { layout: layoutChoiceLabel(choice) }))
  return null
}

/**
 * Only the new value is filled in here; the rest of each change comes from the plan. For "outline"
 * each change ends with after "outline", for "default" with after undefined, because the null from
 * ownLayoutOf is turned into undefined.
 */
export const writeBatchLayout = ({ choice, changes }: LayoutPlan): Promise<number> =>
  applyBulkChanges({
    set: setProperty("layout", false),
    changes: changes.map(change => ({ ...change, after: ownLayoutOf(choice) ?? undefined })),
    message: count =>
      translate("noteLayout.batchDone", { count, layout: layoutChoiceLabel(choice) }),
  })

// Turns many notes into another kind of note. Their properties stay as they are.

export interface ConversionPlan {
  /**
   * The type that all changes lead to. It is kept beside them because the messages name it even
   * where the list of changes is empty.
   */
  readonly targetClassId: string
  readonly changes: readonly BulkChange<string>[]
  /** How many objects are of the chosen type already. */
  readonly unchanged: number
  /** How many objects are no notes. */
  readonly skipped: number
}

/**
 * Offers only types that would change something. If the selected notes share one type, that type
 * is left out; if they have several, every note type is offered, since each one differs from at
 * least some of the notes. Without any notes the list is empty.
 */
export const convertTargetsFor = (classIds: Iterable<string>): readonly string[] => {
  // The set drops repeated types first, so ten notes of one type leave rest empty and count as one
  // type, not as several.
  const [first, ...rest] = [...new Set(classIds)].filter(isNoteClass)
  if (!first) return []
  return rest.length ? noteClasses() : otherNoteClasses(first)
}

export const conversionChangesFor = (
  objects: readonly ObjectRecord[],
  targetClassId: string,
): ConversionPlan => {
  // A target that is no note type gives an empty plan with all counts at zero. Objects that aren't
  // live are dropped here and appear in none of the counts.
  const live = isNoteClass(targetClassId) ? objects.filter(isLive) : []
  // Notes are split off before the comparison with the target, so that skipped and unchanged stay
  // apart. With 10 live objects, 8 of them notes and 3 of those already of the target type, there
  // are 5 changes, 3 unchanged and 2 skipped.
  const notes = live.filter(({ objectClassId }) => isNoteClass(objectClassId))
  const changes = notes.flatMap(({ id, objectClassId }) =>
    objectClassId === targetClassId ? [] : [{ id, before: objectClassId, after: targetClassId }],
  )
  return {
    targetClassId,
    changes,
    unchanged: notes.length - changes.length,
    skipped: live.length - notes.length,
  }
}

export const applyConversion = ({
  targetClassId,
  changes,
  skipped,
}: ConversionPlan): Promise<number> =>
  applyBulkChanges({
    changes,
    // Copies the object and replaces just its type and the time of its last update, which is why
    // the properties survive a conversion.
    set: (object, objectClassId, now) => ({ ...object, objectClassId, lastUpdated: now }),
    // The number converted comes from applyBulkChanges, while the number skipped comes from the
    // plan and is added only if it isn't zero.
    message: count =>
      translate("bulkEdit.convertDone", { count, type: classLabel(targetClassId) }) +
      (skipped ? translate("bulkEdit.convertSkippedTail", { count: skipped }) : ""),
  })

interface ConfirmProps<Plan> {
  readonly plan: Plan
  readonly onClose: () => void
}

/**
 * The dialog is open for as long as it is rendered, so the parent has to remove it in onClose.
 * Confirming starts the write without waiting for it.
 */
export const ConvertConfirm = ({ plan, onClose }: ConfirmProps<ConversionPlan>) => {
  const { changes, unchanged, skipped, targetClassId } = plan
  const type = classLabel(targetClassId)
  return (
    <AlertDialog
      open
      onOpenChange={isOpen => !isOpen && onClose()}
      title={translate("bulkEdit.convertConfirmTitle", { count: changes.length, type })}
      description={translate("bulkEdit.convertConfirmNote", { key: combinationLabel("Mod+KeyZ") })}
      body={
        <div className="grid gap-1 text-muted-foreground">
          {unchanged > 0 && (
            <p>{translate("bulkEdit.convertUnchanged", { count: unchanged, type })}</p>
          )}
          {skipped > 0 && <p>{translate("bulkEdit.convertSkippedNote", { count: skipped })}</p>}
        </div>
      }
    >
      <AlertDialogCancel>{translate("dataMenu.cancel")}</AlertDialogCancel>
      <AlertDialogAction onClick={() => void applyConversion(plan)}>
        {translate("bulkEdit.convertConfirmAction")}
      </AlertDialogAction>
    </AlertDialog>
  )
}

/**
 * Takes a finished plan and computes nothing anew: what is confirmed is what layoutChangesFor
 * found at the click on a layout.
 */
export const LayoutConfirm = ({ plan, onClose }: ConfirmProps<LayoutPlan>) => {
  const layout = layoutChoiceLabel(plan.choice)
  return (
    <AlertDialog
      open
      onOpenChange={isOpen => !isOpen && onClose()}
      title={translate("noteLayout.batchConfirmTitle", { layout })}
      description={translate("noteLayout.batchConfirmBody", {
        count: plan.changes.length,
        layout,
      })}
    >
      <AlertDialogCancel>{translate("noteLayout.cancel")}</AlertDialogCancel>
      <AlertDialogAction onClick={() => void writeBatchLayout(plan)}>
        {translate("noteLayout.confirm")}
      </AlertDialogAction>
    </AlertDialog>
  )
}

/** Changes the layout of all notes that a view shows. */
export const BatchLayoutSection = ({ objects }: { readonly objects: readonly ObjectRecord[] }) => {
  // Null means that no question is open. It also stays null when layoutChangesFor finds nothing to
  // change, in which case the user gets only its message.
  const [plan, setPlan] = useState<LayoutPlan | null>(null)
  const n = formatNumber(objects.length)
  return (
    <section className="mt-3 grid gap-1.5 border-t border-border pt-3">
      <p className="text-xs text-muted-foreground">{translate("noteLayout.batchTitle", { n })}</p>
      <div className="flex flex-wrap gap-1.5">
        {layoutChoices.map(choice => (
          <Button key={choice} size="sm" onClick={() => setPlan(layoutChangesFor(objects, choice))}>
            {layoutChoiceLabel(choice)}
          </Button>
        ))}
      </div>
      {plan && <LayoutConfirm plan={plan} onClose={() => setPlan(null)} />}
    </section>
  )
}
