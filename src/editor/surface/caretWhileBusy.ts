/**
 * A merge, a conversion or its undo writes several notes at once, and nobody can edit meanwhile. Whoever was
 * writing just goes on: the letters wait, and come into their line with the caret.
 */
import { translate } from "#model/i18n/translate.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { expectCaret, hasTypedAhead } from "./comingCaret.ts"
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
    const { editing } = captureCaret(state) ?? {}
    const shown = editing && resolvePane(state, editing.pane)
    if (!shown) return
    const { id, pane, caret } = editing
    const label = translate("blockMenu.text")
    const coming = expectCaret(document.body, existingNote(shown.objectId, shown.part), { label })
    whenFree(() => {
      const now = outlineStore.getState()
      // A step has brought its own caret, which takes the letters along.
      if (now.editing) return
      const isThere = resolvePane(now, pane)?.tree.blocks.has(id)
      // What came of the work may be selected.
      if (!isThere || (now.selection && !hasTypedAhead())) coming.leave()
      else coming.goTo({ pane, line: { id }, caret: { unscrolled: caret } })
    })
  })
