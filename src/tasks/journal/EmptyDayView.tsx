import "#objects/header/header.css"
import { useState } from "react"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { ensureDailyNote } from "#data/objects/datedNotes.ts"
import { expectCaret } from "#editor/nextWord/comingCaret.ts"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { TitleWeekday } from "#objects/header/ObjectTitle.tsx"
import { DayCards } from "#objects/page/PageSlots.tsx"
import { addToDraft, noteAt, StartWriting } from "#objects/page/StartWriting.tsx"
import { useCaretOfEmptyPage } from "#objects/page/todaysPage.ts"
import { DayPeriodInline } from "#objects/properties/PeriodButtons.tsx"
import { awaitLineAt } from "#outline/pane/steadyLine.ts"

export const DayTitle = ({ date }: { readonly date: string }) => (
  <h1 aria-label={date} className="page-title">
    {date}
    <TitleWeekday date={date} />
  </h1>
)

/** Looks like the head of a daily note, so that nothing moves when the day gets its note. */
const DayHeading = ({ date }: { readonly date: string }) => (
  <header className="page-head">
    <DayTitle date={date} />
    <div className="flex min-h-7 flex-wrap items-center text-compact text-muted-foreground">
      <DayPeriodInline date={date} />
    </div>
  </header>
)

interface EmptyDayViewProps {
  readonly date: string
}

/** A day without a note: the tasks planned for it, and a field to begin the note. */
export const EmptyDayView = ({ date }: EmptyDayViewProps) => {
  const [isCreating, setIsCreating] = useState(false)
  const isToday = useToday() === date
  useCaretOfEmptyPage(date)

  const start = async (button: HTMLElement) => {
    setIsCreating(true)
    awaitLineAt(button)
    const creation = ensureDailyNote(date)
    const note = noteAt(date, () => creation)
    // Until the note is made, its caret belongs to this day. Whoever leaves that writes elsewhere.
    const caret = expectCaret(note, { to: { pane: "main", line: "empty" }, page: date })
    try {
      const noteId = await creation
      // A note of another class may have the day as its title. It then counts as the day's note.
      const isElsewhere = dailyNoteDay(outlineStore.getState().objects.get(noteId)) !== date
      if (isElsewhere) caret.leave()
      if (isElsewhere && button.isConnected && caret.isLast()) openObjectFrom(button)(noteId)
    } catch (error) {
      console.error(error)
      // The note may have replaced this view meanwhile, so the words go where the next view finds them.
      addToDraft(date)
      caret.leave()
    }
    setIsCreating(false)
  }

  const context = { classId: classIds.dailyNote, day: date, zoom: false, readonly: false }
  return (
    <>
      <DayHeading date={date} />
      <DayCards context={context} date={date} />
      <StartWriting
        place={date}
        isCreating={isCreating}
        failure={translate("journal.couldNotCreate")}
        unasked={isToday}
        start={button => void start(button)}
      />
    </>
  )
}
