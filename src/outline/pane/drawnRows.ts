/**
 * In long notes only the rows near the window are drawn, and each run of other rows is an empty box
 * of about the same height. So opening, folding and zooming are equally fast in notes of any
 * length. Shorter notes are drawn completely, but step by step.
 */
import { startTransition } from "react"
import { flushSync } from "react-dom"
import { ancestorsOf } from "#model/blocks/treeReading.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { forgetHeight, rememberHeight } from "./rowSketch.ts"

/** A run of rows on the page, drawn or empty. */
interface WatchedStretch {
  readonly pane: string
  readonly ids: readonly string[]
  /**
   * An empty stretch also stands for the rows under its own. If they didn't count, a long note would turn
   * short as soon as some are removed, and be drawn and emptied again without end.
   */
  readonly rows: number
  readonly element: Element
  readonly isDrawn: boolean
  readonly draw: () => void
  /** Replaces the rows by an empty box. Called again to correct the height of the box. */
  readonly clear: () => void
}

/** How many rows are drawn at once when a note opens: a little more than fill the window. */
const firstRows = (): number => window.innerHeight / 28 + 8
/** Notes with more rows than this are only drawn near the window. */
const longNote = 400
/**
 * Distances from the window in pixels: nearer rows are drawn, and those farther away are removed.
 */
const nearby = 1200
const farAway = 3000
/**
 * How many stretches outside of the window are drawn or removed per frame, so that no frame takes
 * too long.
 */
const stretchesAtOnce = 4
/**
 * The rows under a block are drawn only after the block itself; this limits the levels per frame.
 */
const levelsAtOnce = 10

const watched = new Set<WatchedStretch>()

/** How many more rows may be drawn in this turn; null when no drawing is under way. */
let allowed: number | null = null
/** The block that must be drawn, with the blocks above it. */
let wanted: ReadonlySet<string> = new Set()

/** Whether a new stretch may be drawn at once. */
export const mayDraw = (ids: readonly string[]): boolean => {
  if (ids.some(id => wanted.has(id))) return true
  if (allowed === null) {
    allowed = firstRows()
    queueMicrotask(() => {
      allowed = null
    })
  }
  if (allowed <= 0) return false
  allowed -= ids.length
  return true
}

let frame = 0

const surveySoon = (): void => {
  frame ||= requestAnimationFrame(survey)
}

const idsOfElement = new WeakMap<Element, readonly string[]>()

const sizes = new ResizeObserver(entries => {
  for (const { target, contentRect } of entries) {
    const ids = idsOfElement.get(target)
    if (ids && contentRect.width) rememberHeight(ids, contentRect.height)
  }
  surveySoon()
})

export const watchStretch = (stretch: WatchedStretch): (() => void) => {
  const { element, ids, isDrawn } = stretch
  if (!watched.size) document.addEventListener("scroll", survey, { capture: true, passive: true })
  watched.add(stretch)
  idsOfElement.set(element, ids)
  if (isDrawn) sizes.observe(element)
  else surveySoon()
  return () => {
    watched.delete(stretch)
    sizes.unobserve(element)
    if (!watched.size) document.removeEventListener("scroll", survey, { capture: true })
  }
}

interface Measured {
  readonly stretch: WatchedStretch
  /** In pixels from the window; 0 or less if a part of it is visible. */
  readonly distance: number
}

/** Empty if the stretch has no size, because something around it is hidden. */
const measure = (stretch: WatchedStretch): Measured[] => {
  const { top, bottom, width } = stretch.element.getBoundingClientRect()
  return width ? [{ stretch, distance: Math.max(top - window.innerHeight, -bottom) }] : []
}

/**
 * Stretches with these elements aren't removed: something plays there, has the focus, or was opened
 * by the user.
 */
const held = "audio, video, iframe, :focus, [data-editing], [data-ref-count][aria-expanded=true]"

const byDistance = (a: Measured, b: Measured): number => a.distance - b.distance

const measureAll = (): Measured[] => [...watched].flatMap(measure).sort(byDistance)

const isEmpty = ({ stretch }: Measured): boolean => !stretch.isDrawn

/**
 * Draws what has come near the window, and removes what is far away. Runs before the page is
 * painted.
 */
const survey = (): void => {
  cancelAnimationFrame(frame)
  frame = 0
  const stretches = [...watched]
  const isLong = stretches.reduce((sum, { rows }) => sum + rows, 0) > longNote
  if (!isLong && stretches.every(({ isDrawn }) => isDrawn)) return
  let measured = measureAll()
  for (let level = 0; level < levelsAtOnce; level++) {
    const visible = measured.filter(each => isEmpty(each) && each.distance <= 0)
    if (!visible.length) {
      if (level) return
      break
    }
    flushSync(() => {
      for (const { stretch } of visible) stretch.draw()
    })
    measured = measureAll()
  }
  const empty = measured.filter(isEmpty)
  const next = isLong ? empty.filter(({ distance }) => distance < nearby) : empty
  const gone = measured.filter(
    ({ stretch, distance }) =>
      isLong && stretch.isDrawn && distance > farAway && !stretch.element.querySelector(held),
  )
  if (!next.length && !gone.length) return
  startTransition(() => {
    for (const { stretch } of next.slice(0, stretchesAtOnce)) stretch.draw()
    for (const { stretch } of gone.slice(-stretchesAtOnce)) stretch.clear()
  })
}

/** Makes sure that the row of the block is drawn. */
export const drawRow = (pane: string, id: string): void => {
  const tree = resolvePane(outlineStore.getState(), pane)?.tree
  if (!tree) return
  wanted = new Set([id, ...ancestorsOf(tree, id)])
  for (const stretch of watched) {
    // Also for drawn stretches: one may be about to be removed, which takes some frames.
    if (stretch.pane === pane && stretch.ids.some(each => wanted.has(each))) stretch.draw()
  }
}

/** Called when blocks were folded or unfolded in rows that aren't drawn. */
export const guessHeights = (pane: string): void =>
  startTransition(() => {
    for (const stretch of watched) {
      if (stretch.pane !== pane || stretch.isDrawn) continue
      forgetHeight(stretch.ids)
      stretch.clear()
    }
  })
