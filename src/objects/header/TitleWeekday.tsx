import { weekdayLabel } from "#model/dates/dayLabels.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"

/** Stands behind a day that is a title. */
export const TitleWeekday = ({ date }: { readonly date: string }) => (
  <span className="ms-3 text-lg font-medium tracking-normal text-muted-foreground">
    {weekdayLabel(date, "short", useLanguage())}
  </span>
)
