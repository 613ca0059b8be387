import { weekdayLabel } from "#model/dates/dayLabels.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import "#objects/header/header.css"
import { DayPeriodInline } from "#objects/properties/PeriodButtons.tsx"

/** Looks like the head of a daily note, so that nothing moves when the day gets one. */
export const DayHeading = ({ date }: { readonly date: string }) => (
  <header className="page-head">
    <h1 className="page-title">{date}</h1>
    <div className="flex flex-wrap items-center gap-x-3.5 gap-y-1 text-compact text-muted-foreground">
      <span>{weekdayLabel(date, "short", useLanguage())}</span>
      <DayPeriodInline date={date} />
    </div>
  </header>
)
