/** Writes at a place that the caret has left, for example a paste that was asked for there. */
import { flushSync } from "react-dom"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setPane, setSelection } from "#model/store/outlineStore.ts"
import type { TextPlace } from "#model/store/places.ts"
import { activeEditor, mountSharedEditor } from "./sharedEditor.ts"

const { getState } = outlineStore

/** A pane that no page draws. */
const hiddenPane = "elsewhere"

type Note = Pick<ResolvedPane, "objectId" | "part">

const isShown = (place: TextPlace, note: Note): boolean => {
  const shown = resolvePane(getState(), place.pane)
  const isSame = shown?.objectId === note.objectId && shown.part === note.part
  return isSame && shown.tree.blocks.has(place.id)
}

/** Writes at a place and then returns the caret. False if the line doesn't exist any more. */
export const writeElsewhere = (place: TextPlace, note: Note, write: () => void): boolean => {
  const caret = captureCaret(getState())
  const { activeElement } = document
  const pane = isShown(place, note) ? place.pane : hiddenPane
  if (pane === hiddenPane) setPane(pane, { ...note, scope: null })
  const isThere = isShown({ ...place, pane }, note)
  if (isThere) {
    const editing = { ...place, pane, caret: { unscrolled: place.caret } }
    flushSync(() => setEditing(editing))
    const { id, view } = activeEditor ?? {}
    const isDrawn = id === place.id && view?.dom.isConnected
    if (!isDrawn) mountSharedEditor(document.createElement("div"), place.id, place.caret)
    write()
  }
  if (pane === hiddenPane) setPane(pane, null)
  flushSync(() => {
    if (caret?.selection) setSelection(caret.selection, caret.selection.pane)
    else setEditing(caret && { ...caret.editing, caret: { unscrolled: caret.editing.caret } })
  })
  if (!caret && activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true })
  return isThere
}
