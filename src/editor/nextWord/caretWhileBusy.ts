/**
 * A merge or a conversion of notes writes several notes at once, and none can be edited meanwhile. Letters
 * that are typed then wait, and go into their line together with the caret.
 */
import { translate } from "#model/i18n/translate.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { resolvePane, resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting, setEditing } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { caretUnderPopups } from "#shared/controls/popupStack.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { expectCaret, expectLine, hasTypedAhead, takeTyped } from "./comingCaret.ts"
import { type HeldText, plainTextOfHeld, writeHeld } from "./heldText.ts"
import { existingNote } from "./typedText.ts"

/** The title of a task is a field with one line. */
const writeWhereFocused = (held: HeldText): void => {
  if (activeEditor?.view.hasFocus()) writeHeld(activeEditor.view, held)
  else document.execCommand("insertText", false, plainTextOfHeld(held).replace(/\s+/g, " "))
}

/** Waits until no notes are busy, also if an undo that was pressed meanwhile takes its time. */
const whenFree = (work: () => void): void =>
  onceState(
    outlineStore,
    ({ mergeBusy }) => !mergeBusy,
    () => setTimeout(() => (outlineStore.getState().mergeBusy ? whenFree(work) : work())),
  )

/**
 * Keeps the caret while notes are busy. Returns the function that ends this. `writeInSelected` is for a
 * line that comes back selected, such as one that became a task: the letters go into its title.
 */
export const keepCaretWhileBusy = (writeInSelected: () => void): (() => void) =>
  outlineStore.subscribe((state, { mergeBusy }) => {
    if (!state.mergeBusy || mergeBusy) return
    // A dialog stays open until the work is done. A menu closes at once.
    if (isInside(document.activeElement, ["dialog", "alertdialog"])) return
    const caret = caretUnderPopups()
    const shown = caret?.editing && resolvePane(state, caret.editing.pane)
    if (!shown) return
    const label = translate("blockMenu.text")
    const { id, pane, cell } = caret.editing
    const line = `${attributeSelector("pane", pane)} ${attributeSelector("blockId", id)}`
    const behind = cell ? null : document.querySelector(`${line} ${attributeSelector("blockText")}`)
    const note = existingNote(shown.objectId, shown.part)
    const coming = expectCaret(document.body, note, { label, behind })
    whenFree(() => {
      // In a window without the focus, the text keeps its caret but gets no keys.
      if (outlineStore.getState().editing === state.editing) setEditing(null)
      // The step may have set its own caret, which takes the letters along.
      resumeWriting(caret)
      const { editing, selection } = outlineStore.getState()
      if (editing) return
      if (selection && hasTypedAhead()) takeTyped(writeInSelected, writeWhereFocused)
      else coming.leave()
    })
  })

/**
 * Moves the caret along when another device merges the edited note into another one. The note stays on the
 * screen until the other one is loaded with its lines.
 */
export const keepCaretOfMergedNotes = (): (() => void) =>
  outlineStore.subscribe((state, previous) => {
    if (!previous.editing || state.editing || state.selection) return
    const { objectId = "", part } = previous.panes.get(previous.editing.pane) ?? {}
    const target = resolveRedirect(objectId, state.redirects)
    const caret = captureCaret(previous)?.editing
    if (!caret || target === objectId || state.objects.has(objectId)) return
    // Later, since the store is still changing.
    queueMicrotask(() => expectLine(existingNote(target, part), caret))
  })
