/**
 * A merge, a conversion or its undo writes several notes at once, and nobody can edit meanwhile. Whoever was
 * writing just goes on: the letters wait, and come into their line with the caret.
 */
import { translate } from "#model/i18n/translate.ts"
import { caretOfHand } from "#model/store/hand.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { resolvePane, resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting, setEditing } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { expectCaret, expectLine, hasTypedAhead, takeTyped } from "./comingCaret.ts"
import { activeEditor } from "./sharedEditor.ts"
import { typeText } from "./typedKeys.ts"
import { existingNote } from "./typedText.ts"

/** The title of a task is a field, and has one line. */
const writeWhereFocused = (text: string): void => {
  if (activeEditor?.view.hasFocus()) typeText(activeEditor.view, text)
  else document.execCommand("insertText", false, text.replace(/\s+/g, " "))
}

/** Steps of undo that were pressed meanwhile come first, and may take their time as well. */
const whenFree = (work: () => void): void =>
  onceState(
    outlineStore,
    ({ mergeBusy }) => !mergeBusy,
    () => setTimeout(() => (outlineStore.getState().mergeBusy ? whenFree(work) : work())),
  )

/**
 * Answers how to end it. `writeInSelected` is for a line that comes back selected, as one that became a task:
 * the letters go into its title.
 */
export const keepCaretWhileBusy = (writeInSelected: () => void): (() => void) =>
  outlineStore.subscribe((state, { mergeBusy }) => {
    if (!state.mergeBusy || mergeBusy) return
    // A dialog stays until the work is done, and a menu goes at once.
    if (isInside(document.activeElement, ["dialog", "alertdialog"])) return
    const caret = caretOfHand()
    const shown = caret?.editing && resolvePane(state, caret.editing.pane)
    if (!shown) return
    const label = translate("blockMenu.text")
    const { id, pane, cell } = caret.editing
    const line = `${attributeSelector("pane", pane)} ${attributeSelector("blockId", id)}`
    const behind = cell ? null : document.querySelector(`${line} ${attributeSelector("blockText")}`)
    const note = existingNote(shown.objectId, shown.part)
    const coming = expectCaret(document.body, note, { label, behind })
    whenFree(() => {
      // In a window that isn't used the text keeps its caret, though not the keys.
      if (outlineStore.getState().editing === state.editing) setEditing(null)
      // A step may have brought its own, which takes the letters along.
      resumeWriting(caret)
      const { editing, selection } = outlineStore.getState()
      if (editing) return
      if (selection && hasTypedAhead()) takeTyped(writeInSelected, writeWhereFocused)
      else coming.leave()
    })
  })

/**
 * A note can be merged into another one on another device while somebody writes in it. It stays on the screen
 * until the other note is here with its lines, and then the caret goes along.
 */
export const keepCaretOfMergedNotes = (): (() => void) =>
  outlineStore.subscribe((state, previous) => {
    if (!previous.editing || state.editing || state.selection) return
    const { objectId = "", part } = previous.panes.get(previous.editing.pane) ?? {}
    const target = resolveRedirect(objectId, state.redirects)
    const caret = captureCaret(previous)?.editing
    if (!caret || target === objectId || state.objects.has(objectId)) return
    // Not in the middle of the change.
    queueMicrotask(() => expectLine(existingNote(target, part), caret))
  })
