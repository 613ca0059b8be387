/** The days on which an object was worked on again. */
import { X } from "lucide-react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { ObjectLink, RouteLink } from "#core/navigation/links/linkClicks.tsx"
import { journalNotes } from "#core/navigation/notes/journalDays.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { iterationDays, removeValue } from "#model/objects/propertyValues.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { AddValueButton } from "./PropertyGrid.tsx"
import { writePropertyValue } from "./writePropertyValue.ts"

/**
 * The calendar's module is imported on demand; the loading text stands in the popover until then.
 */
const IterationPicker = lazyComponentKeepLoaded(
  async () => (await import("#shared/controls/DayCalendars.tsx")).IterationPicker,
  () => <span className="text-muted-foreground">{translate("common.loading")}</span>,
)

/**
 * Shows each stored day as a chip with a link and a remove button, followed by a popover to pick
 * days. Both ways of changing go through `write`, which takes the whole next list, not a single
 * day.
 */
export const IterationValue = ({ object }: { readonly object: ObjectRecord }) => {
  // Maps a day to the id of its journal note.
  const notes = useOutlineStore(journalNotes)
  const days = iterationDays(object.properties)
  // An empty list is written as undefined. With one day left, its remove button gives a list of
  // length 0, so the property gets no value instead of an empty list.
  const write = (next: readonly string[]) =>
    void writePropertyValue(object, { id: "iteration" }, next.length ? next : undefined)
  return (
    <>
      {days.map(day => {
        // A day with a note links to that note, one without to the journal at that day. The day is
        // also the key of the chip, so the list must not hold it twice.
        const note = notes.get(day)
        return (
          <span key={day} className="value-chip group/chip tabular-nums">
            {note ? (
              <ObjectLink objectId={note}>{day}</ObjectLink>
            ) : (
              <RouteLink
                to={`/journal/${day}`}
                title={translate("iteration.showInCalendar", { date: day })}
              >
                {day}
              </RouteLink>
            )}
            <button
              type="button"
              data-remove=""
              aria-label={translate("iteration.remove", { date: day })}
              onClick={() => write(removeValue(days, day))}
            >
              <X aria-hidden />
            </button>
          </span>
        )
      })}
      <Popover>
        <PopoverTrigger asChild>
          <AddValueButton empty={!days.length} hint={translate("iteration.add")} />
        </PopoverTrigger>
        <PopoverContent label={translate("iteration.add")} className="w-75 p-3 touch:w-80">
          <IterationPicker dates={days} onChange={write} />
        </PopoverContent>
      </Popover>
    </>
  )
}
