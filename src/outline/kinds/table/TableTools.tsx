/*
 * Shows the toolbar of a table and turns its buttons into operations on the current cell, its row
 * or its column. Nearly all of them pass through `change`, which also puts the caret back after a
 * deletion. Two hooks share one ref to the toolbar's track: from its parent they find the table,
 * then report whether the table's end is visible and where the current row ends, for the style
 * sheet to place the tools. The ref must therefore stay on an element that is a sibling of the
 * table's scroll area.
 */
import {
  Columns2PlusRight,
  CornerDownLeft,
  createLucideIcon,
  PaintBucket,
  PanelLeft,
  PanelTop,
  Rows2PlusBottom,
} from "lucide-react"
import {
  memo,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react"
import { flushSync } from "react-dom"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { tablePalette } from "#model/kinds/table.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { dispatch, dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { coveredByKeyboard } from "#shared/lib/platform.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { deleteTableAxis } from "../../commands/undoNotice.ts"

const RowMinus = createLucideIcon("row-minus", [
  ["rect", { width: "18", height: "8", x: "3", y: "3", rx: "2", key: "row" }],
  ["path", { d: "m9.500 15.500 5 5m0-5-5 5", key: "cross" }],
])
/**
 * The drawing of `RowMinus` with x and y exchanged.
 */
const ColumnMinus = createLucideIcon("column-minus", [
  ["rect", { width: "8", height: "18", x: "3", y: "3", rx: "2", key: "column" }],
  ["path", { d: "m15.500 9.500 5 5m0-5-5 5", key: "cross" }],
])

/**
 * The swatches look up their label by the colour itself, so a colour added to `tablePalette` needs
 * an entry here.
 */
const colorNames: Readonly<Record<(typeof tablePalette)[number], MessageKey>> = {
  "#fef08a": "schema.yellow",
  "#bbf7d0": "schema.green",
  "#bfdbfe": "schema.blue",
  "#fbcfe8": "schema.pink",
  "#e9d5ff": "schema.purple",
}

/** How much of the scroll area's lower end the keyboard of a phone covers. */
const coveredFoot = (scroller: Element | null): number => {
  // Without a scrolling ancestor, the document takes its place.
  const { bottom } = (scroller ?? document.documentElement).getBoundingClientRect()
  // With a window 800 pixels high and a keyboard of 300, an area that ends at 700 is covered by
  // 200. One that ends at 400 gives -100, which counts as 0.
  return Math.max(0, bottom - innerHeight + coveredByKeyboard())
}

/** Whether a part of the table's last row is visible. */
const useIsEndSeen = (id: string, rows: number): [boolean, RefObject<HTMLDivElement | null>] => {
  const track = useRef<HTMLDivElement>(null)
  // Counts as seen until the observer first reports.
  const [isSeen, setSeen] = useState(true)
  // Runs again when the number of rows changes, because another `tr` is then the last one and has
  // to be observed.
  useEffect(() => {
    const row = track.current?.parentElement?.querySelector("[data-table-block] tr:last-child")
    if (!row) return
    let observer: IntersectionObserver | null = null
    const observe = () => {
      // The margin of an observer can't be changed later, so each resize needs a new one. The old
      // one must stop first, or both would set the state by different margins.
      observer?.disconnect()
      const root = scrollParentOf(row)
      // Serves both the style sheet and the margin below: with 300 pixels covered, a row counts as
      // seen only above the lowest 388 of the area.
      const covered = coveredFoot(root)
      track.current?.style.setProperty("--covered", `${covered}px`)
      // Leaves space for the tools of the page, or for those of the table above the keyboard.
      const rootMargin = `0px 0px -${Math.max(76, covered + 88)}px`
      // One call can bring several entries for the row, in order of time; the last one is its
      // present state.
      const see = (entries: readonly IntersectionObserverEntry[]) =>
        setSeen(entries.at(-1)!.isIntersecting)
      observer = new IntersectionObserver(see, { root, rootMargin })
      observer.observe(row)
    }
    observe()
    // Phones may resize only the visual viewport when the keyboard opens, which the window's own
    // resize event would miss.
    const viewport = globalThis.visualViewport
    viewport?.addEventListener("resize", observe)
    return () => {
      viewport?.removeEventListener("resize", observe)
      observer?.disconnect()
    }
  }, [id, rows])
  return [isSeen, track]
}

/** Tells the style sheet where the row ends on which the tools act, since they must not cover it. */
const useRowEnd = (track: RefObject<HTMLDivElement | null>, row: number): void => {
  // A layout effect, so that the value is set before the browser paints the tools at another row.
  useLayoutEffect(() => {
    const table = track.current?.parentElement?.querySelector("table")
    if (!table) return
    const measure = () => {
      // A row that isn't in the table counts as ending at 0. One that starts at 70 and is 35 high
      // gives 105px.
      const { offsetTop = 0, offsetHeight = 0 } = table.rows[row] ?? {}
      track.current?.style.setProperty("--row-end", `${offsetTop + offsetHeight}px`)
    }
    measure()
    // Text that wraps onto a new line makes its row and the table higher without a change of
    // `row`, so the end has to be measured again.
    const observer = new ResizeObserver(measure)
    observer.observe(table)
    return () => observer.disconnect()
  }, [track, row])
}

interface TableToolsProps {
  readonly id: string
  readonly pane: string
  /** The cell on which the tools act. */
  readonly row: number
  readonly column: number
  /**
   * Counts, not indexes. At 1 the matching delete button is disabled, so the tools leave at least
   * one cell.
   */
  readonly rows: number
  readonly columns: number
  readonly hasHeaderRow: boolean
  readonly hasHeaderColumn: boolean
  /** The colour of that cell. */
  readonly color: string | undefined
  /**
   * Held by `TableBlock`, which keeps the tools mounted as long as this is true.
   */
  readonly isColoring: boolean
  readonly setColoring: (isOpen: boolean) => void
}

/** The tools below a table, shown while the user works in it. */
export const TableTools = memo((props: TableToolsProps) => {
  // Apart from a state setter, which React keeps the same, the props are plain values. So `memo`
  // can skip the toolbar when only text in a cell changes.
  const {
    id,
    pane,
    row,
    column,
    rows,
    columns,
    hasHeaderRow,
    hasHeaderColumn,
    color,
    isColoring,
    setColoring,
  } = props
  /**
   * Someone who writes in a cell goes on there, or in the cell that takes the place of a deleted
   * one.
   */
  const change = (op: TreeOp) =>
    flushSync(() => {
      // Read before the operation runs, since a deletion may change what is being edited.
      const isWriting = outlineStore.getState().editing?.cell !== undefined
      const removes = op.type === "tableAxis" && op.remove
      if (removes) deleteTableAxis(op, pane)
      else dispatch(op, undefined, pane)
      // Insertions, headers and colours leave the caret alone, and a deletion doesn't open an
      // editor for someone who wasn't writing.
      if (!removes || !isWriting) return
      // `rows` and `columns` are the counts before the deletion, so the last index left is the
      // count minus 2 on the shortened axis and minus 1 on the other. With three rows, deleting
      // row 2 leads to row 1, while deleting row 0 stays at 0, where the next row has moved up.
      const cell = [
        Math.min(row, rows - (op.axis === "row" ? 2 : 1)),
        Math.min(column, columns - (op.axis === "column" ? 2 : 1)),
      ] as const
      // A caret given as a word and not as an object also lets `TableBlock` scroll to the cell.
      setEditing({ id, pane, cell, caret: "end" })
    })
  // The operation is built during the render, so a button acts on the row and column that the
  // toolbar was last drawn for.
  const tool = (
    label: MessageKey,
    icon: ReactNode,
    op: TreeOp,
    more: { readonly disabled?: boolean; readonly pressed?: boolean } = {},
  ) => (
    <IconButton size="sm" label={translate(label)} onClick={() => change(op)} {...more}>
      {icon}
    </IconButton>
  )
  const [isEndSeen, track] = useIsEndSeen(id, rows)
  useRowEnd(track, row)
  // Insertions take this as it is, with the index that the new row or column will have. Deletions
  // must set `remove` after spreading it.
  const axis = { type: "tableAxis", id, remove: false } as const
  const header = { type: "setTableHeader", id } as const
  // Null takes the colour away. Closing the picker also hides the tools if the table is neither
  // active nor being edited by then.
  const paint = (next: string | null) => {
    change({ type: "setTableCellColor", id, row, column, color: next })
    setColoring(false)
  }
  return (
    <div ref={track} className="table-tools-track" data-end-seen={isEndSeen ? "" : undefined}>
      <div
        role="toolbar"
        aria-label={translate("tableBlock.tools")}
        className="table-tools floating"
        // Between its buttons the toolbar looks like free space, and a press there would move the caret.
        data-widget=""
      >
        {tool("tableBlock.insertRowBelow", <Rows2PlusBottom aria-hidden />, {
          ...axis,
          axis: "row",
          index: row + 1,
        })}
        {tool("tableBlock.insertColumnRight", <Columns2PlusRight aria-hidden />, {
          ...axis,
          axis: "column",
          index: column + 1,
        })}
        {tool(
          "tableBlock.deleteCurrentRow",
          <RowMinus aria-hidden />,
          { ...axis, axis: "row", index: row, remove: true },
          { disabled: rows === 1 },
        )}
        {tool(
          "tableBlock.deleteCurrentColumn",
          <ColumnMinus aria-hidden />,
          { ...axis, axis: "column", index: column, remove: true },
          { disabled: columns === 1 },
        )}
        <span className="table-tools-gap" />
        {tool(
          "tableBlock.headerRow",
          <PanelTop aria-hidden />,
          { ...header, which: "row", on: !hasHeaderRow },
          { pressed: hasHeaderRow },
        )}
        {tool(
          "tableBlock.headerColumn",
          <PanelLeft aria-hidden />,
          { ...header, which: "column", on: !hasHeaderColumn },
          { pressed: hasHeaderColumn },
        )}
        <Popover open={isColoring} onOpenChange={setColoring}>
          <PopoverTrigger asChild>
            <IconButton size="sm" label={translate("tableBlock.cellColor")}>
              <PaintBucket aria-hidden />
            </IconButton>
          </PopoverTrigger>
          <PopoverContent
            label={translate("tableBlock.cellColor")}
            className="flex w-auto items-center gap-1.5 p-2!"
          >
            {tablePalette.map(each => (
              <button
                key={each}
                type="button"
                aria-label={translate(colorNames[each])}
                title={translate(colorNames[each])}
                aria-pressed={color === each}
                className="table-swatch touch-area"
                style={{ backgroundColor: each }}
                onClick={() => paint(each)}
              />
            ))}
            <Button look="quiet" size="sm" onClick={() => paint(null)}>
              {translate("tableBlock.noColor")}
            </Button>
          </PopoverContent>
        </Popover>
        <span className="table-tools-gap" />
        <IconButton
          size="sm"
          label={translate("tableBlock.leaveTable")}
          onClick={() => dispatchAndFocus({ type: "leaveMedia", id }, null, pane)}
        >
          <CornerDownLeft aria-hidden />
        </IconButton>
      </div>
    </div>
  )
})
