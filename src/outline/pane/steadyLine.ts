/**
 * What one looks at stays where it is in the window. What comes or goes by itself above the line that is
 * written in, as a card with the first task of the day, scrolls the page instead. What one's own hand
 * changes is shown where it is: then the text stays, or whatever was pressed, and the line may move in it.
 * The browsers' own way of holding a page does nothing at its top, where most days are written.
 */
import { outlineStore } from "#model/store/outlineStore.ts"
import {
  attributeSelector,
  elementOf,
  pageScrollers,
  readAttribute,
} from "#shared/lib/domAttributes.ts"

/** An element of a page, and how things stood when they were last as they are to be. */
interface Held {
  readonly element: Element
  readonly scroller: HTMLElement
  /** From the top of the page's content, so that scrolling changes nothing. */
  place: number
  /** How far the page was scrolled last: the browser scrolls one that gets shorter by itself. */
  scrolled: number
  /** Of the page's content. */
  height: number
}

interface Line {
  /** What holds the editor: a row's text or a cell. */
  readonly host: Held
  readonly outline: Held
  readonly blockId: string | null
}

let line: Line | null = null

/** What was pressed just now, or the part of the page that it stands in. */
let pressed: Held | null = null

/** What stands at the top of the window, where no browser holds that: only Safari doesn't. */
let read: Held | null = null

/** The text was changed here, and the page has not been measured since. */
let isEdited = false

/** Where the next line to be written in is expected, from the top of the window. */
let awaitedTop: number | null = null

const columnOf = (scroller: HTMLElement): HTMLElement => scroller.firstElementChild as HTMLElement

const placeOf = (element: Element, scroller: Element): number =>
  element.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop

const measure = (element: Element, scroller: HTMLElement): Held => ({
  element,
  scroller,
  place: placeOf(element, scroller),
  scrolled: scroller.scrollTop,
  height: columnOf(scroller).clientHeight,
})

const allHeld = (): readonly Held[] =>
  [line?.host, line?.outline, pressed, read].filter(held => held?.element.isConnected) as Held[]

/** From here on everything stays where it is now: whoever moved it meant to. */
export const noteLinePlace = (): void => {
  isEdited = false
  for (const held of allHeld()) Object.assign(held, measure(held.element, held.scroller))
}

const isInSight = ({ scroller, place, scrolled }: Held): boolean =>
  place >= scrolled && place < scrolled + scroller.clientHeight

// Room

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

/** What of the room is out of sight goes, and with the line all of the room above. */
const closeRoom = (scroller: HTMLElement): void => {
  const below = Number.parseFloat(scroller.style.paddingBottom) || 0
  if (below) {
    const used = scroller.scrollTop + scroller.clientHeight - (scroller.scrollHeight - below)
    scroller.style.paddingBottom = used > 0 ? `${Math.min(used, below)}px` : ""
  }
  const above = roomAbove(scroller)
  if (!above) return
  const hidden = Math.min(above, scroller.scrollTop)
  setRoomAbove(scroller, line?.host.scroller === scroller ? above - hidden : 0)
  scroller.scrollTop -= hidden
  noteLinePlace()
}

// Holding

/** Where the browser's own way of holding a page, which holds whatever is at its top, would come in between. */
let heldPages: readonly HTMLElement[] = []

const holdInSight = (): void => {
  const lineInSight = line && isInSight(line.host) ? line.host : null
  const pages = [pressed, lineInSight].flatMap(held => (held ? [held.scroller] : []))
  for (const page of heldPages) if (!pages.includes(page)) page.style.overflowAnchor = ""
  for (const page of pages) page.style.overflowAnchor = "none"
  heldPages = pages
}

/** At its top a page stays at the top. */
const noteReading = ({ target }: Event): void => {
  const scroller = elementOf(target)?.closest<HTMLElement>(pageScrollers)
  if (!scroller || scroller !== target) return
  const { left, top, width } = scroller.getBoundingClientRect()
  const first = scroller.scrollTop ? document.elementFromPoint(left + width / 2, top + 8) : null
  read = first && columnOf(scroller).contains(first) ? measure(first, scroller) : null
  growth.observe(columnOf(scroller))
}

const hold = (held: Held): void => {
  const { element, scroller, scrolled, place } = held
  if (!element.isConnected) return
  const { scrollTop, scrollHeight, clientHeight } = scroller
  // A page ends with its text, however short one makes that, unless it was given room below.
  const endsWithText = isEdited && held !== pressed && !scroller.style.paddingBottom
  const isAtEnd = !endsWithText && scrollTop + clientHeight >= scrollHeight - 1
  const taken = isAtEnd ? Math.max(scrolled - scrollTop, 0) : 0
  const way = placeOf(element, scroller) - place + taken
  if (Math.abs(way) >= 1) scrollOn(scroller, way)
}

const holdAll = (): void => {
  if (pressed) hold(pressed)
  if (line && line.host.scroller !== pressed?.scroller && isInSight(line.host)) {
    hold(isEdited ? line.outline : line.host)
  } else if (read && !pressed && !isEdited) hold(read)
  noteLinePlace()
}

const growth = new ResizeObserver(holdAll)

const follow = (): void => {
  const editor = document.activeElement?.closest(attributeSelector("blockEditor"))
  const host = editor?.parentElement ?? null
  const blockId = readAttribute(editor, "blockEditor")
  // Another page may be drawn into the same elements.
  if (line ? host === line.host.element && blockId === line.blockId : !host) return
  const outline = host?.closest(attributeSelector("outline"))
  const scroller = host?.closest<HTMLElement>(pageScrollers) ?? null
  // The key that leads to another line may change more than that.
  if (line && line.outline.element === outline) {
    isEdited = true
    holdAll()
  }
  if (!host || !outline || !scroller) {
    line = null
    holdInSight()
    return
  }
  // Whatever was pressed has led here.
  pressed = null
  growth.observe(columnOf(scroller))
  line = { host: measure(host, scroller), outline: measure(outline, scroller), blockId }
  const way = awaitedTop === null ? 0 : host.getBoundingClientRect().top - awaitedTop
  awaitedTop = null
  // A button is a little higher than a line.
  if (Math.abs(way) > 16) {
    scrollOn(scroller, way)
    noteLinePlace()
  }
  holdInSight()
}

/** What was pressed gives way to the line that is written in next. */
export const awaitLineAt = (button: Element): void => {
  awaitedTop = button.getBoundingClientRect().top
}

/** Another page begins without the room that the last one was given. */
export const forgetRoom = (scroller: HTMLElement): void => {
  awaitedTop = null
  pressed = null
  setRoomAbove(scroller, 0)
  scroller.style.paddingBottom = ""
  // Where one enters the line itself, it is on both pages, and its place on the last one says nothing.
  if (line?.host.scroller === scroller) line = null
}

// Presses

/** By then what a press does is done; what comes later comes by itself. */
const pressMs = 1000

/** The largest part that is not the whole page: a card, the properties or a text. */
const partAround = (target: Element, column: Element): Element => {
  let part = target
  for (let around = target; around !== column; around = around.parentElement!) {
    if (around.parentElement!.childElementCount > 1) part = around
  }
  return part
}

let pressEnd: ReturnType<typeof setTimeout> | undefined

const endPress = (): void => {
  clearTimeout(pressEnd)
  pressed = null
  holdInSight()
}

const notePress = ({ target }: Event): void => {
  endPress()
  const element = elementOf(target)
  const scroller = element?.closest<HTMLElement>(pageScrollers)
  if (!element || !scroller) return
  const column = columnOf(scroller)
  if (!column.contains(element)) return
  growth.observe(column)
  // What folds is often pressed again.
  const fold = element.closest("[aria-expanded]")
  pressed = measure(fold ?? partAround(element, column), scroller)
  holdInSight()
  pressEnd = setTimeout(endPress, pressMs)
}

/** Answers the function that stops watching. */
export const keepLineSteady = (): (() => void) => {
  const listening = new AbortController()
  const options = { signal: listening.signal, passive: true, capture: true }
  document.addEventListener("selectionchange", follow, options)
  document.addEventListener("focusin", follow, options)
  document.addEventListener("pointerdown", notePress, options)
  document.addEventListener("keydown", endPress, options)
  const endEdits = outlineStore.subscribe(({ trees }, previous, source) => {
    if (trees === previous.trees || source === "database" || isEdited) return
    isEdited = true
    // By then the text is drawn as it is now.
    requestAnimationFrame(holdAll)
  })
  const onScroll = () => {
    for (const held of allHeld()) {
      const { scroller, height } = held
      // Else the page may have got shorter, and `growth` is about to hear of it.
      if (columnOf(scroller).clientHeight === height) held.scrolled = scroller.scrollTop
    }
    holdInSight()
  }
  document.addEventListener("scroll", onScroll, options)
  const closeRooms = () => document.querySelectorAll<HTMLElement>(pageScrollers).forEach(closeRoom)
  document.addEventListener("scrollend", closeRooms, options)
  if (!CSS.supports("overflow-anchor: none")) {
    document.addEventListener("scroll", noteReading, options)
  }
  // Not before a press is over, or it would meet something else.
  for (const end of ["click", "keyup"]) {
    document.addEventListener(end, () => line || closeRooms(), { ...options, capture: false })
  }
  return () => {
    listening.abort()
    endEdits()
    growth.disconnect()
    clearTimeout(pressEnd)
    line = null
    pressed = null
  }
}
