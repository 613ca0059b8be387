/**
 * The line that is written in stays where it is in the window. What comes or goes above it, as a card
 * with the first task of the day, scrolls the page instead.
 */
import { attributeSelector, pageScrollers, readAttribute } from "#shared/lib/domAttributes.ts"

interface WrittenLine {
  /** What holds the editor: a row's text or a cell. */
  readonly host: Element
  readonly outline: Element
  readonly blockId: string | null
  readonly scroller: HTMLElement
}

/** How things stood when they were last as they are to be. */
interface Places {
  /** From the top of the page's content, so that scrolling changes nothing. */
  place: number
  outlinePlace: number
  /** How far the page was scrolled last: the browser scrolls one that gets shorter by itself. */
  scrolled: number
  /** Of the page's content. */
  width: number
  height: number
}

type Line = WrittenLine & Places

let line: Line | null = null

/** Where the next line to be written in is expected, from the top of the window. */
let awaitedTop: number | null = null

const columnOf = (scroller: HTMLElement): HTMLElement => scroller.firstElementChild as HTMLElement

const placeOf = (host: Element, scroller: Element): number =>
  host.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop

const measure = ({ host, outline, scroller }: WrittenLine): Places => ({
  place: placeOf(host, scroller),
  outlinePlace: placeOf(outline, scroller),
  scrolled: scroller.scrollTop,
  width: columnOf(scroller).clientWidth,
  height: columnOf(scroller).clientHeight,
})

const isInSight = ({ scroller, place, scrolled }: Line): boolean =>
  place >= scrolled && place < scrolled + scroller.clientHeight

const roomAbove = (scroller: HTMLElement): number =>
  Number.parseFloat(columnOf(scroller)?.style.marginTop) || 0

const setRoomAbove = (scroller: HTMLElement, height: number): void => {
  columnOf(scroller).style.marginTop = height > 0 ? `${height}px` : ""
}

/** A short page gets the room below that it lacks for scrolling, and one at its top the room above. */
const scrollOn = (scroller: HTMLElement, way: number): void => {
  const above = roomAbove(scroller)
  const wanted = scroller.scrollTop - above + way
  if (wanted < 0) {
    setRoomAbove(scroller, -wanted)
    scroller.scrollTop = 0
    return
  }
  setRoomAbove(scroller, 0)
  const height = Math.ceil(wanted + scroller.clientHeight)
  if (height > scroller.scrollHeight) {
    scroller.style.paddingBottom = `${height - columnOf(scroller).clientHeight}px`
  }
  scroller.scrollTop = wanted
}

/** What of the room above is out of sight goes, and with the line all of it. */
const closeRoomAbove = (scroller: HTMLElement): void => {
  const above = roomAbove(scroller)
  if (!above) return
  const hidden = Math.min(above, scroller.scrollTop)
  setRoomAbove(scroller, line?.scroller === scroller ? above - hidden : 0)
  scroller.scrollTop -= hidden
  noteLinePlace()
}

/** The browser's own way of holding a page holds whatever is at its top, and would come in between. */
const holdInSight = (current: Line): void => {
  current.scroller.style.overflowAnchor = isInSight(current) ? "none" : ""
}

const holdLine = (): void => {
  if (!line?.host.isConnected) return
  const { host, scroller, scrolled } = line
  const { scrollTop, scrollHeight, clientHeight } = scroller
  const isAtEnd = scrollTop + clientHeight >= scrollHeight - 1
  const taken = isAtEnd ? Math.max(scrolled - scrollTop, 0) : 0
  const way = placeOf(host, scroller) - line.place + taken
  if (isInSight(line) && Math.abs(way) >= 1) scrollOn(scroller, way)
  noteLinePlace()
}

const growth = new ResizeObserver(holdLine)

/**
 * Whoever moves the line within its outline by a key means to, but not what the same key changes above
 * the outline, nor that lines wrap anew beside a panel.
 */
const holdAfterKey = (): void => {
  if (!line?.host.isConnected) return
  const { place, outlinePlace, width } = measure(line)
  if (width === line.width) {
    // A page ends with its text, however short that gets, unless it was given room below.
    const isAsBefore = Math.abs(outlinePlace - line.outlinePlace) < 1
    if (isAsBefore && !line.scroller.style.paddingBottom) {
      noteLinePlace()
      return
    }
    line.place = line.outlinePlace + place - outlinePlace
  }
  holdLine()
}

/** From here on the line stays where it is now: whoever moved it meant to. */
export const noteLinePlace = (): void => {
  if (line?.host.isConnected) Object.assign(line, measure(line))
}

const follow = (): void => {
  const editor = document.activeElement?.closest(attributeSelector("blockEditor"))
  const host = editor?.parentElement ?? null
  const blockId = readAttribute(editor, "blockEditor")
  // Another page may be drawn into the same elements.
  if (line ? host === line.host && blockId === line.blockId : !host) return
  const outline = host?.closest(attributeSelector("outline"))
  const scroller = host?.closest<HTMLElement>(pageScrollers) ?? null
  // The key that leads to another line may change more than that.
  if (line?.outline === outline) holdAfterKey()
  if (line && line.scroller !== scroller) {
    growth.disconnect()
    line.scroller.style.overflowAnchor = ""
  }
  if (!host || !outline || !scroller) {
    line = null
    return
  }
  if (line?.scroller !== scroller) growth.observe(scroller.firstElementChild!)
  const next = { host, outline, blockId, scroller }
  line = { ...next, ...measure(next) }
  const way = awaitedTop === null ? 0 : host.getBoundingClientRect().top - awaitedTop
  awaitedTop = null
  // A button is a little higher than a line.
  if (Math.abs(way) > 16) {
    scrollOn(scroller, way)
    noteLinePlace()
  }
  holdInSight(line)
}

/** What was pressed gives way to the line that is written in next. */
export const awaitLineAt = (pressed: Element): void => {
  awaitedTop = pressed.getBoundingClientRect().top
}

/** Another page begins without the room that the last one was given. */
export const forgetRoom = (scroller: HTMLElement): void => {
  awaitedTop = null
  setRoomAbove(scroller, 0)
  scroller.style.paddingBottom = ""
  // Where one enters the line itself, it is on both pages, and its place on the last one says nothing.
  if (line?.scroller === scroller) line = null
}

/** Answers the function that stops watching. */
export const keepLineSteady = (): (() => void) => {
  const listening = new AbortController()
  const options = { signal: listening.signal, passive: true, capture: true }
  document.addEventListener("selectionchange", follow, options)
  document.addEventListener("focusin", follow, options)
  // By then a line that was moved by the key stands in its new place.
  document.addEventListener("keydown", () => requestAnimationFrame(holdAfterKey), options)
  const onScroll = () => {
    if (!line) return
    const { scroller, height } = line
    // Else the page may have got shorter, and `growth` is about to hear of it.
    if (columnOf(scroller).clientHeight === height) line.scrolled = scroller.scrollTop
    holdInSight(line)
  }
  document.addEventListener("scroll", onScroll, options)
  const closeRooms = () =>
    document.querySelectorAll<HTMLElement>(pageScrollers).forEach(closeRoomAbove)
  document.addEventListener("scrollend", closeRooms, options)
  // Not before a press is over, or it would meet something else.
  for (const end of ["click", "keyup"]) {
    document.addEventListener(end, () => line || closeRooms(), { ...options, capture: false })
  }
  return () => {
    listening.abort()
    growth.disconnect()
    line = null
  }
}
