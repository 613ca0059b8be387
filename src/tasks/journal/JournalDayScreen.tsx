/** A day of the journal: its note, or a way to begin one. */
import { useLayoutEffect } from "react"
import { useRouteParams } from "#core/navigation/routes/router.ts"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { openNote } from "#data/bodies/bodyLoading.ts"
import { ComingLine, LoadingText } from "#editor/nextWord/ComingLine.tsx"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { setPane } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { ObjectHeader } from "#objects/header/ObjectHeader.tsx"
import { ObjectPage } from "#objects/page/ObjectPage.tsx"
import { DayCards, renderPageSlots } from "#objects/page/PageSlots.tsx"
import { usePaneFocusTracking } from "#objects/page/usePaneFocusTracking.ts"
import { useDayOfJournal, useNoteOfDay, useTodaysNote } from "./dayWriting.ts"
import { DayTitle, EmptyDayView } from "./EmptyDayView.tsx"
import { JournalTimeNav } from "./JournalTimeNav.tsx"

/** The head of the note, shown while its text is being read. */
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
      <ComingLine pane="main" page={noteId} />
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
  // Today's note can be shown before all other notes have been read.
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading") && !isShown
  const tracking = usePaneFocusTracking(noteId, isShown && !isLoading, "main")
  useTodaysNote(!isLoading && !noteId && date === today ? today : null)

  // Runs before the browser paints, so that a note in memory is shown at once.
  useLayoutEffect(() => {
    if (isLoading || !noteId) return
    let isWanted = true
    openNote(noteId, () => isWanted).catch(console.error)
    return () => {
      isWanted = false
    }
  }, [isLoading, noteId])

  // The pane may still be zoomed into a block of the same note.
  useLayoutEffect(() => {
    if (isShown && noteId) setPane("main", { objectId: noteId, scope: null })
  }, [isShown, noteId])

  if (isLoading) {
    return (
      <>
        {/* A device with notes reads them so quickly that drawing this head would only delay them. */}
        {isNewDevice && (
          <>
            <JournalTimeNav date={date} />
            <header className="page-head">
              <DayTitle date={date} />
            </header>
          </>
        )}
        <LoadingText pane="main" label={translate("common.loading")} lines={6} />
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

// The journal has two kinds of addresses: one for today, and one for each other day

export const TodayScreen = () => {
  return <JournalDayScreen date={useDayOfJournal()} />
}

export const DayScreen = () => {
  const { date } = useRouteParams<{ readonly date: string }>()
  return <JournalDayScreen date={date} />
}
