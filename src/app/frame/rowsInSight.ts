import { panelStore } from "#core/navigation/tabs/panel.ts"
import { zenStore } from "#core/navigation/tabs/zen.ts"
import { caretOfHand } from "#model/store/hand.ts"
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { resumeWriting } from "#model/store/outlineStore.ts"
import { noteLinePlace } from "#outline/pane/steadyLine.ts"
import { attributeSelector, pageScrollers } from "#shared/lib/domAttributes.ts"
import { coveredByKeyboard, isPhoneWeb } from "#shared/lib/platform.ts"

/** The rows that last stayed where they were. */
const held = new WeakMap<Element, Element>()

/** The row that is written in, else the first to be read. At its top a page stays at the top. */
const rowToHold = (scroller: Element): Element | undefined => {
  const { top, bottom } = scroller.getBoundingClientRect()
  const rows = [...scroller.querySelectorAll(attributeSelector("blockRow"))].filter(row => {
    const start = row.getBoundingClientRect().top
    return start >= top && start < bottom
  })
  const written = rows.find(row => row.contains(document.activeElement))
  if (written || !scroller.scrollTop) return written
  // The same one on the way back, or the page would creep on with every turn.
  return rows.find(row => row === held.get(scroller)) ?? rows[0]
}

interface Place {
  readonly row: Element
  /** Below the top of the window: in zen mode the bar above the page goes. */
  readonly top: number
}

const placeIn = (scroller: Element): Place | null => {
  const row = rowToHold(scroller)
  return row ? { row, top: row.getBoundingClientRect().top } : null
}

const moveBack = (scroller: Element, { row, top }: Place): void => {
  held.set(scroller, row)
  // By then the page is drawn anew, but not yet painted.
  requestAnimationFrame(() => {
    if (row.isConnected) {
      const { top: now, height } = row.getBoundingClientRect()
      const page = scroller.getBoundingClientRect()
      // A phone on its side is less high than the row may have stood.
      const lowest = Math.max(page.bottom - coveredByKeyboard() - height, page.top)
      scroller.scrollTop += now - Math.min(top, lowest)
    }
    noteLinePlace()
  })
}

const holdInZen = (): (() => void) =>
  zenStore.subscribe(() => {
    for (const scroller of document.querySelectorAll(pageScrollers)) {
      const place = placeIn(scroller)
      if (place) moveBack(scroller, place)
    }
  })

/** Scrolling is over then. */
const restMs = 200

/** By the time that one hears of it the lines are wrapped anew, so their places are kept before. */
const holdOnTurn = (): (() => void) => {
  const places = new Map<Element, Place | null>()
  const listening = new AbortController()
  const { signal } = listening
  let width = innerWidth
  let rest: ReturnType<typeof setTimeout> | undefined
  const note = () => {
    places.clear()
    for (const scroller of document.querySelectorAll(pageScrollers)) {
      places.set(scroller, placeIn(scroller))
    }
  }
  const noteSoon = () => {
    clearTimeout(rest)
    rest = setTimeout(note, restMs)
  }
  const turn = () => {
    if (innerWidth === width) return
    width = innerWidth
    for (const [scroller, place] of places) if (place) moveBack(scroller, place)
    noteSoon()
  }
  document.addEventListener("scroll", noteSoon, { capture: true, passive: true, signal })
  addEventListener("resize", turn, { signal })
  return () => {
    clearTimeout(rest)
    listening.abort()
  }
}

/**
 * In a page that gets wider or narrower, by zen mode or because a phone is turned, the lines wrap anew.
 * The row that the user looks at stays at its height. Answers the function that stops watching.
 */
export const holdRowsInSight = (): (() => void) => {
  const stops = [holdInZen(), holdOnTurn()]
  return () => {
    for (const stop of stops) stop()
  }
}

// The caret

/**
 * In a narrow window the panel hides the text and takes the caret from it. Whoever closes the panel
 * goes on writing. Answers the function that stops watching.
 */
export const keepCaretUnderPanel = (): (() => void) => {
  let left: { readonly caret: CaretSnapshot | null; readonly address: string } | null = null
  return panelStore.subscribe(({ open }, previous) => {
    if (open === previous.open || !isPhoneWeb()) return
    const before = left
    left = open ? { caret: caretOfHand(), address: location.hash } : null
    if (open || !before) return
    // By then the text is shown again and can have the focus.
    requestAnimationFrame(() => {
      if (location.hash === before.address) resumeWriting(before.caret)
    })
  })
}
