/** Decides which note a page of the journal shows, so that nobody loses the line that they are writing. */
import { useEffect, useLayoutEffect, useState } from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { dailyNoteDay, journalNotes } from "#core/navigation/notes/journalDays.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { ensureTodayOnceCaughtUp } from "#data/objects/datedNotes.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import { hasTypedAhead, isCaretComing } from "#editor/nextWord/comingCaret.ts"
import { isBlankTree } from "#model/blocks/blockSpecs.ts"
import { useToday } from "#model/dates/useToday.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { isPanelPane, type OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { expectDay, expectWords } from "#objects/page/pageCaret.ts"

/**
 * The note of a day. If another device brings a second one, the note that has words stays on the screen, and when
 * another note takes its place, the caret goes along.
 */
export const useNoteOfDay = (date: string): string | null => {
  const [last, setLast] = useState<string | null>(null)
  const isOfDay = ({ objects, redirects }: OutlineState) =>
    last !== null && dailyNoteDay(objects.get(last)) === date && !redirects.has(last)
  const noteId = useOutlineStore(state => {
    // Nothing can be saved, so the only note is the one that explains this.
    if (state.saveState === "memory") return homeObjectId()
    const shown = isOfDay(state) ? state.objects.get(last!) : undefined
    const tree = shown && state.trees.get(shown.id)
    const staysHere = tree && isLive(shown) && !isBlankTree(tree)
    return staysHere ? shown.id : (journalNotes(state).get(date) ?? null)
  })
  useLayoutEffect(() => {
    setLast(noteId)
    const state = outlineStore.getState()
    const isHere = state.editing ? state.editing.pane === "main" : isCaretComing()
    // Letters that wait for their line go into the new note by themselves.
    if (noteId === last || !isOfDay(state) || !isHere || hasTypedAhead()) return
    void expectWords({ title: date })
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
