/*
 * Draws a table block and holds the state that its parts share: the cell last worked on, the
 * widths during a drag and whether the colour picker is open. Content, headers, colours and stored
 * widths are read from the block at each render, and lasting changes leave through `dispatch`. A
 * press in a `TableRow` sets the cell that `TableTools` then acts on, while the row and the tools
 * both get it clamped to the present size of the table.
 */
import { type PointerEvent, type RefObject, useLayoutEffect, useRef, useState } from "react"
import {
  type CellPlace,
  normalizeWidths,
  resizeColumnPair,
  type TableCells,
  tableCellsOf,
  tableHeaders,
} from "#model/kinds/table.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import type { RowContext } from "../rowKind.ts"
import { cellColorOf, TableRow } from "./TableRow.tsx"
import { TableTools } from "./TableTools.tsx"
import "./table.css"
import { translate } from "#model/i18n/translate.ts"
import { markOverflow } from "#shared/controls/markOverflow.ts"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"

/**
 * Sets the least width of the whole table, so three columns need 288 pixels and a narrower pane
 * scrolls.
 */
const TABLE_MIN_COLUMN_PX = 96

/**
 * One row with one cell without content. It is a constant, so a row drawn from it gets the same
 * array at each render.
 */
const oneEmptyCell: TableCells = [[[]]]

/** Moves a place inside the table, for after the last row or column was deleted. */
const clampPlace = (cells: TableCells, [row, column]: CellPlace): CellPlace => [
  Math.min(row, cells.length - 1),
  Math.min(column, cells[0]!.length - 1),
]

/**
 * For place [2, 1], row 2 gets 1 and the other rows get null. As these are plain values, the
 * memoised rows that the caret neither enters nor leaves see no change in them.
 */
const columnIn = (row: number, place: CellPlace | undefined): number | null =>
  place?.[0] === row ? place[1] : null

/** A table of cells, each of which is edited in its place. */
export const TableBlock = ({ id, block, pane, cell: edited, active }: RowContext) => {
  const { props } = block
  const stored = tableCellsOf(block)
  // A table without cells is drawn as one empty cell. `columns` and `clampPlace` rely on this,
  // since both read the first row without a check.
  const cells = stored?.[0]?.length ? stored : oneEmptyCell
  const columns = cells[0]!.length
  const headers = tableHeaders(props)
  // A stored value that is no list counts as no colours. The entries stay unchecked until
  // `cellColorOf` reads them.
  const colors: readonly unknown[] = Array.isArray(props?.cellColors) ? props.cellColors : []

  /** The cell that was last pressed or edited, on which the tools act. */
  const [last, setLast] = useState<CellPlace>([0, 0])
  // Setting state during the render makes React repeat it at once with the same props. `last` is
  // then the same array as `edited`, so the condition fails and the repetition ends.
  if (edited && edited !== last) setLast(edited)
  // The caret goes before the last press. If the last of four rows is deleted, a remembered [3, 1]
  // becomes [2, 1].
  const current = clampPlace(cells, edited ?? last)
  // Kept here and not in the tools because it also keeps them on screen, and the cell marked, when
  // the block stops being active while the picker is open.
  const [isColoring, setColoring] = useState(false)

  const grid = useRef<HTMLTableElement>(null)
  // Scrolls to a cell that the keys have reached. A pressed cell is visible already and must not
  // move.
  useLayoutEffect(() => {
    // Read once from the store and not subscribed to, so moving the caret within a cell doesn't
    // scroll.
    const caret = edited && outlineStore.getState().editing?.caret
    if (!caret || typeof caret === "object") return
    // The table has exactly one `tr` for each row and one `td` for each cell, so the place also
    // serves as an index into the DOM.
    const cell = grid.current?.rows[edited[0]]?.cells[edited[1]]
    cell?.scrollIntoView({ block: "nearest", inline: "nearest" })
  }, [edited])
  // Null except during a drag. The preview stays in this state, so a drag dispatches one change
  // and not one for each move.
  const [dragged, setDragged] = useState<readonly number[] | null>(null)
  const widths = dragged ?? normalizeWidths(props?.colWidths, columns)

  return (
    <div className="table-block">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: A wide table is scrolled by keys, too. */}
      <div ref={markOverflow} className="table-scroll fade-ends" tabIndex={0}>
        <div className="table-width" style={{ minWidth: columns * TABLE_MIN_COLUMN_PX }}>
          <table ref={grid} data-table-block={id}>
            <colgroup>
              {widths.map((width, column) => (
                <col key={column} style={{ width: `${width * 100}%` }} />
              ))}
            </colgroup>
            <tbody>
              {cells.map((line, row) => (
                <TableRow
                  key={row}
                  id={id}
                  pane={pane}
                  row={row}
                  cells={line}
                  isHeader={headers.row && row === 0}
                  hasHeaderColumn={headers.column}
                  align={props?.align}
                  colors={colors[row]}
                  edited={columnIn(row, edited)}
                  current={active || isColoring ? columnIn(row, current) : null}
                  onPress={setLast}
                />
              ))}
            </tbody>
          </table>
          <ColumnHandles
            grid={grid}
            widths={widths}
            onDrag={setDragged}
            onChange={next =>
              dispatch({ type: "setTableWidths", id, widths: next }, undefined, pane)
            }
          />
        </div>
      </div>
      {(active || isColoring || edited) && (
        <TableTools
          id={id}
          pane={pane}
          row={current[0]}
          column={current[1]}
          rows={cells.length}
          columns={columns}
          hasHeaderRow={headers.row}
          hasHeaderColumn={headers.column}
          color={cellColorOf(colors[current[0]], current[1])}
          isColoring={isColoring}
          setColoring={setColoring}
        />
      )}
    </div>
  )
}

/** The least width in pixels to which a column can be dragged. */
const TABLE_MIN_DRAG_PX = 56

/**
 * Fractions of the table's width, one for each column; 0.25 is a quarter.
 */
type Widths = readonly number[]

interface ColumnHandlesProps {
  readonly grid: RefObject<HTMLTableElement | null>
  readonly widths: Widths
  /** Called during a drag, and with null at its end. */
  readonly onDrag: (widths: Widths | null) => void
  /** Null makes all columns equally wide. */
  readonly onChange: (widths: Widths | null) => void
}

/** The borders between the columns of a table, which can be dragged. */
const ColumnHandles = ({ grid, widths, onDrag, onChange }: ColumnHandlesProps) => {
  // The index of the border being dragged; -1 matches none.
  const [dragged, setDragged] = useState(-1)

  const start = (event: PointerEvent, index: number) => {
    const tableWidth = grid.current?.getBoundingClientRect().width
    // Without a measured width there is nothing to divide by, so no drag starts.
    if (!tableWidth) return
    const least = TABLE_MIN_DRAG_PX / tableWidth
    let changed: Widths | null = null
    startPointerDrag(event, {
      begin: () => setDragged(index),
      move: (_, dx) => {
        // A move of 40 pixels in a table of 800 shifts the border by 0.05 of the width.
        changed = resizeColumnPair(widths, index, dx / tableWidth, least)
        onDrag(changed)
      },
      end: release => {
        setDragged(-1)
        // The new widths are handed over before `onDrag(null)` drops the preview, so that the
        // table needn't fall back to the old ones in between. A drag that ends without a release
        // only drops the preview.
        if (release && changed) onChange(changed)
        onDrag(null)
      },
    })
  }

  // The sum of the widths so far, which is where the border after each column lies.
  let left = 0
  return widths.slice(0, -1).map((width, index) => {
    left += width
    const label = translate("tableBlock.resizeColumn")
    return (
      <div
        key={index}
        role="separator"
        aria-orientation="vertical"
        aria-label={label}
        title={label}
        data-column-resize={index}
        data-dragged={dragged === index ? "" : undefined}
        style={{ insetInlineStart: `${left * 100}%` }}
        onPointerDown={event => start(event, index)}
        onDoubleClick={() => onChange(null)}
      />
    )
  })
}
