/** The page of a database, which shows its notes through its own views. */
import { Plus } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import { setDatabaseDefinition } from "#data/objects/updateObject.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import {
  type DatabaseView,
  databaseOf,
  parseDatabaseDefinition,
} from "#model/views/viewDefinitions.ts"
import { Button } from "#shared/controls/Button.tsx"
import { EmptyState } from "#shared/controls/Placeholders.tsx"
import { databaseScope } from "../views/scopeFields.ts"
import { shownViews, useShownView } from "../views/shownViews.ts"
import { pickView } from "../views/viewLists.ts"
import { createInDatabase } from "./createDatabase.ts"
import { NewInDatabaseDialog } from "./NewInDatabaseDialog.tsx"
import { NotesDatabase } from "./NotesDatabase.tsx"

/**
 * Reads the store at the moment of the call and not the rendered state, so a save builds on the
 * latest definition.
 */
const storedDefinition = (objectId: string) => {
  const object = outlineStore.getState().objects.get(objectId)
  return object && databaseOf(object)
}

/** Saves the views, unless the database would then show nothing any more. */
const saveDatabaseViews = (objectId: string, views: readonly DatabaseView[]): void => {
  // The new views replace the stored ones and the rest of the definition is kept. The result is
  // parsed again before it is saved, and one that doesn't parse changes nothing.
  const next = parseDatabaseDefinition({ ...storedDefinition(objectId), views })
  if (next) setDatabaseDefinition(objectId, next).catch(toastFailure)
}

interface DatabaseObjectViewProps {
  readonly objectId: string
  /** The pane of the page. */
  readonly host?: string
}

/**
 * Turns the stored definition into a scope and views for NotesDatabase and passes edits of the
 * views back to the store. There are two ways to a new note, `onCreate` and the button with its
 * dialog, and both get the same definition and view.
 */
export const DatabaseObjectView = ({ objectId, host = "main" }: DatabaseObjectViewProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  const shownView = useShownView(host, objectId)
  const { viewId } = shownView
  const [isAdding, setAdding] = useState(false)
  // Handed to the dialog for new notes as its `place`.
  const frame = useRef<HTMLDivElement>(null)
  // Tells `shownViews` which view of this database is on screen. The entry is removed when the
  // view changes or the page closes, so none is left behind. The effect stands above the early
  // returns because hooks must run in each render.
  useEffect(() => {
    if (viewId) shownViews.set(objectId, viewId)
    return () => {
      shownViews.delete(objectId)
    }
  }, [objectId, viewId])
  if (!object) return null
  const definition = databaseOf(object)
  // The object exists but holds no usable definition, so a message takes the place of the notes.
  if (!definition) return <EmptyState>{translate("database.missingSource")}</EmptyState>
  const { scope, fixed } = databaseScope(definition)
  // New notes are created with this view in mind, so it is worked out here as well.
  const view = pickView(definition.views, viewId)
  return (
    <div ref={frame} className="pt-2">
      <NotesDatabase
        scope={scope}
        fixed={fixed}
        own={{
          views: definition.views,
          // Gives the stored views of the moment, which may be newer than this render. The
          // rendered ones serve when the object or its definition is gone.
          read: () => storedDefinition(objectId)?.views ?? definition.views,
          write: views => saveDatabaseViews(objectId, views),
        }}
        {...shownView}
        onCreate={(title, group) => createInDatabase(definition, title, view, group)}
        actions={
          <Button size="sm" disabled={!isLive(object)} onClick={() => setAdding(true)}>
            <Plus aria-hidden className="size-3.5" />
            {translate("notesDb.newHere")}
          </Button>
        }
      />
      {isAdding && (
        <NewInDatabaseDialog
          spec={definition}
          view={view}
          onClose={() => setAdding(false)}
          place={frame}
        />
      )}
    </div>
  )
}
