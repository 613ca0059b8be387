/*
 * Asks for a title and makes an object with it through createInDatabase, for the given database
 * and view. The title first passes refuseTaken, and the creation itself can still answer with a
 * conflict. Success, and the way to an existing object, share one exit that drops the kept text,
 * closes the dialog and then opens the object.
 */
import { type RefObject, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import type { DatabaseDefinition, DatabaseView } from "#model/views/viewDefinitions.ts"
import { refuseTaken, tellConflict } from "#objects/fields/takenTitle.ts"
import { openCreated } from "#objects/page/openAndWrite.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { createInDatabase } from "./createDatabase.ts"

interface NewInDatabaseDialogProps {
  readonly spec: DatabaseDefinition
  readonly view: DatabaseView
  readonly onClose: () => void
  /** An element of the database. The new note opens in the half of the window that it is in. */
  readonly place: RefObject<Element | null>
}

/** Makes an object with the properties that the database asks for. */
export const NewInDatabaseDialog = ({ spec, view, onClose, place }: NewInDatabaseDialogProps) => {
  const [title, setTitle] = useState("")
  const [isCreating, setCreating] = useState(false)
  // A ref changes at once, while the state shows up after the next render. A second press of Enter
  // before that render is stopped by this ref.
  const isBusy = useRef(false)
  const field = useRef<HTMLInputElement>(null)
  const forgetText = useKeptText(field, `database ${view.id}`)
  const leaveFor = (open: (objectId: string) => void) => (objectId: string) => {
    forgetText()
    // The dialog closes first, since it would keep the focus.
    flushSync(onClose)
    open(objectId)
  }
  const openExisting = leaveFor(openObjectFrom(place.current))
  const create = async () => {
    // The order matters: an empty title or a running creation ends here before refuseTaken is
    // asked, so neither leads to its message.
    if (!title.trim() || isBusy.current || refuseTaken(field.current!, openExisting)) return
    isBusy.current = true
    setCreating(true)
    try {
      const { made, conflict } = await createInDatabase(spec, title.trim(), view)
      if (made) {
        // This path returns with the busy marks still set, since the dialog is already closed by
        // the time the object opens.
        leaveFor(id => openCreated(place.current, id))(made.id)
        return
      }
      tellConflict(conflict, openExisting)
    } catch (error) {
      toastFailure(error)
    }
    // Reached after a conflict or an error. Without this reset the button would stay disabled and
    // Enter would do nothing, so the user couldn't try another title.
    isBusy.current = false
    setCreating(false)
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
          ref={field}
          autoFocus
          type="text"
          aria-label={translate("notesDb.newTitle")}
          placeholder={translate("notesDb.newTitle")}
          value={title}
          onChange={event => setTitle(event.target.value)}
          onKeyDown={event => {
            // An Enter that confirms a word in an input method must not create the object.
            if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void create()
          }}
          className="field"
        />
      </DialogContent>
    </Dialog>
  )
}
