import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react"
import { markOverflow } from "#shared/controls/markOverflow.ts"

interface TableScrollerProps {
  /** The least width of the table, in pixels. */
  readonly width: number
  /** The part of it that the titles take. */
  readonly titleWidth: number
  /** Whether rows are selected. */
  readonly isPicking: boolean
  readonly children: ReactNode
}

/** Titles stay only if they leave this part of the frame to other columns. */
const leastRest = 0.4

type Scroller = RefObject<HTMLDivElement | null>

const lead = (from: Scroller, to: Scroller) => () => {
  to.current!.scrollLeft = from.current!.scrollLeft
}

/**
 * Scrolls a wide table sideways. The bar stays in sight while the table goes on below the screen, or a
 * mouse could reach the last columns only from the end of the list.
 */
export const TableScroller = ({ width, titleWidth, isPicking, children }: TableScrollerProps) => {
  const table: Scroller = useRef(null)
  const bar: Scroller = useRef(null)
  const [titlesStay, setTitlesStay] = useState(false)
  useLayoutEffect(() => markOverflow(table.current), [])
  useLayoutEffect(() => {
    const frame = table.current!
    const sizes = new ResizeObserver(() => {
      const { clientWidth } = frame
      setTitlesStay(width > clientWidth && titleWidth <= clientWidth * (1 - leastRest))
    })
    sizes.observe(frame)
    return () => sizes.disconnect()
  }, [width, titleWidth])
  return (
    <>
      <div
        ref={table}
        data-table-view=""
        data-picking={isPicking ? "" : undefined}
        data-titles-stay={titlesStay ? "" : undefined}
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
