/*
 * Changes the layout of a single note, from a submenu or by a toggle. Both ways end in
 * setNoteLayout, which writes the note's own setting, reports the layout that results and offers
 * to undo the step. A note without its own setting follows the default for its type, so the
 * setting and the layout in effect are kept apart throughout.
 */
import { Rows3 } from "lucide-react"
import { loadedObject } from "#data/objects/findObjects.ts"
import {
  type NoteLayout,
  noteLayoutDefaults,
  noteLayoutLabel,
  noteLayoutOf,
  ownLayout,
  typeLayout,
  useNoteLayout,
  writeNoteLayout,
} from "#data/objects/noteLayouts.ts"
import { offerUndo } from "#data/undo/undoToasts.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import {
  MenuRadioGroup,
  MenuRadioItem,
  MenuSub,
  MenuSubContent,
  MenuSubTrigger,
} from "#shared/controls/Menu.tsx"
import { markControl } from "#shared/lib/domAttributes.ts"

// Changing the layout of one note, with a message that offers to undo it

/** Null removes the note's own layout. */
export const setNoteLayout = async (objectId: string, layout: NoteLayout | null): Promise<void> => {
  const object = loadedObject(objectId)
  // Compares with the note's own setting and not with the layout in effect. Choosing "outline" for
  // a note that merely follows an outline default is therefore still a change, and fixes the
  // layout for this note.
  if (!object || ownLayout(object) === layout) return
  const { step } = await writeNoteLayout(objectId, layout)
  // Without a step nothing can be undone, so neither the event nor the message is sent.
  if (!step) return
  // Read after the write, because removing the setting (null) leaves a layout that only the
  // defaults can tell.
  const mode = noteLayoutOf(objectId)
  emitEvent("docMode.changed", { objectId, mode })
  offerUndo(translate("noteLayout.changed", { layout: translate(noteLayoutLabel(mode)) }), step)
}

/**
 * Starts from the layout in effect, so the first toggle is visible even for a note that follows
 * the default. It sets the note's own layout each time and doesn't return to following the
 * default.
 */
export const toggleNoteLayout = (objectId: string): Promise<void> =>
  setNoteLayout(objectId, noteLayoutOf(objectId) === "document" ? "outline" : "document")

const layoutMark = markControl("doc_mode", "note_menu")

const Muted = ({ layout }: { readonly layout: NoteLayout }) => (
  <span className="ms-auto ps-4 text-muted-foreground">{translate(noteLayoutLabel(layout))}</span>
)

export const NoteLayoutMenu = ({ object }: { readonly object: ObjectRecord }) => {
  // Subscribes to the defaults, so the layout named beside the "default" choice stays right when
  // they change.
  const defaults = useStateStore(noteLayoutDefaults.store, ({ value }) => value)
  return (
    <MenuSub>
      <MenuSubTrigger>
        <Rows3 aria-hidden />
        {translate("noteLayout.menu")}
        <Muted layout={useNoteLayout(object.id)} />
      </MenuSubTrigger>
      <MenuSubContent className="min-w-44">
        <MenuRadioGroup
          value={ownLayout(object) ?? "default"}
          onValueChange={choice =>
            void setNoteLayout(object.id, choice === "default" ? null : (choice as NoteLayout))
          }
        >
          <MenuRadioItem value="default" {...layoutMark}>
            {translate("noteLayout.followDefault")}
            <Muted layout={typeLayout(defaults, object.objectClassId)} />
          </MenuRadioItem>
          <MenuRadioItem value="outline" {...layoutMark}>
            {translate("noteLayout.outline")}
          </MenuRadioItem>
          <MenuRadioItem value="document" {...layoutMark}>
            {translate("noteLayout.document")}
          </MenuRadioItem>
        </MenuRadioGroup>
      </MenuSubContent>
    </MenuSub>
  )
}
