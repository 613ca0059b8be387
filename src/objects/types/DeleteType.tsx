/*
 * Shows whether a type of notes can be deleted and, after a confirmation, deletes it. Two
 * selectors on the outline store look for notes of the type and for databases that use it, and
 * their results decide both the hint and whether the button is enabled. The button just opens the
 * dialog. Confirming there first leaves the settings of the type and then starts the removal.
 */
import { useState } from "react"
import { focusSettingsClass } from "#core/navigation/dialogs/dialogStores.ts"
import { removeClass } from "#data/objects/classes.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { databasesUsingClass } from "#model/views/viewDefinitions.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"

/** Notes in the trash count too, since they can come back. */
const countNotes = ({ objects }: OutlineState, classId: string): number => {
  // Compares class ids and nothing else, so a type whose single note is in the trash has a count
  // of 1 and stays blocked.
  let count = 0
  for (const object of objects.values()) if (object.objectClassId === classId) count++
  return count
}

/** A type can go once nothing uses it any more. */
export const DeleteType = ({ classId }: { readonly classId: string }) => {
  const [isAsking, setAsking] = useState(false)
  const count = useOutlineStore(state => countNotes(state, classId))
  const isInDatabase = useOutlineStore(
    ({ objects }) => databasesUsingClass(classId, objects.values()).length > 0,
  )
  // If both a database and notes are in the way, the database is named first.
  const hint = isInDatabase
    ? translate("errors.classUsedByDatabase")
    : count > 0
      ? translate("objectTypes.deleteTypeBlocked", { count })
      : translate("objectTypes.deleteTypeHint")
  return (
    <>
      <p className="mb-2.5 text-compact text-muted-foreground">{hint}</p>
      <Button
        look="outline"
        className="text-destructive"
        disabled={isInDatabase || count > 0}
        onClick={() => setAsking(true)}
      >
        {translate("objectTypes.deleteType")}
      </Button>
      <AlertDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={translate("objectTypes.confirmDeleteType", { name: classLabel(classId) })}
        description={translate("objectTypes.confirmDeleteTypeBody")}
      >
        <AlertDialogCancel>{translate("dataMenu.cancel")}</AlertDialogCancel>
        <AlertDialogAction
          look="destructive"
          onClick={() => {
            // Clears the focus before the removal starts, so the settings don't keep pointing at a
            // type that is going away.
            focusSettingsClass(null)
            void removeClass(classId)
          }}
        >
          {translate("objectTypes.delete")}
        </AlertDialogAction>
      </AlertDialog>
    </>
  )
}
