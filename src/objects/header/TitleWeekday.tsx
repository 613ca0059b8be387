import { weekdayLabel } from "#model/dates/dayLabels.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"

/** Stands behind a day that is a title. */
export const TitleWeekday = ({ date }: { readonly date: string }) => (
  <>
    {/* A margin would stay where the line breaks. */}
    <span className="[word-spacing:0.125em]"> </span>
    <span className="text-lg font-medium tracking-normal text-muted-foreground">
      {weekdayLabel(date, "short", useLanguage())}
    </span>
  </>
)
