/** Decides which note a page of the journal shows, so that nobody loses the line that they are writing. */
import { useEffect, useLayoutEffect, useState } from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { dailyNoteDay, journalNotes } from "#core/navigation/notes/journalDays.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { ensureTodayOnceCaughtUp } from "#data/objects/datedNotes.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import { isCaretComing } from "#editor/nextWord/comingCaret.ts"
import { useToday } from "#model/dates/useToday.ts"
import { isLive, isTouched } from "#model/objects/objectRecord.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { isPanelPane, type OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { expectDay } from "#objects/page/pageCaret.ts"

const isNoteOf = (date: string, noteId: string, { objects, redirects }: OutlineState): boolean =>
  dailyNoteDay(objects.get(noteId)) === date && !redirects.has(noteId)

/**
 * The note of a day. If another device brings a second note, the first one stays on the screen as long
 * as somebody writes in it or has written in it. It also stays when another device deletes it in the middle
 * of a sentence, which then brings it back. But a note whose deletion is undone comes back at once: the caret
 * in the empty one behind it has come by itself, and goes along.
 */
export const useNoteOfDay = (date: string): string | null => {
  const [kept, keep] = useState<string | null>(null)
  /** The notes that this page has shown. */
  const [seen] = useState(() => new Set<string>())
  const noteId = useOutlineStore(state => {
    // Nothing can be saved, so the only note is the one that explains this.
    if (state.saveState === "memory") return homeObjectId()
    const present = journalNotes(state).get(date) ?? null
    const shown = kept && isNoteOf(date, kept, state) ? state.objects.get(kept) : undefined
    if (!shown) return present
    // Whoever deletes it in another tab has left this one.
    if (!isLive(shown)) return document.hasFocus() && noteBeingWritten() === kept ? kept : present
    const isBack = present !== null && seen.has(present)
    return isTouched(shown) || (state.editing && !isBack) ? kept : present
  })
  useLayoutEffect(() => {
    keep(noteId)
    const { editing, objects, redirects } = outlineStore.getState()
    const last = kept === null ? undefined : objects.get(kept)
    const isDeleted = kept !== null && !(last && isLive(last)) && !redirects.has(kept)
    const isBack = noteId !== null && seen.has(noteId)
    if ((isDeleted || isBack) && editing?.pane === "main") expectDay(date)
    if (noteId) seen.add(noteId)
  }, [noteId])
  return noteId
}

/** Makes today's note if there is none, but not again after a failure. */
export const useTodaysNote = (missingDay: string | null): void => {
  const [failedDay, setFailedDay] = useState<string | null>(null)
  const day = missingDay === failedDay ? null : missingDay
  useEffect(() => {
    if (!day) return
    ensureTodayOnceCaughtUp(day).catch(error => {
      showSaveFailure(error)
      setFailedDay(day)
    })
  }, [day])
}

/** People rarely pause for longer than this within a sentence. */
const pauseLength = 20_000

/** The note in the main area, if the user is writing in it. */
const noteBeingWritten = (): string | null => {
  const { editing, objectId, undoStack } = outlineStore.getState()
  const last = undoStack.at(-1)
  const isWriting =
    editing?.pane === "main" &&
    last?.objectId === objectId &&
    !last.dataChange &&
    Date.now() - last.time < pauseLength
  return isWriting ? objectId : null
}

/**
 * The day that the journal shows as today. At midnight it becomes the next day, and a caret that was left
 * in the old note goes along. But the user who is writing just then stays there, with its own address.
 */
export const useDayOfJournal = (): string => {
  const today = useToday()
  const [day, setDay] = useState(today)
  useLayoutEffect(() => {
    if (day === today) return
    const noteId = noteBeingWritten()
    if (!noteId) {
      const { editing } = outlineStore.getState()
      const isHere = editing ? !isPanelPane(editing.pane) : isCaretComing()
      if (isHere) expectDay(today)
      setDay(today)
      return
    }
    const caret = captureCaret(outlineStore.getState())
    if (caret?.editing) setEditing(caret.editing)
    navigateToHref(objectPath(noteId), true)
  }, [day, today])
  return day
}
