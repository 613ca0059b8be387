/** Makes a database of a query; the block then shows that database. */
import { useState } from "react"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { TextField } from "#shared/controls/Field.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { createDatabase } from "../database/createDatabase.ts"
import { type QuerySpec, querySpecToDatabase } from "./querySpec.ts"

interface SaveQueryDialogProps {
  readonly blockId: string
  readonly spec: QuerySpec
  readonly pane: string
  readonly onClose: () => void
}

export const SaveQueryDialog = ({ blockId, spec, pane, onClose }: SaveQueryDialogProps) => {
  const [name, setName] = useState("")
  // Set when createDatabase comes back without a database, and cleared by the next change of the
  // name, so the message doesn't outlive the name it speaks of.
  const [isTaken, setTaken] = useState(false)
  const [isSaving, setSaving] = useState(false)
  // A name of blanks alone counts as empty. The trimmed text serves this check only;
  // createDatabase gets the name as typed.
  const canSave = name.trim() !== "" && !isSaving
  const save = async () => {
    // Enter in the field calls this even while the button is disabled, so the check has to stand
    // here too.
    if (!canSave) return
    setSaving(true)
    try {
      const database = await createDatabase(name, querySpecToDatabase(spec))
      if (database) {
        // The block is switched only once the database exists, since it needs the new id.
        dispatch({ type: "queryToEmbed", id: blockId, databaseId: database.id }, undefined, pane)
        showToast(translate("query.saved", { name: database.title }))
        onClose()
        // Leaves without resetting isSaving, so no second save can start from a dialog that is
        // about to close.
        return
      }
      setTaken(true)
    } catch (error) {
      toastFailure(error)
    }
    // Reached after a taken name and after a thrown error. The dialog stays open with the typed
    // name, and saving is possible again.
    setSaving(false)
  }
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && onClose()}>
      <DialogContent
        width="sm"
        title={translate("query.saveAsDatabase")}
        description={translate("query.saveHint")}
        onMouseDown={event => event.stopPropagation()}
        actions={
          <>
            <Button look="outline" onClick={onClose}>
              {translate("dataMenu.cancel")}
            </Button>
            <Button look="primary" disabled={!canSave} onClick={() => void save()}>
              {translate("query.save")}
            </Button>
          </>
        }
      >
        <TextField
          label={translate("query.dbName")}
          error={isTaken ? translate("query.nameTaken") : undefined}
          value={name}
          onChange={event => {
            setName(event.target.value)
            setTaken(false)
          }}
          onKeyDown={event => {
            // With an input method, Enter may only confirm the word being composed, which must not
            // save a half-typed name.
            if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void save()
          }}
        />
      </DialogContent>
    </Dialog>
  )
}
