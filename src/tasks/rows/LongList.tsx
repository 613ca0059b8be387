/**
 * Draws only the visible parts of long lists. The others are only sketched, which keeps their place.
 */
import {
  type CSSProperties,
  createContext,
  type ReactNode,
  type RefCallback,
  use,
  useCallback,
  useDeferredValue,
  useState,
} from "react"
import "./taskRows.css"

const rowHeight = 34
/** The height of what stands above the list on the tasks page. */
const heightAbove = 184

const rowsOnScreen = () => Math.ceil((innerHeight - heightAbove) / rowHeight)

const Budget = createContext<{ remaining: number } | null>(null)

/** Wrap a list in this. Outside of it, every row is drawn at once. */
export const LongList = ({ children }: { readonly children: ReactNode }) => {
  const [budget] = useState(() => ({ remaining: rowsOnScreen() }))
  return <Budget value={budget}>{children}</Budget>
}

/**
 * The rows that are shown first: at most so many, and no more than fit on the screen. The others follow a
 * moment later, so that a long list opens at once.
 */
export const useFirstRows = <Row,>(
  rows: readonly Row[],
  most = Number.POSITIVE_INFINITY,
): readonly Row[] => {
  const budget = use(Budget)
  const [first] = useState(() => Math.min(most, Math.max(0, budget?.remaining ?? most)))
  const isWhole = useDeferredValue(true, false)
  return isWhole ? rows : rows.slice(0, first)
}

/** The head of a group takes the room of a row, if it is shown. */
export const useHeadRoom = (isShown: boolean): void => {
  const budget = use(Budget)
  useState(() => budget && isShown && budget.remaining--)
}

interface LongRowsProps<Row> {
  readonly rows: readonly Row[]
  readonly most?: number
  readonly children: (row: Row) => ReactNode
}

export const LongRows = <Row,>({ rows, most, children }: LongRowsProps<Row>) => {
  const shown = useFirstRows(rows, most)
  const later = rows.length - shown.length
  return (
    <>
      {shown.map(children)}
      {later > 0 && (
        <div aria-hidden className="later-rows" style={{ "--rows": later } as CSSProperties} />
      )}
    </>
  )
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

export const useIsInLongList = (): boolean => use(Budget) !== null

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
