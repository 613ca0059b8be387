/** Asks before many objects go to the trash, and says what hangs on them. */
import { useState } from "react"
import { trashWithUndo } from "#data/history/trash.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { showToast } from "#shared/lib/toasts.ts"
import { useIncomingLinkCount } from "./incomingLinks.ts"

export interface PendingTrash {
  readonly ids: readonly string[]
  /** Chosen, too, but never trashed together with others. */
  readonly skipped: number
}

interface ConfirmTrashProps {
  readonly pending: PendingTrash
  /** Whoever sees only days means them, and isn't asked whether to keep them. */
  readonly dailyScope: boolean
  readonly onClose: () => void
  readonly onDone: () => void
}

export const ConfirmTrash = ({ pending, dailyScope, onClose, onDone }: ConfirmTrashProps) => {
  const { ids, skipped } = pending
  const objects = useOutlineStore(state => state.objects)
  const [keepsDailies, setKeepsDailies] = useState(true)
  const links = useIncomingLinkCount(ids)
  const known = ids.flatMap(id => objects.get(id) ?? [])
  const ofClass = (classId: string) =>
    known.filter(({ objectClassId }) => objectClassId === classId).map(({ id }) => id)
  const dailies = dailyScope ? [] : ofClass(classIds.dailyNote)
  const confirm = async () => {
    const left = keepsDailies ? ids.filter(id => !dailies.includes(id)) : ids
    if (!left.length) showToast(translate("batchTrash.nothingLeft"))
    else if (await trashWithUndo(left, skipped)) onDone()
  }
  return (
    <AlertDialog
      open
      onOpenChange={isOpen => !isOpen && onClose()}
      title={translate("batchTrash.confirmTitle", { count: known.length })}
      description={translate("batchTrash.confirmBody")}
      body={
        <div className="grid grid-cols-1 gap-1.5">
          {ofClass(classIds.database).length > 0 && <p>{translate("batchTrash.databaseNote")}</p>}
          {skipped > 0 && <p>{translate("batchTrash.skippedNote", { count: skipped })}</p>}
          {links === null && (
            <p className="text-muted-foreground">{translate("batchTrash.checkingLinks")}</p>
          )}
          {links !== null && links > 0 && (
            <p className="font-medium">{translate("batchTrash.linked", { count: links })}</p>
          )}
          {dailies.length > 0 && (
            // biome-ignore lint/a11y/noLabelWithoutControl: The checkbox is a button that it labels.
            <label className="flex items-center gap-2">
              <Checkbox
                checked={keepsDailies}
                onCheckedChange={isOn => setKeepsDailies(isOn === true)}
              />
              {translate("batchTrash.keepDailies", { count: dailies.length })}
            </label>
          )}
        </div>
      }
    >
      <AlertDialogCancel>{translate("dataMenu.cancel")}</AlertDialogCancel>
      <AlertDialogAction look="destructive" onClick={() => void confirm()}>
        {translate("batchTrash.moveToTrash")}
      </AlertDialogAction>
    </AlertDialog>
  )
}
