/** One object as a line: its name, what it is about, its labels and dates. */
import { memo } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { relativeDateLabel } from "#model/dates/dayLabels.ts"
import { useToday } from "#model/dates/useToday.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { labelProperties } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { selectedOptions } from "#model/objects/propertyValues.ts"
import { OfflineUncachedMark } from "#outline/pane/OfflineMarks.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { OpenRightButton } from "./OpenRightButton.tsx"
import { type RowPick, RowPickBox, useRowPickHandlers } from "./rowPicks.tsx"
import { useRowOpening } from "./TableRow.tsx"

interface ListRowProps {
  readonly object: ObjectRecord
  /**
   * Names the fields to show: `created`, `updated`, or `p:` with the id of a property. Other names
   * have no effect in this row.
   */
  readonly columns: readonly string[]
  readonly readOnly?: boolean
  readonly pick?: RowPick | undefined
}

/**
 * `memo` compares props by identity, so a caller that builds a new `columns` array or `pick`
 * object on every render makes all its rows draw again.
 */
export const ListRow = memo(({ object, columns, readOnly = false, pick }: ListRowProps) => {
  const language = useLanguage()
  // A new day makes yesterday of today.
  useToday()
  const handlers = useRowPickHandlers(object, pick)
  // Spread after `handlers` on the row, so where both name the same event, the one from `opening`
  // wins.
  const opening = useRowOpening(object, readOnly)
  const { id, title, objectClassId, properties } = object
  const hasCreated = columns.includes("created")
  // There is at least one date, and the update comes before the creation. Columns `created` and
  // `updated` give both, `created` alone gives just the creation, and a list with neither falls
  // back to the last update. The two times can be equal, as on a new object, so the spans below
  // take their index as key and not the time.
  const dates = [
    ...(columns.includes("updated") || !hasCreated ? [object.lastUpdated] : []),
    ...(hasCreated ? [object.createdAt] : []),
  ]
  // Chips follow the order of the class's label properties, not that of `columns`. A property with
  // several selected options adds a chip for each, and one with none adds nothing.
  const options = labelProperties(objectClassId)
    .filter(property => columns.includes(`p:${property.id}`))
    .flatMap(property => selectedOptions(properties, property))
  // `data-picked` is an empty string or `undefined`: React writes the first as a present attribute
  // and leaves the second out, so a selector can test for mere presence.
  return (
    <div
      data-row={id}
      data-picked={pick?.checked ? "" : undefined}
      className={classNames("list-row pick-host", readOnly && "cursor-pointer")}
      {...handlers}
      {...opening}
    >
      {pick && (
        <span className="grid w-5 flex-none place-items-center">
          <RowPickBox object={object} pick={pick} />
        </span>
      )}
      <ObjectIcon object={object} className={`flex-none ${classIconColor(objectClassId)}`} />
      <ObjectLink
        objectId={id}
        className="min-w-16 max-w-full truncate font-medium underline-offset-4 hover:underline"
      >
        <PathTitle title={title} />
      </ObjectLink>
      <OfflineUncachedMark objectId={id} />
      <span className="min-w-0 flex-1 shrink-[999] truncate text-muted-foreground">
        {properties.description && `— ${properties.description}`}
      </span>
      {!readOnly && <OpenRightButton object={object} />}
      {options.map(option => (
        <LabelChip key={option.id} option={option} />
      ))}
      {dates.map((time, index) => (
        <span
          key={index}
          className="w-16 flex-none truncate text-end text-xs text-muted-foreground tabular-nums"
        >
          {relativeDateLabel(time, Date.now(), language)}
        </span>
      ))}
      {pick?.actionsOf(object)}
    </div>
  )
})
