import { panelStore } from "#core/navigation/tabs/panel.ts"
import { zenStore } from "#core/navigation/tabs/zen.ts"
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { resumeWriting } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { keepPresentPlaces } from "#outline/pane/steadyLine.ts"
import { attributeSelector, pageScrollers } from "#shared/lib/domAttributes.ts"
import { coveredByKeyboard, isPhoneWeb } from "#shared/lib/platform.ts"

/** The row that was last kept in place on each page. */
const held = new WeakMap<Element, Element>()

/**
 * The row to keep in place: the row with the caret, else the first visible one. A page that is
 * scrolled to its top stays there.
 */
const rowToHold = (scroller: Element): Element | undefined => {
  const { top, bottom } = scroller.getBoundingClientRect()
  const rows = [...scroller.querySelectorAll(attributeSelector("blockRow"))].filter(row => {
    const start = row.getBoundingClientRect().top
    return start >= top && start < bottom
  })
  const written = rows.find(row => row.contains(document.activeElement))
  if (written || !scroller.scrollTop) return written
  // The same row as the last time if it is visible, or the page would move a little at every
  // change.
  return rows.find(row => row === held.get(scroller)) ?? rows[0]
}

interface Place {
  readonly row: Element
  /** Measured from the top of the window, since in zen mode the bar above the page disappears. */
  readonly top: number
}

const placeIn = (scroller: Element): Place | null => {
  const row = rowToHold(scroller)
  return row ? { row, top: row.getBoundingClientRect().top } : null
}

const moveBack = (scroller: Element, { row, top }: Place): void => {
  held.set(scroller, row)
  // In the next frame the new layout is computed, but not painted yet.
  requestAnimationFrame(() => {
    if (row.isConnected) {
      const { top: now, height } = row.getBoundingClientRect()
      const page = scroller.getBoundingClientRect()
      // A phone that is turned sideways may be too low for the row's old position.
      const lowest = Math.max(page.bottom - coveredByKeyboard() - height, page.top)
      scroller.scrollTop += now - Math.min(top, lowest)
    }
    keepPresentPlaces()
  })
}

const holdInZen = (): (() => void) =>
  zenStore.subscribe(() => {
    for (const scroller of document.querySelectorAll(pageScrollers)) {
      const place = placeIn(scroller)
      if (place) moveBack(scroller, place)
    }
  })

/** After this pause scrolling is over. */
const restMs = 200

/**
 * When the resize event arrives, the lines are already wrapped differently. So the places of the
 * rows are measured before, after every scrolling.
 */
const holdOnTurn = (): (() => void) => {
  const places = new Map<Element, Place | null>()
  const listening = new AbortController()
  const { signal } = listening
  let width = innerWidth
  let rest: ReturnType<typeof setTimeout> | undefined
  const remember = () => {
    places.clear()
    for (const scroller of document.querySelectorAll(pageScrollers)) {
      places.set(scroller, placeIn(scroller))
    }
  }
  const measureSoon = () => {
    clearTimeout(rest)
    rest = setTimeout(remember, restMs)
  }
  const turn = () => {
    if (innerWidth === width) return
    width = innerWidth
    for (const [scroller, place] of places) if (place) moveBack(scroller, place)
    measureSoon()
  }
  document.addEventListener("scroll", measureSoon, { capture: true, passive: true, signal })
  addEventListener("resize", turn, { signal })
  return () => {
    clearTimeout(rest)
    listening.abort()
  }
}

/**
 * When a page gets wider or narrower, by zen mode or by turning a phone, its lines wrap
 * differently. This keeps the row that the user looks at at the same height. Returns a function
 * that ends it.
 */
export const holdRowsInSight = (): (() => void) => {
  const stops = [holdInZen(), holdOnTurn()]
  return () => {
    for (const stop of stops) stop()
  }
}

// The caret

/**
 * In a narrow window the panel covers the text, which then loses the caret. When the panel is
 * closed, the caret returns. Returns a function that ends this.
 */
export const keepCaretUnderPanel = (): (() => void) => {
  let covered: { readonly caret: CaretSnapshot | null; readonly address: string } | null = null
  return panelStore.subscribe(({ open }, previous) => {
    if (open === previous.open || !isPhoneWeb()) return
    const before = covered
    covered = open ? { caret: keepCaret(), address: location.hash } : null
    if (open || !before) return
    // In the next frame the text is visible again and can get the focus.
    requestAnimationFrame(() => {
      if (location.hash === before.address) resumeWriting(before.caret)
    })
  })
}
