/**
 * The line that is written in stays where it is in the window. What comes or goes above it, as a card
 * with the first task of the day, scrolls the page instead.
 */
import { attributeSelector, readAttribute } from "#shared/lib/domAttributes.ts"

const scrollers = `${attributeSelector("scroll")}, ${attributeSelector("panelScroll")}`

interface Line {
  /** What holds the editor: a row's text or a cell. */
  readonly host: Element
  readonly blockId: string | null
  readonly scroller: HTMLElement
  /** From the top of the page's content, so that scrolling changes nothing. */
  place: number
}

let line: Line | null = null

/** Where the next line to be written in is expected, from the top of the window. */
let awaitedTop: number | null = null

const placeOf = (host: Element, scroller: Element): number =>
  host.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop

const isInSight = ({ scroller, place }: Line): boolean =>
  place >= scroller.scrollTop && place < scroller.scrollTop + scroller.clientHeight

/** A short page gets the room below that it lacks for scrolling. */
const scrollOn = (scroller: HTMLElement, way: number): void => {
  const wanted = scroller.scrollTop + way
  const height = Math.ceil(wanted + scroller.clientHeight)
  if (height > scroller.scrollHeight) {
    scroller.style.paddingBottom = `${height - scroller.firstElementChild!.clientHeight}px`
  }
  scroller.scrollTop = wanted
}

/** The browser's own way of holding a page holds whatever is at its top, and would come in between. */
const holdInSight = (current: Line): void => {
  current.scroller.style.overflowAnchor = isInSight(current) ? "none" : ""
}

const growth = new ResizeObserver(() => {
  if (!line?.host.isConnected) return
  const place = placeOf(line.host, line.scroller)
  const way = place - line.place
  const wasInSight = isInSight(line)
  line.place = place
  if (wasInSight && Math.abs(way) >= 1) scrollOn(line.scroller, way)
})

/** From here on the line stays where it is now: whoever moved it meant to. */
export const noteLinePlace = (): void => {
  if (line?.host.isConnected) line.place = placeOf(line.host, line.scroller)
}

const follow = (): void => {
  const editor = document.activeElement?.closest(attributeSelector("blockEditor"))
  const host = editor?.parentElement ?? null
  const blockId = readAttribute(editor, "blockEditor")
  // Another page may be drawn into the same elements.
  if (line ? host === line.host && blockId === line.blockId : !host) return
  const scroller = host?.closest<HTMLElement>(scrollers) ?? null
  if (line && line.scroller !== scroller) {
    growth.disconnect()
    line.scroller.style.overflowAnchor = ""
  }
  if (!host || !scroller) {
    line = null
    return
  }
  if (line?.scroller !== scroller) growth.observe(scroller.firstElementChild!)
  line = { host, blockId, scroller, place: placeOf(host, scroller) }
  const way = awaitedTop === null ? 0 : host.getBoundingClientRect().top - awaitedTop
  awaitedTop = null
  // A button is a little higher than a line.
  if (Math.abs(way) > 16) scrollOn(scroller, way)
  holdInSight(line)
}

/** What was pressed gives way to the line that is written in next. */
export const awaitLineAt = (pressed: Element): void => {
  awaitedTop = pressed.getBoundingClientRect().top
}

/** Another page begins without the room that the last one was given. */
export const forgetRoom = (scroller: HTMLElement): void => {
  awaitedTop = null
  scroller.style.paddingBottom = ""
}

/** Answers the function that stops watching. */
export const keepLineSteady = (): (() => void) => {
  const listening = new AbortController()
  const options = { signal: listening.signal, passive: true, capture: true }
  document.addEventListener("selectionchange", follow, options)
  document.addEventListener("focusin", follow, options)
  // By then a line that was moved by a key stands in its new place.
  document.addEventListener("keydown", () => requestAnimationFrame(noteLinePlace), options)
  document.addEventListener("scroll", () => line && holdInSight(line), options)
  return () => {
    listening.abort()
    growth.disconnect()
    line = null
  }
}
