/**
 * Today's page is there to be written in, also when the day has lines already: what is typed next gets a
 * line of its own at their end. The first letter makes it, so that who only reads leaves the note as it is.
 */
import { flushSync } from "react-dom"
import { journalNotes } from "#core/navigation/notes/journalDays.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { undoRedoKey } from "#editor/keys/undoRedoKey.ts"
import {
  caretHasArrived,
  existingNote,
  expectCaret,
  takeCaretAlong,
  typedAhead,
} from "#editor/surface/typeAhead.ts"
import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { writeAtEnd } from "#outline/pane/OutlineTail.tsx"
import { rowElement } from "#outline/selection/rowElements.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"

/** Has the focus until there is a line. */
let field: Element | null = null

/** To be called in the event that leads to today's page. */
export const expectToWriteOn = (): void => {
  const noteId = journalNotes(outlineStore.getState()).get(todayString())
  // The day's new note takes the caret by itself. A phone would show its keyboard to who only reads.
  if (!noteId || hasCoarsePointerOnly() || currentPref(readingModePref)) return
  const label = translate("journal.startWriting")
  const leaveCaret = expectCaret(document.body, existingNote(noteId), label)
  takeCaretAlong(leaveCaret)
  const made = document.activeElement as HTMLElement
  field = made
  made.addEventListener("keydown", event => {
    const step = undoRedoKey(event)
    if (step) event.preventDefault()
    if (step || event.key === "Escape") leaveCaret()
    if (step) flushSync(step)
  })
  // Whoever looks something up first comes back to it. Before the field hears that it was left.
  const stay = (event: FocusEvent) => {
    if (isInside(event.relatedTarget, ["dialog"])) event.stopImmediatePropagation()
  }
  made.addEventListener("blur", stay, { capture: true })
}

/** Once the page shows its lines. An empty one that is in sight has the caret at once. */
export const writeOn = async (): Promise<void> => {
  if (!field || document.activeElement !== field) return
  caretHasArrived()
  const shown = resolvePane(outlineStore.getState(), "main")
  const free = shown && lastEmptyTailBlock(shown.tree, null)
  if (free && rowElement("main", free)) {
    flushSync(() => setEditing({ id: free, caret: { unscrolled: "end" }, pane: "main" }))
    return
  }
  await typedAhead()
  writeAtEnd("main")
}
