/**
 * Lists of hundreds of tasks open at once: only the rows that one sees are drawn whole. The others
 * show their title alone, which keeps their place and lets the browser find them.
 */
import { createContext, type ReactNode, type RefCallback, use, useCallback, useState } from "react"

/** About as many as fit on a screen. */
const drawnAtFirst = 24

const Budget = createContext<{ left: number } | null>(null)

/** Outside of it every row is drawn. */
export const LongList = ({ children }: { readonly children: ReactNode }) => {
  const [budget] = useState(() => ({ left: drawnAtFirst }))
  return <Budget value={budget}>{children}</Budget>
}

const drawBy = new WeakMap<Element, () => void>()

const drawSeen = (entries: readonly IntersectionObserverEntry[]) => {
  for (const { isIntersecting, target } of entries) if (isIntersecting) drawBy.get(target)?.()
}

let observer: IntersectionObserver | null = null

const margin = "600px 0px"

const rowObserver = (): IntersectionObserver => {
  // Not every browser looks ahead in boxes that scroll; there a row is drawn as it comes into sight.
  observer ??= new IntersectionObserver(drawSeen, {
    rootMargin: margin,
    scrollMargin: margin,
  } as IntersectionObserverInit)
  return observer
}

/** Whether to draw the row; until then the element in its place gets the reference. */
export const useIsDrawn = (): { isDrawn: boolean; place: RefCallback<Element> } => {
  const budget = use(Budget)
  const [isDrawn, setDrawn] = useState(() => !budget || budget.left-- > 0)
  const place: RefCallback<Element> = useCallback(element => {
    if (!element) return
    drawBy.set(element, () => setDrawn(true))
    rowObserver().observe(element)
    return () => rowObserver().unobserve(element)
  }, [])
  return { isDrawn, place }
}
