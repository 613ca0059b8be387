/**
 * Draws only the visible rows of long lists. The others show just their title, which keeps their place
 * and lets the browser's search find them.
 */
import { createContext, type ReactNode, type RefCallback, use, useCallback, useState } from "react"

/** About as many rows as fit on a screen. */
const drawnAtFirst = 24

const Budget = createContext<{ remaining: number } | null>(null)

/** Wrap a list in this. Outside of it, every row is drawn at once. */
export const LongList = ({ children }: { readonly children: ReactNode }) => {
  const [budget] = useState(() => ({ remaining: drawnAtFirst }))
  return <Budget value={budget}>{children}</Budget>
}

const drawBy = new WeakMap<Element, () => void>()

const drawSeen = (entries: readonly IntersectionObserverEntry[]) => {
  for (const { isIntersecting, target } of entries) if (isIntersecting) drawBy.get(target)?.()
}

let observer: IntersectionObserver | null = null

const margin = "600px 0px"

const rowObserver = (): IntersectionObserver => {
  // Not every browser looks ahead inside boxes that scroll. There, rows are
  // drawn as they come into view.
  observer ??= new IntersectionObserver(drawSeen, {
    rootMargin: margin,
    scrollMargin: margin,
  } as IntersectionObserverInit)
  return observer
}

/** Whether to draw the row. Until then, the element in its place needs the `place` reference. */
export const useIsDrawn = (): { isDrawn: boolean; place: RefCallback<Element> } => {
  const budget = use(Budget)
  const [isDrawn, setDrawn] = useState(() => !budget || budget.remaining-- > 0)
  const place: RefCallback<Element> = useCallback(element => {
    if (!element) return
    drawBy.set(element, () => setDrawn(true))
    rowObserver().observe(element)
    return () => rowObserver().unobserve(element)
  }, [])
  return { isDrawn, place }
}
