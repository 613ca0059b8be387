/**
 * A merge, a conversion or its undo writes several notes at once, and nobody can edit meanwhile. Whoever was
 * writing just goes on: the letters wait, and come into their line with the caret.
 */
import { translate } from "#model/i18n/translate.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting, setEditing } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { expectCaret } from "./comingCaret.ts"
import { existingNote } from "./typedText.ts"

const isWriting = (): boolean =>
  Boolean(document.activeElement?.closest(attributeSelector("blockEditor")))

/** Steps of undo that were pressed meanwhile come first, and may take their time as well. */
const whenFree = (work: () => void): void =>
  onceState(
    outlineStore,
    ({ mergeBusy }) => !mergeBusy,
    () => setTimeout(() => (outlineStore.getState().mergeBusy ? whenFree(work) : work())),
  )

/** Answers how to end it. */
export const keepCaretWhileBusy = (): (() => void) =>
  outlineStore.subscribe((state, { mergeBusy }) => {
    if (!state.mergeBusy || mergeBusy || !isWriting()) return
    const caret = captureCaret(state)
    const shown = caret?.editing && resolvePane(state, caret.editing.pane)
    if (!shown) return
    const label = translate("blockMenu.text")
    const coming = expectCaret(document.body, existingNote(shown.objectId, shown.part), { label })
    whenFree(() => {
      // In a window that isn't used the text keeps its caret, though not the keys.
      if (outlineStore.getState().editing === state.editing) setEditing(null)
      // A step may have brought its own, which takes the letters along.
      resumeWriting(caret)
      if (!outlineStore.getState().editing) coming.leave()
    })
  })
