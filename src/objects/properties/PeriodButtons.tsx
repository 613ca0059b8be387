/** Buttons that open the notes of a day's week, month, quarter and year. */
import { CalendarDays, CalendarRange, type LucideIcon } from "lucide-react"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import { periodsWithNote } from "#core/navigation/notes/journalDays.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { ensurePeriodNote } from "#data/objects/datedNotes.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { type PeriodUnit, parsePeriodKey, periodKeysOf, periodUnits } from "#model/dates/dayMath.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { outlineStore, whenNotesRead } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { openWhileMade } from "../page/openAndWrite.ts"
import { PropertyRow } from "./PropertyGrid.tsx"

interface PeriodItem {
  readonly key: PeriodUnit
  /** The key of the period, such as w2610, which is also the title of its note. */
  readonly name: string
  readonly exists: boolean
  readonly icon: LucideIcon
}

const unitIcons: Readonly<Record<PeriodUnit, LucideIcon>> = {
  week: CalendarDays,
  month: CalendarDays,
  quarter: CalendarRange,
  year: CalendarRange,
}

const usePeriodItems = (day: string): PeriodItem[] => {
  const periods = useOutlineStore(({ objects }) => periodsWithNote(objects))
  const names = periodKeysOf(day)
  return periodUnits.map(key => ({
    key,
    name: names[key],
    exists: periods.has(names[key]),
    icon: unitIcons[key],
  }))
}

/**
 * Opens the note of the period on the side of the window with the element, and creates it if
 * needed.
 */
export const openPeriodNote = async (name: string, element: Element | null): Promise<void> => {
  const period = parsePeriodKey(name, { year: true })
  if (!period) return
  const { location } = getRouter().store.getState()
  // Only when all notes are read is it known whether the period has one.
  if (outlineStore.getState().saveState === "loading") await whenNotesRead()
  const hasMovedOn = () => getRouter().store.getState().location !== location
  if (hasMovedOn()) return
  const isNew = !periodsWithNote(outlineStore.getState().objects).has(name)
  const open = openObjectFrom(element)
  try {
    const creation = ensurePeriodNote(period)
    if (isNew) return await openWhileMade(name, creation, element)
    const noteId = await creation
    // The user may have gone to another page meanwhile.
    if (!hasMovedOn()) open(noteId)
  } catch (error) {
    showSaveFailure(error)
  }
}

interface PeriodButtonProps {
  readonly item: PeriodItem
  /** The kind of period, such as the week. */
  readonly label?: string
}

const PeriodButton = ({ item: { name, exists }, label }: PeriodButtonProps) => {
  const hint = translate(exists ? "propertyList.openPeriod" : "propertyList.createPeriod", { name })
  return (
    <HintTooltip label={label ? `${label} · ${hint}` : hint}>
      <button
        type="button"
        data-exists={exists ? "" : undefined}
        onClick={event => void openPeriodNote(name, event.currentTarget)}
        className="group rounded-xs px-1.5 tabular-nums transition-colors hover:text-foreground data-exists:text-type-daily-text touch:-my-3 touch:min-h-11"
      >
        <span className="border-b border-dashed border-control/30 group-data-exists:border-solid group-data-exists:border-type-daily/40">
          {name}
        </span>
      </button>
    </HintTooltip>
  )
}

export const DayPeriodRows = ({ date }: { readonly date: string }) =>
  usePeriodItems(date).map(item => (
    <PropertyRow
      key={item.key}
      name={translate(`propertyList.${item.key}`)}
      icon={item.icon}
      property={`period-${item.key}`}
    >
      <PeriodButton item={item} />
    </PropertyRow>
  ))

export const DayPeriodInline = ({ date }: { readonly date: string }) => {
  useLanguage()
  return (
    <span
      data-day-periods=""
      className="-ms-1.5 inline-flex flex-wrap items-center gap-x-0.5 touch:-ms-1 touch:*:px-1"
    >
      {usePeriodItems(date).map(item => (
        <PeriodButton key={item.key} item={item} label={translate(`propertyList.${item.key}`)} />
      ))}
    </span>
  )
}
