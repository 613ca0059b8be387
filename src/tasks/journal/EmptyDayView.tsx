import { PenLine } from "lucide-react"
import { type MouseEvent, useState } from "react"
import { dayOfNote, useToday } from "#core/navigation/currentNote.ts"
import { openObjectFrom } from "#core/navigation/linkClicks.tsx"
import { ensureDailyNote } from "#data/objects/datedNotes.ts"
import { expectCaret } from "#editor/surface/typeAhead.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { renderPageSlots } from "#objects/page/PageSlots.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { DayHeading } from "./DayHeading.tsx"

interface EmptyDayViewProps {
  readonly date: string
  readonly onCreated: (noteId: string) => void
}

/** A day that has no note: what is planned for it, and a way to begin. */
export const EmptyDayView = ({ date, onCreated }: EmptyDayViewProps) => {
  const [state, setState] = useState<"idle" | "creating" | "failed">("idle")
  const isToday = useToday() === date
  const isCreating = state === "creating"

  const start = async ({ currentTarget: button }: MouseEvent<HTMLElement>) => {
    setState("creating")
    const giveUpCaret = expectCaret(button)
    try {
      const noteId = await ensureDailyNote(date)
      onCreated(noteId)
      // A note of another class may have the day as its title; it counts as the day's note.
      const isElsewhere = dayOfNote(outlineStore.getState().objects.get(noteId)) !== date
      if (isElsewhere) giveUpCaret()
      if (isElsewhere && button.isConnected) openObjectFrom(button, noteId)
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
      <button
        type="button"
        data-start-writing=""
        data-unasked={isToday ? "" : undefined}
        className="start-writing"
        disabled={isCreating}
        onClick={event => void start(event)}
      >
        <PenLine aria-hidden />
        {translate(isCreating ? "journal.creating" : "journal.startWriting")}
      </button>
      {state === "failed" && (
        <InlineAlert kind="error" className="mt-2.5">
          {translate("journal.couldNotCreate")}
        </InlineAlert>
      )}
    </>
  )
}
