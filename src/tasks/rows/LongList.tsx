/**
 * Draws only the visible parts of long lists and wide boards. The others are only sketched, which keeps
 * their place.
 */
import { createContext, type ReactNode, type RefCallback, use, useCallback, useState } from "react"

/** About as many rows as fit on a screen. */
const rowsOnScreen = 24

const Budget = createContext<{ remaining: number } | null>(null)

interface LongListProps {
  /** How many parts are drawn at once. */
  readonly first?: number
  readonly children: ReactNode
}

/** Wrap a list in this. Outside of it, every row is drawn at once. */
export const LongList = ({ first = rowsOnScreen, children }: LongListProps) => {
  const [budget] = useState(() => ({ remaining: first }))
  return <Budget value={budget}>{children}</Budget>
}

const drawBy = new WeakMap<Element, () => void>()

const drawSeen = (entries: readonly IntersectionObserverEntry[]) => {
  for (const { isIntersecting, target } of entries) if (isIntersecting) drawBy.get(target)?.()
}

let observer: IntersectionObserver | null = null

const margin = "600px"

const rowObserver = (): IntersectionObserver => {
  // Not every browser looks ahead inside boxes that scroll. There, rows are
  // drawn as they come into view.
  observer ??= new IntersectionObserver(drawSeen, {
    rootMargin: margin,
    scrollMargin: margin,
  } as IntersectionObserverInit)
  return observer
}

/** Whether to draw this part of the list. Until then, the element in its place needs the `place` reference. */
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
