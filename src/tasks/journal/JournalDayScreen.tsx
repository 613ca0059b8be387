/** A day of the journal: its note or, where there is none, a way to begin one. */
import { useEffect, useLayoutEffect, useState } from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { dailyNoteDay, journalNotes } from "#core/navigation/notes/journalDays.ts"
import { navigateToHref, useRouteParams } from "#core/navigation/routes/router.ts"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { openNote } from "#data/bodies/bodyLoading.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import { leaveCaretOf } from "#editor/surface/comingCaret.ts"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, isTouched } from "#model/objects/objectRecord.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setPane } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { ObjectHeader } from "#objects/header/ObjectHeader.tsx"
import { ObjectPage } from "#objects/page/ObjectPage.tsx"
import { DayCards, renderPageSlots } from "#objects/page/PageSlots.tsx"
import { writeDraft } from "#objects/page/StartWriting.tsx"
import { leaveDay } from "#objects/page/todaysPage.ts"
import { usePaneFocusTracking } from "#objects/page/usePaneFocusTracking.ts"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { DayTitle, EmptyDayView } from "./EmptyDayView.tsx"
import { JournalTimeNav } from "./JournalTimeNav.tsx"
import { useTodaysNote } from "./useTodaysNote.ts"

const logFailure = (error: unknown): void => console.error(error)

const isNoteOf = (date: string, noteId: string, { objects, redirects }: OutlineState): boolean => {
  const note = objects.get(noteId)
  return note !== undefined && isLive(note) && dailyNoteDay(note) === date && !redirects.has(noteId)
}

/**
 * The day's note. Should a second one arrive from another device, the first stays on the screen when
 * somebody has written in it, or may be about to.
 */
const useNoteOfDay = (date: string): string | null => {
  const [kept, keep] = useState<string | null>(null)
  const noteId = useOutlineStore(state => {
    // Nothing is kept, so there is only the note that says so.
    if (state.saveState === "memory") return homeObjectId()
    const shown = kept && isNoteOf(date, kept, state) ? state.objects.get(kept) : undefined
    if (shown && (state.editing || isTouched(shown))) return shown.id
    return journalNotes(state).get(date) ?? null
  })
  useEffect(() => keep(noteId), [noteId])
  return noteId
}

/** The head of the note, while its text is being read. */
const OpeningDay = ({ noteId, date }: { readonly noteId: string; readonly date: string }) => {
  const context = { classId: classIds.dailyNote, day: date, zoom: false, readonly: false }
  const place = { objectId: noteId, main: true, day: date }
  return (
    <>
      <ObjectHeader
        pane="main"
        objectId={noteId}
        navigation={renderPageSlots("navigation", context, place)}
      />
      <DayCards context={context} date={date} />
    </>
  )
}

const JournalDayScreen = ({ date }: { readonly date: string }) => {
  const today = useToday()
  const noteId = useNoteOfDay(date)
  const isShown = useOutlineStore(
    ({ objectId, panes }) =>
      noteId !== null && objectId === noteId && panes.get("main")?.objectId === noteId,
  )
  // Today's note shows before all others are read.
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading") && !isShown
  const hasBody = useOutlineStore(({ trees }) => noteId !== null && trees.has(noteId))
  const tracking = usePaneFocusTracking(noteId, isShown && !isLoading, "main")
  const isMissing = !isLoading && !noteId && date === today
  useTodaysNote(isMissing ? today : null)

  // Before the browser paints: a note that is in memory shows without an empty moment.
  useLayoutEffect(() => {
    if (isLoading || !noteId) return
    let isWanted = true
    openNote(noteId, () => isWanted).catch(logFailure)
    return () => {
      isWanted = false
    }
  }, [isLoading, noteId])

  useEffect(() => () => leaveCaretOf(noteId), [noteId])

  // A block of the same note may have been zoomed into before.
  useLayoutEffect(() => {
    if (isShown && noteId) setPane("main", { objectId: noteId, scope: null })
  }, [isShown, noteId])

  useEffect(() => {
    if (isShown && hasBody && noteId) void writeDraft(date, noteId)
  }, [isShown, hasBody, noteId, date])

  if (isLoading) {
    return (
      <>
        {/* On any other the notes are there so soon that this would only hold them up. */}
        {isNewDevice && (
          <>
            <JournalTimeNav date={date} />
            <header className="page-head">
              <DayTitle date={date} />
            </header>
          </>
        )}
        <SkeletonLines label={translate("common.loading")} lines={6} />
      </>
    )
  }
  return (
    <div {...tracking}>
      {noteId === null ? (
        <>
          <JournalTimeNav date={date} />
          <EmptyDayView key={date} date={date} />
        </>
      ) : isShown ? (
        <ObjectPage pane="main" objectId={noteId} zoom={null} />
      ) : (
        <OpeningDay noteId={noteId} date={date} />
      )}
    </div>
  )
}

// The two addresses: today's, and that of any other day

/** Longer than people pause within a sentence. */
const pauseLength = 20_000

/** The note in the main pane, while somebody writes in it. */
const noteBeingWritten = (): string | null => {
  const { editing, objectId, undoStack } = outlineStore.getState()
  const last = undoStack.at(-1)
  const isWriting =
    editing?.pane === "main" && last?.objectId === objectId && Date.now() - last.time < pauseLength
  return isWriting ? objectId : null
}

/**
 * The journal goes on to the next day at midnight. Whoever writes just then stays in the note, caret
 * and all, under the note's own address.
 */
const useDayOfJournal = (): string => {
  const today = useToday()
  const [day, setDay] = useState(today)
  useLayoutEffect(() => {
    if (day === today) return
    const noteId = noteBeingWritten()
    if (!noteId) {
      setDay(today)
      return
    }
    const caret = captureCaret(outlineStore.getState())
    if (caret?.editing) setEditing(caret.editing)
    navigateToHref(objectPath(noteId), true)
  }, [day, today])
  return day
}

export const TodayScreen = () => {
  useEffect(() => () => leaveDay(null), [])
  return <JournalDayScreen date={useDayOfJournal()} />
}

export const DayScreen = () => {
  const { date } = useRouteParams<{ readonly date: string }>()
  useEffect(() => () => leaveDay(date), [date])
  return <JournalDayScreen date={date} />
}
