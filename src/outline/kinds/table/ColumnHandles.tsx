import { type PointerEvent, type RefObject, useRef, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { resizeColumnPair } from "#model/kinds/table.ts"
import { keepFocus } from "#shared/controls/keepFocus.ts"

/** Dragging makes no column narrower, in pixels. */
const TABLE_MIN_DRAG_PX = 56

type Widths = readonly number[]

interface Drag {
  readonly index: number
  readonly x: number
  readonly tableWidth: number
  readonly start: Widths
  /** Null until the pointer has moved. */
  widths: Widths | null
}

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
  const drag = useRef<Drag | null>(null)
  const [dragged, setDragged] = useState(-1)

  const start = (event: PointerEvent, index: number) => {
    const tableWidth = grid.current?.getBoundingClientRect().width
    if (event.button !== 0 || !tableWidth) return
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { index, x: event.clientX, tableWidth, start: widths, widths: null }
    setDragged(index)
  }
  const move = ({ clientX }: PointerEvent) => {
    const { current } = drag
    if (!current) return
    const { index, x, tableWidth } = current
    const delta = (clientX - x) / tableWidth
    const least = TABLE_MIN_DRAG_PX / tableWidth
    current.widths = resizeColumnPair(current.start, index, delta, least)
    onDrag(current.widths)
  }
  const end = (stores: boolean) => {
    const changed = drag.current?.widths
    drag.current = null
    setDragged(-1)
    if (stores && changed) onChange(changed)
    onDrag(null)
  }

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
        onMouseDown={keepFocus}
        onPointerDown={event => start(event, index)}
        onPointerMove={move}
        onPointerUp={() => end(true)}
        onPointerCancel={() => end(false)}
        onDoubleClick={() => onChange(null)}
      />
    )
  })
}
