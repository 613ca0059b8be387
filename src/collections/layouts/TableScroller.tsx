import { type ReactNode, type RefObject, useLayoutEffect, useRef } from "react"
import { markOverflow } from "#shared/controls/markOverflow.ts"

interface TableScrollerProps {
  /** The least width of the table, in pixels. */
  readonly width: number
  /** Whether rows are selected. */
  readonly isPicking: boolean
  readonly children: ReactNode
}

type Scroller = RefObject<HTMLDivElement | null>

const lead = (from: Scroller, to: Scroller) => () => {
  to.current!.scrollLeft = from.current!.scrollLeft
}

/**
 * Scrolls a wide table sideways. The bar stays in sight while the table goes on below the screen, or a
 * mouse could reach the last columns only from the end of the list.
 */
export const TableScroller = ({ width, isPicking, children }: TableScrollerProps) => {
  const table: Scroller = useRef(null)
  const bar: Scroller = useRef(null)
  useLayoutEffect(() => markOverflow(table.current), [])
  return (
    <>
      <div
        ref={table}
        data-table-view=""
        data-picking={isPicking ? "" : undefined}
        onScroll={lead(table, bar)}
        className="fade-ends overflow-x-auto overflow-y-hidden [scrollbar-width:none]"
      >
        {children}
      </div>
      <div
        ref={bar}
        data-table-view-bar=""
        aria-hidden
        tabIndex={-1}
        onScroll={lead(bar, table)}
        className="sticky bottom-0 overflow-x-auto bg-background"
      >
        <div className="h-px" style={{ width }} />
      </div>
    </>
  )
}
