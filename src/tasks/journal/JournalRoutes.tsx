/** The two addresses of the journal: today's, and that of any other day. */
import { useLayoutEffect, useState } from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { navigateToHref, useRouteParams } from "#core/navigation/routes/router.ts"
import { useToday } from "#model/dates/useToday.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { JournalDayScreen } from "./JournalDayScreen.tsx"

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

export const TodayScreen = () => <JournalDayScreen date={useDayOfJournal()} />

export const DayScreen = () => {
  const { date } = useRouteParams<{ readonly date: string }>()
  return <JournalDayScreen date={date} />
}
