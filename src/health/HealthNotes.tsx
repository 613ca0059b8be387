/** Lists of the notes that lower a score. */
import { type Ref, useMemo, useState } from "react"
import { useVirtualWindow } from "#collections/lists/useVirtualWindow.ts"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { dayOfTime } from "#model/dates/timeZone.ts"
import { useToday } from "#model/dates/useToday.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { classIds, writingClasses } from "#model/objects/builtinClasses.ts"
import { importanceProperty, maturityProperty } from "#model/objects/builtinProperties.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { Select } from "#shared/controls/Select.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { type HealthList, type HealthReport, healthLists } from "./healthReport.ts"

/**
 * Also the order of the segments in the control. A new entry needs a translated label and a case
 * in levelOf, which treats everything but recent and importance as maturity.
 */
const sorts = ["recent", "importance", "maturity"] as const

type Sort = (typeof sorts)[number]

/**
 * The first number of rows, and how many more each click on the button below the list adds.
 */
const pageSize = 50
/**
 * Given to the virtual window and set as the style of each row. The two must agree, or the blank
 * space before and after the rows won't match the scroll position.
 */
const rowHeight = 40

/**
 * The rank of a note is the position of its first chosen option, so the third option gives 2. A
 * missing or unknown value gives -1 and ranks below all the options. For recent all notes are
 * equal, which leaves the order to the next criterion.
 */
const levelOf = ({ properties }: ObjectRecord, sort: Sort): number => {
  if (sort === "recent") return 0
  const property = sort === "importance" ? importanceProperty : maturityProperty
  const value = properties[property.id]
  return property.options!.findIndex(({ id }) => Array.isArray(value) && value[0] === id)
}

/**
 * Highest rank first, then the latest edit, then the id, which settles equal times so that rows
 * don't swap places between renders. Works on a copy, as the input is read-only.
 */
const sortHealthList = (notes: readonly ObjectRecord[], sort: Sort): ObjectRecord[] =>
  notes.toSorted(
    (a, b) =>
      levelOf(b, sort) - levelOf(a, sort) ||
      b.lastUpdated - a.lastUpdated ||
      (a.id < b.id ? -1 : 1),
  )

/**
 * Days are compared as strings from the time zone helper, not as spans of 24 hours, so an edit
 * shortly before midnight is yesterday's a few minutes later. For older days the first five
 * characters are cut off, which drops the year.
 */
const lastEditLabel = (time: number, today: string): string => {
  const day = dayOfTime(time)
  if (day === today) return translate("dates.today")
  return day === addDays(today, -1) ? translate("dates.yesterday") : day.slice(5)
}

interface NoteRowsProps {
  readonly notes: readonly ObjectRecord[]
  readonly label: string
  /** The number of links to each note; null for lists that don't show it. */
  readonly indegrees: ReadonlyMap<string, number> | null
}

/**
 * Renders just the rows the virtual window asks for. The two hidden items stand in for the height
 * of the rows left out, so the scrollbar behaves as if all were there. A note missing from
 * indegrees is shown with 0 links.
 */
const NoteRows = ({ notes, label, indegrees }: NoteRowsProps) => {
  const today = useToday()
  const { ref, items, before, after } = useVirtualWindow({
    count: notes.length,
    sizeOf: () => rowHeight,
    // Keyed by note and not by position, so a row keeps its identity when sorting or filtering
    // moves it.
    keyOf: index => notes[index]!.id,
  })
  return (
    <ul ref={ref} aria-label={label} className="-mx-3 text-sm">
      <li aria-hidden style={{ height: before }} />
      {items.map(({ index }) => {
        const note = notes[index]!
        return (
          <li key={note.id} style={{ height: rowHeight }}>
            <ObjectLink
              objectId={note.id}
              className="flex h-full items-center gap-2.5 rounded-md px-3 transition-colors hover:bg-accent"
            >
              <ObjectIcon
                object={note}
                className={`flex-none ${classIconColor(note.objectClassId)}`}
              />
              <span className="min-w-0 flex-1 truncate max-md:line-clamp-2 max-md:leading-4.5 max-md:whitespace-normal">
                {note.title}
              </span>
              <span className="flex-none text-compact text-muted-foreground max-md:hidden">
                {classLabel(note.objectClassId)}
              </span>
              {indegrees && (
                <span className="flex-none text-compact text-muted-foreground">
                  {translate("healthCheck.indegree", { count: indegrees.get(note.id) ?? 0 })}
                </span>
              )}
              <span className="w-16 flex-none text-end text-compact text-muted-foreground tabular-nums">
                {lastEditLabel(note.lastUpdated, today)}
              </span>
            </ObjectLink>
          </li>
        )
      })}
      <li aria-hidden style={{ height: after }} />
    </ul>
  )
}

/**
 * An object, so that choosing the same list again is a new value and shows it from the beginning.
 */
export interface ListChoice {
  /**
   * The parent creates the object and HealthNotes compares it by identity, so it must not be
   * created anew on every render: that would reset the filter and the limit each time.
   */
  readonly list: HealthList
}

interface HealthNotesProps {
  readonly ref: Ref<HTMLElement>
  readonly report: HealthReport
  readonly choice: ListChoice
  readonly onSelect: (list: HealthList) => void
}

/**
 * Resolves the ids of the chosen list to notes, then filters, sorts and cuts them to the current
 * limit. The parent owns the choice of the list, while filter, order and limit live here.
 */
export const HealthNotes = ({ ref, report, choice, onSelect }: HealthNotesProps) => {
  const selected = choice.list
  const objects = useOutlineStore(state => state.objects)
  const [classId, setClassId] = useState("all")
  const [sort, setSort] = useState<Sort>("recent")
  const [limit, setLimit] = useState(pageSize)
  // The choice that the filter and the limit belong to, kept to notice a new one.
  const [shownChoice, setShownChoice] = useState(choice)
  // Resets during rendering instead of in an effect, so React renders again at once and the new
  // list doesn't appear briefly with the old filter. The condition ends the loop, as the second
  // pass finds both equal. The sort order is kept on purpose of this block: it isn't reset here.
  if (shownChoice !== choice) {
    setShownChoice(choice)
    setClassId("all")
    setLimit(pageSize)
  }
  const notes = useMemo(() => {
    // The report may name a note that the store no longer has. The empty array makes flatMap drop
    // it.
    const listed = report.lists[selected].flatMap(id => objects.get(id) ?? [])
    // Notes that are no longer live go too, so the rows can be fewer than the number on the list's
    // button, which comes straight from the report.
    const shown = listed.filter(
      note => isLive(note) && (classId === "all" || note.objectClassId === classId),
    )
    return sortHealthList(shown, sort)
  }, [report, selected, objects, classId, sort])
  // Zero or less once everything is shown. With 120 notes the first page leaves 70 and the button
  // offers 50; after one click 20 are left and it offers 20; after the next the limit is 150 and
  // the button disappears.
  const rest = notes.length - limit
  const label = translate(`healthCheck.lists.${selected}`)
  return (
    <section ref={ref} aria-labelledby="health-lists" className="mt-10 scroll-mt-6">
      <h2 id="health-lists" className="text-base/6 font-semibold">
        {translate("healthCheck.listsTitle")}
      </h2>
      <p className="text-compact text-muted-foreground">{translate("healthCheck.listsHint")}</p>
      <div className="mt-3 flex flex-wrap gap-1">
        {healthLists.map(name => (
          <Button
            key={name}
            size="sm"
            look="quiet"
            aria-pressed={name === selected}
            className="aria-pressed:bg-accent"
            onClick={() => onSelect(name)}
          >
            {translate(`healthCheck.lists.${name}`)}
            <span className="text-muted-foreground tabular-nums">
              {formatNumber(report.lists[name].length)}
            </span>
          </Button>
        ))}
      </div>
      <p className="my-3 text-sm text-muted-foreground">
        {translate(`healthCheck.listDescriptions.${selected}`)}{" "}
        {selected === "tagsUsedOnce" && (
          <button
            type="button"
            data-health-tag-tidy=""
            className="font-medium text-foreground underline underline-offset-4"
            onClick={() =>
              navigateToHref(`/notes${searchQuery({ type: classIds.tag, tidy: "true" })}`)
            }
          >
            {translate("tagTidy.goTidy")}
          </button>
        )}
      </p>
      <div className="mb-3 flex flex-wrap items-center gap-2.5">
        <Select
          label={translate("healthCheck.filterType")}
          className="w-44"
          value={classId}
          onChange={id => {
            setClassId(id)
            // A different filter gives a different list, so it starts at one page again instead of
            // keeping a limit raised for the former one.
            setLimit(pageSize)
          }}
          options={[
            { value: "all", label: translate("healthCheck.allWriting") },
            ...[...writingClasses, ...customClassIds(), classIds.tag].map(id => ({
              value: id,
              label: classLabel(id),
              icon: <ClassIcon classId={id} className={classIconColor(id)} />,
            })),
          ]}
        />
        <SegmentedControl<Sort>
          label={translate("healthCheck.sort")}
          value={sort}
          segmentClassName="flex-none"
          onChange={next => {
            setSort(next)
            // After sorting, other notes come first, so the list goes back to its first page here
            // as well.
            setLimit(pageSize)
          }}
          options={sorts.map(value => ({
            value,
            label: translate(`healthCheck.sorts.${value}`),
          }))}
        />
      </div>
      {notes.length ? (
        <NoteRows
          notes={notes.slice(0, limit)}
          label={label}
          indegrees={selected === "hubs" ? report.indegrees : null}
        />
      ) : (
        <InlineAlert kind="success">{translate("healthCheck.emptyList")}</InlineAlert>
      )}
      {rest > 0 && (
        <Button size="sm" className="mt-2.5" onClick={() => setLimit(limit + pageSize)}>
          {translate("healthCheck.showMore", { count: Math.min(rest, pageSize), rest })}
        </Button>
      )}
    </section>
  )
}
