import "#objects/header/header.css"
import { TitleWeekday } from "#objects/header/ObjectTitle.tsx"
import { DayPeriodInline } from "#objects/properties/PeriodButtons.tsx"

export const DayTitle = ({ date }: { readonly date: string }) => (
  <h1 aria-label={date} className="page-title">
    {date}
    <TitleWeekday date={date} />
  </h1>
)

/** Looks like the head of a daily note, so that nothing moves when the day gets one. */
export const DayHeading = ({ date }: { readonly date: string }) => (
  <header className="page-head">
    <DayTitle date={date} />
    <div className="flex flex-wrap items-center text-compact text-muted-foreground">
      <DayPeriodInline date={date} />
    </div>
  </header>
)
