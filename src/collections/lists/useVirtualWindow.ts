/** A virtualised list inside the page: only the rows near the visible part exist. */
import { useVirtualizer, type VirtualItem } from "@tanstack/react-virtual"
import { type RefCallback, useLayoutEffect, useState } from "react"
import { pageScrollers } from "#shared/lib/domAttributes.ts"

interface VirtualWindowOptions {
  readonly count: number
  readonly sizeOf: (index: number) => number
  readonly keyOf: (index: number) => string
  /** How many rows out of sight exist on either side. */
  readonly overscan?: number
}

interface VirtualWindow {
  /** For the list's element. */
  readonly ref: RefCallback<HTMLElement>
  readonly items: readonly VirtualItem[]
  /** The heights of what is left out above and below. */
  readonly before: number
  readonly after: number
}

/** For an element inside the page that scrolls a list of its own. */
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

  // What stands above the list may change with any render.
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
  // Sizes are those of the rows as they are now, also when a row of another height takes the place.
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
