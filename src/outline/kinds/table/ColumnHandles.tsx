/*
 * Draws a handle on each inner column border and turns a drag into new widths. The moves go to
 * `onDrag` as a preview, and the result goes to `onChange` once at the end. A double click asks
 * for equal widths.
 */
import { type PointerEvent, type RefObject, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { resizeColumnPair } from "#model/kinds/table.ts"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"

/** Dragging makes no column narrower, in pixels. */
const TABLE_MIN_DRAG_PX = 56

type Widths = readonly number[]

interface ColumnHandlesProps {
  readonly grid: RefObject<HTMLTableElement | null>
  readonly widths: Widths
  /** While a border is dragged; null when that ends. */
  readonly onDrag: (widths: Widths | null) => void
  /** Null for equal widths. */
  readonly onChange: (widths: Widths | null) => void
}

/** The borders between the columns of a table, which can be dragged. */
export const ColumnHandles = ({ grid, widths, onDrag, onChange }: ColumnHandlesProps) => {
  const [dragged, setDragged] = useState(-1)

  const start = (event: PointerEvent, index: number) => {
    const tableWidth = grid.current?.getBoundingClientRect().width
    if (!tableWidth) return
    // The limit as a fraction, like the widths: in a table of 800 pixels it is 0.07.
    const least = TABLE_MIN_DRAG_PX / tableWidth
    let changed: Widths | null = null
    startPointerDrag(event, {
      begin: () => setDragged(index),
      move: (_, dx) => {
        // Every move starts from the widths at the press, which this closure keeps, not from those
        // of the last move.
        changed = resizeColumnPair(widths, index, dx / tableWidth, least)
        onDrag(changed)
      },
      end: release => {
        setDragged(-1)
        // Without a move `changed` is still null, so a mere click stores nothing.
        if (release && changed) onChange(changed)
        onDrag(null)
      },
    })
  }

  let left = 0
  // The last column gets no handle. Widths of 0.5, 0.3 and 0.2 put handles at 50% and 80%.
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
