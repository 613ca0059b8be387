/** Changes how one note is shown, with a way back. */
import { loadedObject } from "#data/objects/findObjects.ts"
import {
  type NoteLayout,
  noteLayoutLabel,
  noteLayoutOf,
  ownLayout,
  writeNoteLayouts,
} from "#data/objects/noteLayouts.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import { showToast } from "#shared/lib/toasts.ts"

/** Null follows the usual layout again. */
export const setNoteLayout = async (objectId: string, layout: NoteLayout | null): Promise<void> => {
  const object = loadedObject(objectId)
  // Compares the note's own setting, not the layout in effect, so explicitly choosing the usual
  // layout is still written.
  if (!object || ownLayout(object) === layout) return
  // Read before the write, as undo restores it; null makes the note follow the usual layout again.
  const before = ownLayout(object)
  if (!(await writeNoteLayouts([{ id: objectId, layout }]))) return
  // Read after the write, since for null the layout in effect must be looked up.
  const mode = noteLayoutOf(objectId)
  emitEvent("docMode.changed", { objectId, mode })
  showToast(translate("noteLayout.changed", { layout: translate(noteLayoutLabel(mode)) }), {
    action: {
      label: translate("registry.undo"),
      run: () => void writeNoteLayouts([{ id: objectId, layout: before }]),
    },
  })
}

/**
 * Starts from the layout in effect and stores an explicit one, never null.
 */
export const toggleNoteLayout = (objectId: string): Promise<void> =>
  setNoteLayout(objectId, noteLayoutOf(objectId) === "document" ? "outline" : "document")
