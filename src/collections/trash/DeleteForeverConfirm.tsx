/** The only way to delete anything for good. */
import { deleteForever, deleteTrashedObject } from "#data/history/trash.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { useIncomingLinkCount } from "./incomingLinks.ts"

interface DeleteForeverConfirmProps {
  /**
   * May not be empty: with a single id or none, the code takes the first entry without a check.
   */
  readonly ids: readonly string[]
  readonly onClose: () => void
  /** Only after everything is gone. */
  readonly onDone?: () => void
}

/**
 * The number of ids decides the title, the description, the line about links and the function that
 * deletes. Nothing is deleted before the action button is clicked.
 */
export const DeleteForeverConfirm = ({ ids, onClose, onDone }: DeleteForeverConfirmProps) => {
  const objects = useOutlineStore(state => state.objects)
  // Null while counting, which shows the line about checking. Zero shows no line at all, and a
  // higher number shows the count.
  const links = useIncomingLinkCount(ids)
  const isMany = ids.length > 1
  // Looks at the class of each id's record and stops at the first database. An id that is no
  // longer in the store is passed over.
  const hasDatabase = ids.some(id => objects.get(id)?.objectClassId === classIds.database)
  const confirm = () => {
    const deletion = isMany ? deleteForever(ids) : deleteTrashedObject(ids[0]!)
    // Both handlers belong to the same then, so exactly one of them runs: onDone after success, if
    // there is one, or showSaveFailure after an error.
    deletion.then(() => onDone?.(), showSaveFailure)
  }
  return (
    <AlertDialog
      open
      onOpenChange={isOpen => !isOpen && onClose()}
      title={
        isMany
          ? translate("trashPage.confirmMany", { count: ids.length })
          : translate("messages.permanentDelete", { title: objects.get(ids[0]!)?.title ?? "" })
      }
      description={translate(isMany ? "trashPage.manyDescription" : "trashPage.oneDescription")}
      body={
        <div className="grid grid-cols-1 gap-1.5">
          {hasDatabase && <p>{translate("database.foreverNote")}</p>}
          {links === null && (
            <p className="text-muted-foreground">{translate("trashPage.checkingLinks")}</p>
          )}
          {links !== null && links > 0 && (
            <p className="font-medium">
              {translate(isMany ? "trashPage.linkedMany" : "trashPage.linkedOne", { count: links })}
            </p>
          )}
        </div>
      }
    >
      <AlertDialogCancel>{translate("dataMenu.cancel")}</AlertDialogCancel>
      <AlertDialogAction look="destructive" onClick={confirm}>
        {translate("trashBanner.deletePermanently")}
      </AlertDialogAction>
    </AlertDialog>
  )
}
