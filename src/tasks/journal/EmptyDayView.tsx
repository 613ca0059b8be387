import "#objects/header/header.css"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { TitleWeekday } from "#objects/header/ObjectTitle.tsx"
import { DayCards } from "#objects/page/PageSlots.tsx"
import { StartWriting } from "#objects/page/StartWriting.tsx"
import { DayPeriodInline } from "#objects/properties/PeriodButtons.tsx"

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

/** A day without a note: the tasks planned for it, and a line to begin the note. */
export const EmptyDayView = ({ date }: EmptyDayViewProps) => {
  const isToday = useToday() === date
  const context = { classId: classIds.dailyNote, day: date, zoom: false, readonly: false }
  return (
    <>
      <DayHeading date={date} />
      <DayCards context={context} date={date} />
      <StartWriting place={date} failure={translate("journal.couldNotCreate")} unasked={isToday} />
    </>
  )
}
