/** A virtualised list inside the page. Only rows near the visible part are in the document. */
import { useVirtualizer, type VirtualItem } from "@tanstack/react-virtual"
import { type RefCallback, useLayoutEffect, useState } from "react"
import { pageScrollers } from "#shared/lib/domAttributes.ts"

interface VirtualWindowOptions {
  readonly count: number
  readonly sizeOf: (index: number) => number
  readonly keyOf: (index: number) => string
  /** How many invisible rows are drawn above and below. */
  readonly overscan?: number
}

interface VirtualWindow {
  /** For the list's element. */
  readonly ref: RefCallback<HTMLElement>
  readonly items: readonly VirtualItem[]
  /** The heights of the rows above and below that aren't drawn. */
  readonly before: number
  readonly after: number
}

/** Marks an element that scrolls its list by itself, inside the page. */
export const listScroller = { "data-list-scroll": "" }

const scrollers = `[data-list-scroll], ${pageScrollers}`

export const useVirtualWindow = ({
  count,
  sizeOf,
  keyOf,
  overscan = 20,
}: VirtualWindowOptions): VirtualWindow => {
  const [list, setList] = useState<HTMLElement | null>(null)
  const [margin, setMargin] = useState(0)
  const scroller = list?.closest<HTMLElement>(scrollers) ?? null

  // Measured after every drawing, since something above the list may have changed its height.
  useLayoutEffect(() => {
    if (!list || !scroller) return
    const measure = () => {
      const offset = list.getBoundingClientRect().top - scroller.getBoundingClientRect().top
      setMargin(Math.round(offset + scroller.scrollTop))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(scroller)
    return () => observer.disconnect()
  })

  const virtualizer = useVirtualizer({
    count,
    getScrollElement: () => scroller,
    estimateSize: sizeOf,
    getItemKey: keyOf,
    overscan,
    scrollMargin: margin,
    initialRect: { width: 0, height: 900 },
  })
  // A row may get another height without the number of rows changing, so all heights are compared.
  const sizes = Array.from({ length: count }, (_, index) => sizeOf(index)).join()
  useLayoutEffect(() => virtualizer.measure(), [sizes, virtualizer])

  const items = virtualizer.getVirtualItems()
  const total = virtualizer.getTotalSize()
  const [first, last] = [items[0], items.at(-1)]
  return {
    ref: setList,
    items,
    before: first ? Math.max(0, first.start - margin) : 0,
    after: last ? Math.max(0, total - (last.end - margin)) : total,
  }
}
