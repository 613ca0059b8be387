/**
 * Before a change of a class that deletes values of its notes, the user is asked and told how many
 * notes are affected.
 */
import { type ReactNode, useState } from "react"
import { countViewsFilteredBy } from "#data/prefs/storedViews.ts"
import { type ClassEdit, editClass } from "#data/undo/classSteps.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { deleteClassProperty, duplicateProperty } from "#model/objects/classEditing.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { countAffectedObjects, type PropertyMigration } from "#model/objects/propertyValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"

export interface ClassChangeRequest {
  readonly title: string
  readonly body: string
  /** The label of the button that confirms. */
  readonly action: string
  readonly classId: string
  readonly edit: ClassEdit
  /** How to change the values that the notes have. */
  readonly cleanup?: PropertyMigration | undefined
  /** Runs after the change was saved. */
  readonly then?: (() => void) | undefined
  /** Shows the question as a harmless one, since nothing is lost. */
  readonly plain?: boolean
}

export type AskClassChange = (request: ClassChangeRequest) => void

/** Returns the dialog too, which the caller has to draw. */
export const useConfirmClassChange = (): { ask: AskClassChange; dialog: ReactNode } => {
  const [request, setRequest] = useState<ClassChangeRequest | null>(null)
  const [isBusy, setBusy] = useState(false)
  const confirm = async ({ classId, edit, cleanup, then }: ClassChangeRequest) => {
    setBusy(true)
    const isSaved = await editClass(classId, edit, { cleanup })
    setBusy(false)
    setRequest(null)
    if (isSaved) then?.()
  }
  const dialog = request && (
    <AlertDialog
      open
      title={request.title}
      description={request.body}
      onOpenChange={open => {
        if (!open && !isBusy) setRequest(null)
      }}
    >
      <AlertDialogCancel disabled={isBusy}>{translate("dataMenu.cancel")}</AlertDialogCancel>
      <AlertDialogAction
        look={request.plain ? "primary" : "destructive"}
        disabled={isBusy}
        onClick={event => {
          event.preventDefault()
          void confirm(request)
        }}
      >
        {request.action}
      </AlertDialogAction>
    </AlertDialog>
  )
  return { ask: setRequest, dialog }
}

/** Includes notes in the trash, since they may be restored. */
export const affectedObjectCount = ({ id }: ClassDefinition, cleanup: PropertyMigration): number =>
  countAffectedObjects(outlineStore.getState().objects.values(), id, cleanup)

/** English has a space between sentences, Chinese doesn't. */
const joinSentences = (sentences: readonly (string | false)[]): string =>
  sentences.filter(Boolean).join(currentLanguage() === "en" ? " " : "")

export const withNoBackupNote = (text: string): string =>
  joinSentences([text, translate("objectTypes.noBackupNote")])

export const affectedText = (count: number): string =>
  count > 0
    ? withNoBackupNote(translate("objectTypes.affected", { count }))
    : translate("objectTypes.notAffected")

export const confirmDeleteProperty = (
  definition: ClassDefinition,
  property: PropertyDefinition,
  ask: AskClassChange,
  then?: () => void,
): void => {
  const cleanup = { type: "removeProperty", propertyId: property.id } as const
  const views = countViewsFilteredBy(property.id)
  const filtersText = views > 0 && translate("objectTypes.filtersGo", { count: views })
  ask({
    title: translate("objectTypes.confirmDeleteProperty", { name: propertyLabel(property) }),
    body: joinSentences([filtersText, affectedText(affectedObjectCount(definition, cleanup))]),
    action: translate("objectTypes.delete"),
    classId: definition.id,
    edit: now => deleteClassProperty(now, property.id),
    cleanup,
    then,
  })
}

/** Returns the id of the copy at once. If it can't be saved, the copy disappears again. */
export const duplicatePropertyAndSave = (
  { id: classId }: ClassDefinition,
  property: PropertyDefinition,
): string => {
  const copyId = crypto.randomUUID()
  const name = translate("objectTypes.copyName", { name: propertyLabel(property) })
  void editClass(classId, now =>
    duplicateProperty(now, property.id, copyId, name, () => crypto.randomUUID()),
  )
  return copyId
}
