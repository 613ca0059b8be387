/** Asks before many objects go to the trash, and says how many notes link to them. */
import { useEffect, useState } from "react"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { deleteForever, deleteTrashedObject, trashWithUndo } from "#data/undo/trash.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { objectsLinkingTo } from "#model/objects/propertyLinks.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { showToast } from "#shared/lib/toasts.ts"

// Counts the notes that link to objects which are about to be trashed

const countIncomingLinks = async (ids: readonly string[]): Promise<number> => {
  if (!ids.length) return 0
  // The query has to wait for pending saves, or it could miss links that were typed just now.
  await flushSaves()
  const { ids: sources } = await dataStore.incomingLinkSources({ ids })
  // The set counts a note once even if both sources name it. With n1 and n2 from the data store
  // and n2 and n3 from the properties, the result is 3.
  return new Set([...sources, ...objectsLinkingTo(outlineStore.getState().objects, ids)]).size
}

/** Null while the links are being counted. */
const useIncomingLinkCount = (ids: readonly string[]): number | null => {
  // The effect depends on this string and not on the array, so a new array with the same ids in
  // the same order doesn't start another count. The ids are split at the commas again below, so
  // none may contain one.
  const key = ids.join()
  const [found, setFound] = useState<{ key: string; count: number } | null>(null)
  useEffect(() => {
    // Turned off when the ids change or the dialog goes away, so that a late answer can't replace
    // a newer one.
    let isWanted = true
    // Splitting an empty string would give one empty id, hence the check for an empty key.
    countIncomingLinks(key ? key.split(",") : []).then(
      count => isWanted && setFound({ key, count }),
      () => isWanted && setFound({ key, count: 0 }),
    )
    return () => {
      isWanted = false
    }
  }, [key])
  // After a change of ids, the state still holds the previous count until the new one arrives.
  // Comparing the keys turns it into null at once, in the same render.
  return found?.key === key ? found.count : null
}

export interface PendingTrash {
  readonly ids: readonly string[]
  /** How many of the chosen objects are kept, since they can't be trashed together with others. */
  readonly skipped: number
}

interface ConfirmTrashProps {
  readonly pending: PendingTrash
  /** The list shows only daily notes. The user means these then, and isn't asked whether to keep them. */
  readonly dailyScope: boolean
  readonly onClose: () => void
  /**
   * Called only once trashWithUndo has reported success, not when there was nothing left to trash.
   */
  readonly onDone: () => void
}

/**
 * Shows what would go and what links to it, and trashes the objects only after the user has
 * confirmed. Daily notes among them stay out unless the user unticks the checkbox.
 */
export const ConfirmTrash = ({ pending, dailyScope, onClose, onDone }: ConfirmTrashProps) => {
  const { ids, skipped } = pending
  const objects = useOutlineStore(state => state.objects)
  const [keepsDailies, setKeepsDailies] = useState(true)
  const links = useIncomingLinkCount(ids)
  // An id without a record yields an empty array, which flatMap drops. The title therefore counts
  // only objects that exist.
  const known = ids.flatMap(id => objects.get(id) ?? [])
  const ofClass = (classId: string) =>
    known.filter(({ objectClassId }) => objectClassId === classId).map(({ id }) => id)
  // An empty list here also hides the checkbox and makes the filter in confirm keep all ids, so
  // dailyScope needs no further check.
  const dailies = dailyScope ? [] : ofClass(classIds.dailyNote)
  const confirm = async () => {
    // With ids a, b and c, of which b is a daily note, a ticked checkbox leaves a and c.
    const wanted = keepsDailies ? ids.filter(id => !dailies.includes(id)) : ids
    // Happens when only daily notes were chosen and the checkbox is still ticked. The user gets a
    // message and onDone isn't called.
    if (!wanted.length) showToast(translate("batchTrash.nothingLeft"))
    else if (await trashWithUndo(wanted, skipped)) onDone()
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

// The only way to delete anything for good

interface DeleteForeverConfirmProps {
  /**
   * Needs at least one id, since the title and the deletion of a single object read the first one.
   */
  readonly ids: readonly string[]
  readonly onClose: () => void
  /** Called only after everything was deleted. */
  readonly onDone?: () => void
}

/**
 * Words the question for one object or for many, and deletes when the user confirms. The link
 * count may still be missing then, as the button doesn't wait for it.
 */
export const DeleteForeverConfirm = ({ ids, onClose, onDone }: DeleteForeverConfirmProps) => {
  const objects = useOutlineStore(state => state.objects)
  const links = useIncomingLinkCount(ids)
  const isMany = ids.length > 1
  // One database among the objects is enough for the extra note. Ids without a record don't count
  // as one.
  const hasDatabase = ids.some(id => objects.get(id)?.objectClassId === classIds.database)
  const confirm = () => {
    const deletion = isMany ? deleteForever(ids) : deleteTrashedObject(ids[0]!)
    // A failed deletion goes to showSaveFailure and skips onDone, so a caller that leaves the page
    // in onDone stays where it is.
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
