import { useState } from "react"
import { openerAt } from "#core/navigation/links/linkClicks.tsx"
import { dayOfNote, useToday } from "#core/navigation/notes/currentNote.ts"
import { ensureDailyNote } from "#data/objects/datedNotes.ts"
import { expectCaret } from "#editor/surface/typeAhead.ts"
import { writeTypedText } from "#editor/surface/typedText.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { renderPageSlots } from "#objects/page/PageSlots.tsx"
import { StartWriting, type StartWritingState } from "#objects/page/StartWriting.tsx"
import { DayHeading } from "./DayHeading.tsx"

interface EmptyDayViewProps {
  readonly date: string
  readonly onCreated: (noteId: string) => void
}

/** A day that has no note: what is planned for it, and a way to begin. */
export const EmptyDayView = ({ date, onCreated }: EmptyDayViewProps) => {
  const [state, setState] = useState<StartWritingState>("idle")
  const isToday = useToday() === date

  const start = async (button: HTMLElement) => {
    setState("creating")
    const creation = ensureDailyNote(date)
    const giveUpCaret = expectCaret(button, async text => writeTypedText(await creation, text))
    try {
      const noteId = await creation
      onCreated(noteId)
      // A note of another class may have the day as its title; it counts as the day's note.
      const isElsewhere = dayOfNote(outlineStore.getState().objects.get(noteId)) !== date
      if (isElsewhere) giveUpCaret()
      if (isElsewhere && button.isConnected) openerAt(button)(noteId)
      setState("idle")
    } catch (error) {
      giveUpCaret()
      console.error(error)
      setState("failed")
    }
  }

  const context = { classId: classIds.dailyNote, day: date, zoom: false, readonly: false }
  return (
    <>
      <DayHeading date={date} />
      {renderPageSlots("day", context, { date })}
      <StartWriting
        state={state}
        failure={translate("journal.couldNotCreate")}
        unasked={isToday}
        start={button => void start(button)}
      />
    </>
  )
}
