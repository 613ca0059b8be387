/** Scrolls while something is dragged to the upper or lower edge of a note. */

/** How far to scroll in the next frame. The step grows towards the edge and beyond it. */
export const edgeScrollStep = (
  y: number,
  top: number,
  bottom: number,
  zone = 56,
  maxStep = 28,
): number => {
  const depth = Math.min(zone, (bottom - top) / 3)
  const stepAt = (distance: number) => Math.round(maxStep * Math.min(1, distance / depth))
  if (y < top + depth) return 0 - stepAt(top + depth - y)
  return y > bottom - depth ? stepAt(y - (bottom - depth)) : 0
}

export interface EdgeScroller {
  /** Must be called whenever the pointer has moved. */
  readonly start: () => void
  readonly stop: () => void
}

/**
 * Scrolls in every frame until the step is 0 or the end is reached. `onScroll` is also called when
 * the user turns the wheel.
 */
export const createEdgeScroller = (
  container: Element | null,
  stepWithin: (container: Element) => number,
  onScroll: () => void,
): EdgeScroller => {
  let frame = 0
  const scroll = () => {
    frame = 0
    const step = container && stepWithin(container)
    if (!step) return
    const before = container.scrollTop
    container.scrollTop += step
    if (container.scrollTop === before) return
    frame = requestAnimationFrame(scroll)
    onScroll()
  }
  return {
    start: () => {
      container?.addEventListener("scroll", onScroll)
      frame ||= requestAnimationFrame(scroll)
    },
    stop: () => {
      container?.removeEventListener("scroll", onScroll)
      cancelAnimationFrame(frame)
      frame = 0
    },
  }
}
