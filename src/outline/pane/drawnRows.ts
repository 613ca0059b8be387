/**
 * Long notes are drawn only around the window. Farther away a stretch of rows is an empty box of
 * about their height, so that opening, folding and zooming take as long in a note of any size. A
 * note of ordinary length is drawn whole, only not at once.
 */
import { startTransition } from "react"
import { flushSync } from "react-dom"
import { ancestorsOf } from "#model/blocks/treeReading.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { forgetHeight, rememberHeight } from "./rowSketch.ts"

/** A mounted stretch. */
interface WatchedStretch {
  readonly pane: string
  readonly ids: readonly string[]
  readonly element: Element
  readonly isDrawn: boolean
  readonly draw: () => void
  /** Leaves a box of about the same height. Called again when that can no longer be right. */
  readonly clear: () => void
}

/** Drawn at once, before anyone knows where the window is: somewhat more than fill it. */
const firstRows = (): number => window.innerHeight / 28 + 8
/** Of a note with more rows only those around the window are kept. */
const longNote = 400
/** In pixels from the window: what is nearer is drawn, and what is farther away goes. */
const nearby = 1200
const farAway = 3000
/** Of what can wait, so that no frame is late. */
const stretchesAtOnce = 4
/** Lists within lists, each of them empty until the one around it is drawn. */
const levelsAtOnce = 10

const watched = new Set<WatchedStretch>()

/** Counts anew whenever the page begins to draw. */
let allowed: number | null = null
/** A block that has to be drawn, and the ones that it stands under. */
let wanted: ReadonlySet<string> = new Set()

/** Whether a new stretch is drawn at once. */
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
  /** From the window; not above zero for what can be seen. */
  readonly distance: number
}

/** Empty for what isn't laid out at all. */
const measure = (stretch: WatchedStretch): Measured[] => {
  const { top, bottom, width } = stretch.element.getBoundingClientRect()
  return width ? [{ stretch, distance: Math.max(top - window.innerHeight, -bottom) }] : []
}

/** What must not go: someone writes in it, or it plays, or it was opened by hand. */
const held = "audio, video, iframe, :focus, [data-editing], [data-ref-count][aria-expanded=true]"

const byDistance = (a: Measured, b: Measured): number => a.distance - b.distance

const measureAll = (): Measured[] => [...watched].flatMap(measure).sort(byDistance)

const isEmpty = ({ stretch }: Measured): boolean => !stretch.isDrawn

/** Runs before the page is painted. */
const survey = (): void => {
  cancelAnimationFrame(frame)
  frame = 0
  const stretches = [...watched]
  const isLong = stretches.reduce((rows, { ids }) => rows + ids.length, 0) > longNote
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

/** Sees to it that the row of a block is drawn when the page is next. */
export const drawRow = (pane: string, id: string): void => {
  const tree = resolvePane(outlineStore.getState(), pane)?.tree
  if (!tree) return
  wanted = new Set([id, ...ancestorsOf(tree, id)])
  for (const stretch of watched) {
    // Also one that is still drawn: it may have been told to go, which takes some frames.
    if (stretch.pane === pane && stretch.ids.some(each => wanted.has(each))) stretch.draw()
  }
}

/** Called when rows that aren't drawn were folded or unfolded. */
export const guessHeights = (pane: string): void =>
  startTransition(() => {
    for (const stretch of watched) {
      if (stretch.pane !== pane || stretch.isDrawn) continue
      forgetHeight(stretch.ids)
      stretch.clear()
    }
  })
