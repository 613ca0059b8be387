/*
 * Asks for a new title of one tag and hands it to `renameTag`. The save button and the Enter key
 * take the same path: after a successful rename, `onDone` runs first and then `onClose`.
 * Cancelling or dismissing the dialog calls `onClose` alone.
 */
import { useState } from "react"
import { loadedObject } from "#data/objects/findObjects.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { TextInput } from "#shared/controls/Field.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { renameTag } from "./tagEdits.ts"

interface RenameTagDialogProps {
  readonly id: string
  readonly onClose: () => void
  readonly onDone: () => void
}

export const RenameTagDialog = ({ id, onClose, onDone }: RenameTagDialogProps) => {
  // Read once when the dialog mounts, so later changes of the loaded object don't overwrite what
  // is being typed.
  const [title, setTitle] = useState(() => loadedObject(id)?.title ?? "")
  const save = async () => {
    // Without a successful rename, the dialog stays open with the typed title.
    if (!(await renameTag(id, title))) return
    onDone()
    onClose()
  }
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && onClose()}>
      <DialogContent
        width="sm"
        data-tag-rename-dialog=""
        title={translate("tagList.rename")}
        description={translate("tagList.renameHint")}
        actions={
          <>
            <Button look="outline" onClick={onClose}>
              {translate("tagList.cancel")}
            </Button>
            <Button look="primary" onClick={() => void save()}>
              {translate("tagList.save")}
            </Button>
          </>
        }
      >
        <TextInput
          aria-label={translate("tagList.rename")}
          value={title}
          onChange={event => setTitle(event.target.value)}
          onKeyDown={event => {
            // An Enter that belongs to an input method's composition must not save a half-written
            // title.
            if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void save()
          }}
        />
      </DialogContent>
    </Dialog>
  )
}
