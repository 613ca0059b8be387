/** An object as a row of a table or of a list. */

import { PanelRightOpen } from "lucide-react"
import { type ComponentType, type KeyboardEvent, memo, type ReactNode } from "react"
import { flushSync } from "react-dom"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink, openObjectFromEvent } from "#core/navigation/links/linkClicks.tsx"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { relativeDateLabel } from "#model/dates/dayLabels.ts"
import { useToday } from "#model/dates/useToday.ts"
import { itemSeparator, joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { readIcon } from "#model/links/iconsAndCovers.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { customProperties, labelProperties } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { iterationDays, selectedOptions, tagsOf } from "#model/objects/propertyValues.ts"
import { useCurrentObject } from "#model/store/useOutlineStore.ts"
import { PropertyCell } from "#objects/properties/propertyKindViews.tsx"
import { OfflineUncachedMark } from "#outline/pane/OfflineMarks.tsx"
import { leaveField } from "#outline/selection/rowElements.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { propertyOfField } from "../views/scopeFields.ts"
import { type FixedColumn, isFixedColumn } from "../views/viewColumns.ts"
import { type RowPick, RowPickBox, useRowPickHandlers } from "./rowPicks.tsx"

interface OpenRightButtonProps {
  /**
   * The id is enough, so a caller needs no full record.
   */
  readonly object: Pick<ObjectRecord, "id">
  readonly className?: string
}

export const OpenRightButton = ({ object, className }: OpenRightButtonProps) => (
  <IconButton
    size="sm"
    label={translate("notesDb.openRight")}
    className={classNames("row-action", className)}
    onClick={event => {
      // Cancels what the browser would do by itself, such as following a link around the button.
      event.preventDefault()
      // Keeps the press from handlers on enclosing elements, or a card or row that opens on a
      // click could open the object a second time.
      event.stopPropagation()
      openInPanel(object.id)
    }}
  >
    <PanelRightOpen aria-hidden className="size-3.5" />
  </IconButton>
)

interface CardTitleProps {
  readonly object: ObjectRecord
  /** A read-only card has no `OpenRightButton`, for which other cards leave room. */
  readonly readOnly: boolean
  /** Whether a long title may have a second line. */
  readonly isTall: boolean
}

/**
 * A tall title wraps to at most two lines and may break inside a long word; otherwise it is cut at
 * the end of one line. The end padding on touch screens leaves the room for the button and is
 * dropped on read-only cards.
 */
export const CardTitle = ({ object, readOnly, isTall }: CardTitleProps) => (
  <span className={classNames("flex min-w-0 gap-1.5 font-medium", !readOnly && "touch:pe-7")}>
    <ObjectIcon
      object={object}
      className={`mt-0.5 flex-none ${classIconColor(object.objectClassId)}`}
    />
    <span
      lang={textLanguageHint(object.title)}
      className={isTall ? "line-clamp-2 min-w-0 wrap-anywhere" : "truncate"}
    >
      {object.title}
    </span>
  </span>
)

interface CellProps {
  readonly object: ObjectRecord
  readonly properties: readonly PropertyDefinition[]
  /**
   * Gives the text for an id; the tags cell uses it for its links and its tooltip.
   */
  readonly titleOf: (id: string) => string
  /**
   * Tells whether a tag is still to be shown; ids it rejects are dropped from the cell.
   */
  readonly liveTag: (id: string) => boolean
  readonly readOnly: boolean
}

/**
 * `readOnly` is optional on the row but required in a cell, so the row settles the default once
 * and passes it down.
 */
interface TableRowProps extends Omit<CellProps, "readOnly"> {
  readonly columns: readonly string[]
  readonly readOnly?: boolean
  readonly pick?: RowPick | undefined
}

const TagsCell = ({ object, liveTag, titleOf }: CellProps) => {
  // Filtering comes before the separators are placed, as these depend on the index. Of three tags
  // with the middle one rejected, two links and one separator remain.
  const tags = tagsOf(object).filter(liveTag)
  // The tooltip spells out the full list, which may be cut off in a narrow column. A single tag
  // gets none.
  return (
    <span
      className="truncate text-type-tag-text"
      title={tags.length > 1 ? joinItems(tags.map(titleOf)) : undefined}
    >
      {tags.map((id, index) => (
        <span key={id}>
          {index > 0 && itemSeparator()}
          <ObjectLink objectId={id} className="underline-offset-4 hover:underline">
            {titleOf(id)}
          </ObjectLink>
        </span>
      ))}
    </span>
  )
}

const ClassCell = ({ object: { objectClassId } }: CellProps) => (
  <>
    <ClassIcon
      classId={objectClassId}
      className={classNames("size-3.5 flex-none", classIconColor(objectClassId))}
    />
    <span className="truncate">{classLabel(objectClassId, useLanguage())}</span>
  </>
)

const IterationCell = ({ object }: CellProps) => {
  const days = iterationDays(object.properties)
  // Undefined for an empty list, in which case the cell stays blank. With three days it is the
  // third, shown with a count of 3.
  const date = days.at(-1)
  return date ? translate("messages.iterationCount", { date, count: days.length }) : null
}

/**
 * A component and not a plain function, because it calls a hook; the cells for both dates share
 * it.
 */
const TimeCell = ({ time }: { readonly time: number }) =>
  relativeDateLabel(time, Date.now(), useLanguage())

/**
 * The `Record` type demands an entry for every `FixedColumn`, so a new fixed column without a cell
 * fails the type check. The components are made once, at module level: made anew during a render,
 * they would be new types to React, which would then remount the cells.
 */
const fixedCells: Readonly<Record<FixedColumn, ComponentType<CellProps>>> = {
  class: ClassCell,
  tags: TagsCell,
  iteration: IterationCell,
  updated: ({ object }) => <TimeCell time={object.lastUpdated} />,
  created: ({ object }) => <TimeCell time={object.createdAt} />,
}

/** The property that the column shows, if objects of this class have it. */
const ownProperty = (
  { objectClassId }: ObjectRecord,
  column: string,
  properties: readonly PropertyDefinition[],
): PropertyDefinition | undefined => {
  // May find nothing for the column. Then no id matches the comparison below, and the result is
  // `undefined` as well.
  const property = propertyOfField(column, properties)
  return customProperties(objectClassId).some(({ id }) => id === property?.id)
    ? property
    : undefined
}

const Cell = ({ column, ...props }: CellProps & { readonly column: string }): ReactNode => {
  // Both hooks have to run before the branch on the column, since React needs the same hooks in
  // the same order on every render.
  useLanguage()
  // Draws the row again on a new day, since dates may read "today".
  useToday()
  if (isFixedColumn(column)) {
    // Needs the capital letter: JSX takes a lowercase name for an HTML element.
    const FixedCell = fixedCells[column]
    return <FixedCell {...props} />
  }
  const { object, properties, readOnly, titleOf } = props
  const property = ownProperty(object, column, properties)
  // In a view of mixed classes, an object whose class lacks the property gets an empty cell. The
  // row still draws the `td` around it, so later columns stay in line.
  return property ? (
    <PropertyCell object={object} property={property} readOnly={readOnly} titleOf={titleOf} />
  ) : null
}

/** Where a press on a row has no other meaning, it opens the object from anywhere on the row. */
const useRowOpening = (object: ObjectRecord, opens: boolean) =>
  opens
    ? {
        onClick: (event: React.MouseEvent<HTMLElement>) => {
          // `closest` starts at the target itself and goes up, so a press on an icon inside a
          // button counts as a press on the button. Links and buttons keep their own action.
          if ((event.target as Element).closest("a, button")) return
          openObjectFromEvent(object.id, event, event.currentTarget)
        },
      }
    : {}

/**
 * In a cell, a letter is no command: it begins the search in the list of its choices, if there are any. Escape
 * leads out of the cell.
 */
const pressKeyInCell = (event: KeyboardEvent<HTMLElement>): void => {
  const { key, target, ctrlKey, metaKey, altKey } = event
  // While someone types in a field of the cell, all keys belong to that field, Escape included.
  if (isInText(target)) return
  // No return is needed here: the name of the key is longer than one character, so the next line
  // ends the function.
  if (key === "Escape") leaveField()
  // Lets through single characters only. Named keys such as Enter or ArrowDown are longer, the
  // space bar is left to the focused control, and combinations with Ctrl, Meta or Alt stay free
  // for shortcuts. Shift isn't tested, so capital letters pass.
  if (key.length > 1 || key === " " || ctrlKey || metaKey || altKey) return
  const cell = (target as Element).closest("td")
  // The first control in the cell that announces a dialog. There is none if the focus is outside a
  // `td` or the cell offers no choices.
  const choices = cell?.querySelector<HTMLElement>('[aria-haspopup="dialog"]')
  // The list has to be on the page before this handler returns, because the browser enters the
  // letter right after it. Without `flushSync`, React could draw the list too late for its search
  // field to get that first letter. If no text field has the focus afterwards, the letter is
  // cancelled.
  flushSync(() => choices?.click())
  // The browser writes the letter where the focus is by now.
  if (!isInText(document.activeElement)) event.preventDefault()
}

export const TableRow = memo(
  ({ object: listed, columns, readOnly = false, pick, ...cell }: TableRowProps) => {
    // The rest of the row reads this record, not the listed one. `memo` skips a render when the
    // props are the same, but it doesn't hold back updates that come from a hook inside the row.
    const object = useCurrentObject(listed)
    const handlers = useRowPickHandlers(object, pick)
    // In a table, a press on free space puts the focus in a cell, so the row as a whole opens the
    // object only when it is read-only.
    const opening = useRowOpening(object, readOnly)
    const { description } = object.properties
    // With `pick`, the row has one cell more at each end: four columns make seven cells, against
    // five without it. The head of the table has to match.
    return (
      <tr
        data-row={object.id}
        data-picked={pick?.checked ? "" : undefined}
        className={classNames("table-row pick-host", readOnly && "cursor-pointer")}
        onKeyDown={pressKeyInCell}
        {...handlers}
        {...opening}
      >
        {pick && (
          <td>
            <RowPickBox object={object} pick={pick} />
          </td>
        )}
        <td className="title-cell">
          <div className="cell">
            {readIcon(object) && <ObjectIcon object={object} />}
            <ObjectLink
              objectId={object.id}
              lang={textLanguageHint(object.title)}
              className="min-w-0 truncate font-medium underline-offset-4 hover:underline touch:min-w-11 touch:py-3"
            >
              <PathTitle title={object.title} />
            </ObjectLink>
            <OfflineUncachedMark objectId={object.id} />
            {description && (
              <span className="min-w-0 flex-1 truncate text-muted-foreground">{description}</span>
            )}
            {!readOnly && <OpenRightButton object={object} className="ms-auto" />}
          </div>
        </td>
        {columns.map(column => (
          // A press on its free space leads into the cell, too.
          <td key={column} data-column={column} tabIndex={-1} className="outline-none">
            <div className="cell">
              <Cell column={column} object={object} readOnly={readOnly} {...cell} />
            </div>
          </td>
        ))}
        {pick && <td>{pick.actionsOf(object)}</td>}
      </tr>
    )
  },
)

// An object as a row of a list, with its name, description, labels and dates

interface ListRowProps {
  readonly object: ObjectRecord
  readonly columns: readonly string[]
  /** The property whose value the head of the group already says. */
  readonly skip: string
  readonly readOnly?: boolean
  readonly pick?: RowPick | undefined
}

export const ListRow = memo((props: ListRowProps) => {
  const { columns, skip, readOnly = false, pick } = props
  // The name `object` stands for this record from here on; `props.object` is just the entry the
  // list was built with.
  const object = useCurrentObject(props.object)
  const language = useLanguage()
  // Draws the row again on a new day, since dates may read "today".
  useToday()
  const handlers = useRowPickHandlers(object, pick)
  // On touch screens, rows can't be selected.
  const opens = readOnly || !pick
  // An editable row with `pick` gets an empty object here, so a press on its free space is left to
  // the pick handlers.
  const opening = useRowOpening(object, opens)
  const { id, title, objectClassId, properties } = object
  const hasCreated = columns.includes("created")
  // Update first, then creation. Columns with neither name still give the last update, so a row
  // never lacks a date.
  const dates = [
    ...(columns.includes("updated") || !hasCreated ? [object.lastUpdated] : []),
    ...(hasCreated ? [object.createdAt] : []),
  ]
  // The `id` in the filter is that of the property and hides the object's own `id` from above.
  // With columns `p:a` and `p:b` and `skip` set to `a`, only the options of `b` become chips, as
  // the heading already shows the other value.
  const options = labelProperties(objectClassId)
    .filter(({ id }) => id !== skip && columns.includes(`p:${id}`))
    .flatMap(property => selectedOptions(properties, property))
  // The index serves as key for the dates because both times can be the same number, and their
  // order is fixed.
  return (
    <div
      data-row={id}
      data-picked={pick?.checked ? "" : undefined}
      className={classNames("list-row pick-host", opens && "cursor-pointer")}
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
        lang={textLanguageHint(title)}
        className="touch-tall min-w-16 max-w-full truncate font-medium underline-offset-4 hover:underline"
      >
        <PathTitle title={title} />
      </ObjectLink>
      <OfflineUncachedMark objectId={id} />
      <span className="min-w-0 flex-1 truncate text-muted-foreground">
        {properties.description && `— ${properties.description}`}
      </span>
      {!readOnly && <OpenRightButton object={object} />}
      {options.map(option => (
        <LabelChip key={option.id} option={option} />
      ))}
      {dates.map((time, index) => (
        <span
          key={index}
          className="min-w-16 flex-none text-end text-xs whitespace-nowrap text-muted-foreground tabular-nums md:min-w-24"
        >
          {relativeDateLabel(time, Date.now(), language)}
        </span>
      ))}
      {pick?.actionsOf(object)}
    </div>
  )
})
