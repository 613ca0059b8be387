import { useRef, useState } from "react"
import { flushSync } from "react-dom"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import type { DatabaseDefinition, DatabaseView } from "#model/views/viewDefinitions.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { createInDatabase } from "./createDatabase.ts"

interface NewInDatabaseDialogProps {
  readonly spec: DatabaseDefinition
  readonly view: DatabaseView
  readonly onClose: () => void
  readonly onCreated: (objectId: string) => void
}

/** Makes an object that fits the database. */
export const NewInDatabaseDialog = ({
  spec,
  view,
  onClose,
  onCreated,
}: NewInDatabaseDialogProps) => {
  const [title, setTitle] = useState("")
  const [isCreating, setCreating] = useState(false)
  const isBusy = useRef(false)
  const create = async () => {
    if (!title.trim() || isBusy.current) return
    isBusy.current = true
    setCreating(true)
    try {
      const { id } = await createInDatabase(spec, title.trim(), view)
      // An open dialog would hold on to the focus.
      flushSync(onClose)
      onCreated(id)
    } catch (error) {
      toastFailure(error)
      isBusy.current = false
      setCreating(false)
    }
  }
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && !isCreating && onClose()}>
      <DialogContent
        title={translate("notesDb.newHere")}
        width="sm"
        actions={
          <Button
            look="primary"
            disabled={!title.trim() || isCreating}
            onClick={() => void create()}
          >
            {translate("notesDb.newHere")}
          </Button>
        }
      >
        <input
          autoFocus
          type="text"
          aria-label={translate("notesDb.newTitle")}
          placeholder={translate("notesDb.newTitle")}
          value={title}
          onChange={event => setTitle(event.target.value)}
          onKeyDown={event => {
            if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void create()
          }}
          className="field"
        />
      </DialogContent>
    </Dialog>
  )
}
