/** The first objects of a view inside a note. They can be read and opened, but not changed. */

import type { ComponentType } from "react"
import type { ViewLayout } from "#model/views/viewLayouts.ts"
import { BoardCard } from "../layouts/BoardLayout.tsx"
import { GalleryCard } from "../layouts/GalleryLayout.tsx"
import { GroupName } from "../layouts/GroupHeader.tsx"
import "../layouts/layouts.css"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { previewRowChoices } from "#model/kinds/embedDisplay.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { MenuLabel, MenuRadioGroup, MenuRadioItem } from "#shared/controls/Menu.tsx"
import { markOverflow } from "#shared/controls/markOverflow.ts"
import { ListRow, TableRow } from "../layouts/ObjectRows.tsx"
import type { useDatabaseView } from "../views/useDatabaseView.ts"
import { fieldLabel } from "../views/viewLabels.tsx"

/**
 * The whole result of the hook is handed to whichever layout is drawn, and each takes the fields
 * it needs. The type follows the hook, so a field that is renamed there fails to compile here.
 */
type Previewed = ReturnType<typeof useDatabaseView>

/**
 * The room in pixels that is reserved for the title. Its column gets no width of its own, so this
 * counts only towards the least width of the table.
 */
const titleWidth = 240

/**
 * Each group is a table body of its own, and one without a label gets no heading row. The heading
 * spans one cell more than there are columns, because the title isn't among them.
 */
const TablePreview = ({ preview, columns, widths, props, titleOf, liveTag }: Previewed) => {
  // Columns of 100 and 160 give 240 + 260 = 500 pixels. In a narrower note the frame scrolls
  // sideways instead of squeezing the cells. Every column needs an entry in widths, as a missing
  // one would turn the sum into NaN.
  const minWidth = titleWidth + columns.reduce((sum, column) => sum + widths[column]!, 0)
  return (
    <div ref={markOverflow} className="fade-ends overflow-x-auto">
      <table className="database-table" style={{ minWidth }}>
        <thead>
          <tr className="text-start text-xs text-muted-foreground">
            <th className="h-8 px-2 text-start font-normal">{fieldLabel("title", props)}</th>
            {columns.map(column => (
              <th
                key={column}
                style={{ width: widths[column] }}
                className="truncate px-2! text-start font-normal"
              >
                {fieldLabel(column, props)}
              </th>
            ))}
          </tr>
        </thead>
        {preview.groups.map(group => (
          <tbody key={group.key}>
            {group.label && (
              <tr>
                <td colSpan={columns.length + 1} className="h-9 px-2 font-medium">
                  <GroupName group={group} />
                </td>
              </tr>
            )}
            {group.objects.map(object => (
              <TableRow
                key={object.id}
                object={object}
                columns={columns}
                properties={props}
                titleOf={titleOf}
                liveTag={liveTag}
                readOnly
              />
            ))}
          </tbody>
        ))}
      </table>
    </div>
  )
}

/**
 * The total of a column is left out only if it is undefined, so a column with 0 objects still
 * shows its 0. Cards get the grouping field as skip, since the heading above them already names
 * the group, and they can't be dragged here.
 */
const BoardPreview = ({ preview, columns, group, titleOf, liveTag }: Previewed) => (
  // The ring around a card is drawn outside its box.
  <div ref={markOverflow} className="fade-ends -mx-px flex gap-3 overflow-x-auto px-px pb-1">
    {preview.groups.map(column => (
      <section key={column.key} className="grid w-60 flex-none grid-cols-1 content-start gap-2">
        <h4 className="flex items-center gap-2 truncate text-compact font-medium">
          <GroupName group={column} />
          <span className="font-normal text-muted-foreground tabular-nums">
            {column.total !== undefined && formatNumber(column.total)}
          </span>
        </h4>
        {column.objects.map(object => (
          <BoardCard
            key={object.id}
            object={object}
            columns={columns}
            titleOf={titleOf}
            liveTag={liveTag}
            skip={group}
            draggable={false}
            readOnly
          />
        ))}
      </section>
    ))}
  </div>
)

/**
 * The groups are joined into one grid without headings. An object may be in several groups, so its
 * key includes that of the group: object 7 in groups a and b gets "a:7" and "b:7", where the bare
 * id would give React the same key twice.
 */
const GalleryPreview = ({ preview, columns, titleOf, liveTag }: Previewed) => (
  <div className="grid grid-cols-[repeat(auto-fill,minmax(min(232px,100%),1fr))] gap-3">
    {preview.groups.flatMap(({ key, objects }) =>
      objects.map(object => (
        <GalleryCard
          key={`${key}:${object.id}`}
          object={object}
          columns={columns}
          titleOf={titleOf}
          liveTag={liveTag}
          readOnly
        />
      )),
    )}
  </div>
)

/**
 * A section without a label has rows but no heading. As on the board, the grouping field is passed
 * as skip.
 */
const ListPreview = ({ preview, columns, group }: Previewed) =>
  preview.groups.map(section => (
    <div key={section.key}>
      {section.label && (
        <h4 className="flex h-9 items-center gap-1.5 font-medium">
          <GroupName group={section} />
        </h4>
      )}
      {section.objects.map(object => (
        <ListRow key={object.id} object={object} columns={columns} skip={group} readOnly />
      ))}
    </div>
  ))

/**
 * The record has to name every ViewLayout, so a layout that is added to that type doesn't compile
 * until it has a preview here.
 */
const previews: Readonly<Record<ViewLayout, ComponentType<Previewed>>> = {
  table: TablePreview,
  list: ListPreview,
  board: BoardPreview,
  gallery: GalleryPreview,
}

interface EmbedPreviewProps {
  readonly data: Previewed
  readonly layout: ViewLayout
}

export const EmbedPreview = ({ data, layout }: EmbedPreviewProps) => {
  // The name starts with a capital because JSX would take a lowercase one for an HTML tag. The
  // components are constants of the module, so new data updates the preview in place, and only
  // another layout mounts it anew.
  const Preview = previews[layout]
  return <Preview {...data} />
}

interface PreviewRowsMenuProps {
  readonly blockId: string
  /**
   * Undefined means the default. Radio values are strings, so it becomes "" in the menu, and
   * choosing "" dispatches null, while "10" would dispatch the number 10.
   */
  readonly rows: number | undefined
  readonly pane: string
}

/** The part of the menu that sets how many rows an embedded list shows. */
export const PreviewRowsMenu = ({ blockId, rows, pane }: PreviewRowsMenuProps) => (
  <>
    <MenuLabel>{translate("query.rows")}</MenuLabel>
    <MenuRadioGroup
      value={String(rows ?? "")}
      onValueChange={value =>
        dispatch(
          { type: "setPreviewRows", id: blockId, rows: value ? Number(value) : null },
          undefined,
          pane,
        )
      }
    >
      <MenuRadioItem value="">{translate("query.rowsDefault")}</MenuRadioItem>
      {previewRowChoices.map(count => (
        <MenuRadioItem key={count} value={String(count)}>
          {translate("query.rowsOption", { count })}
        </MenuRadioItem>
      ))}
    </MenuRadioGroup>
  </>
)
