/**
 * Keeps the line that the user looks at in its place in the window. When something above it appears
 * or disappears by itself, such as the card for a day's first task, the page scrolls instead. When
 * the user's own edit or press changes the page, the outline or the pressed element stays where it
 * is, and the line may move. Browsers have a similar mechanism, but not for a page at its top,
 * where most days are written.
 */
import { outlineStore } from "#model/store/outlineStore.ts"
import {
  attributeSelector,
  elementOf,
  pageScrollers,
  readAttribute,
} from "#shared/lib/domAttributes.ts"

/** An element that is kept in its place, and how it was last measured. */
interface Held {
  readonly element: Element
  readonly scroller: HTMLElement
  /** The distance from the top of the page's content, which scrolling doesn't change. */
  place: number
  /** The last scroll position. The browser changes it by itself when a page gets shorter. */
  scrolled: number
  /** The height of the page's content. */
  height: number
}

interface Line {
  /** The row's text or the cell that contains the editor. */
  readonly host: Held
  readonly outline: Held
  readonly blockId: string | null
}

let line: Line | null = null

/** The element that was just pressed, or the part of the page around it. */
let pressed: Held | null = null

/**
 * The element at the top of the window, while the user only reads. Only needed in Safari, as other
 * browsers keep it in place themselves.
 */
let read: Held | null = null

/** Whether the user has edited the text since the page was last measured. */
let isEdited = false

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

/** Takes the present places as the right ones, for instance after the user has scrolled. */
export const keepPresentPlaces = (): void => {
  isEdited = false
  for (const held of allHeld()) Object.assign(held, measure(held.element, held.scroller))
}

const isInSight = ({ scroller, place, scrolled }: Held): boolean =>
  place >= scrolled && place < scrolled + scroller.clientHeight

// Extra space, where a page can't scroll far enough

const roomAbove = (scroller: HTMLElement): number =>
  Number.parseFloat(columnOf(scroller)?.style.marginTop) || 0

const setRoomAbove = (scroller: HTMLElement, height: number): void => {
  columnOf(scroller).style.marginTop = height > 0 ? `${height}px` : ""
}

/**
 * Scrolls by the given distance. A page that is too short for that gets extra space below, and one
 * that is at its top gets some above.
 */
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

/**
 * Removes extra space that isn't visible. Once the line is no longer edited, all space above goes.
 */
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
  keepPresentPlaces()
}

// Holding

/**
 * Pages in which the browser's own mechanism is switched off, since it would keep another element
 * in place.
 */
let heldPages: readonly HTMLElement[] = []

const holdInSight = (): void => {
  const lineInSight = line && isInSight(line.host) ? line.host : null
  const pages = [pressed, lineInSight].flatMap(held => (held ? [held.scroller] : []))
  for (const page of heldPages) if (!pages.includes(page)) page.style.overflowAnchor = ""
  for (const page of pages) page.style.overflowAnchor = "none"
  heldPages = pages
}

/**
 * Finds the element at the top of the window. A page that is scrolled to its top has none, and
 * stays there.
 */
const rememberTopElement = ({ target }: Event): void => {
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
  // When an edit shortens a page that is scrolled to its end, it still ends with its text, unless
  // it has extra space below.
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
  keepPresentPlaces()
}

const growth = new ResizeObserver(holdAll)

/**
 * The outermost part of the page that has siblings, such as a card, the properties or a text. `column` is
 * the whole page.
 */
const partAround = (target: Element, column: Element): Element => {
  let part = target
  for (let around = target; around !== column; around = around.parentElement!) {
    if (around.parentElement!.childElementCount > 1) part = around
  }
  return part
}

/**
 * Watches what can move the element. One part of the page may grow by as much as another one shrinks, so the
 * height of the page doesn't say it.
 */
const watchAround = (element: Element, scroller: HTMLElement): void => {
  const column = columnOf(scroller)
  growth.observe(column)
  for (const part of partAround(element, column).parentElement!.children) growth.observe(part)
}

const follow = (): void => {
  const editor = document.activeElement?.closest(attributeSelector("blockEditor"))
  // Not the editor's own element, which moves from line to line.
  const host = editor?.parentElement?.parentElement ?? null
  const blockId = readAttribute(editor, "blockEditor")
  // The block is compared too, since another page may use the same elements.
  if (line ? host === line.host.element && blockId === line.blockId : !host) return
  const outline = host?.closest(attributeSelector("outline"))
  const scroller = host?.closest<HTMLElement>(pageScrollers) ?? null
  // The key that leads to another line may also have changed the text.
  if (line && line.outline.element === outline) {
    isEdited = true
    holdAll()
  }
  if (!host || !outline || !scroller) {
    line = null
    holdInSight()
    return
  }
  // The press has led to this line, which takes its place.
  pressed = null
  watchAround(host, scroller)
  line = { host: measure(host, scroller), outline: measure(outline, scroller), blockId }
  holdInSight()
}

/** Called when the page shows another note, which begins without extra space. */
export const forgetRoom = (scroller: HTMLElement): void => {
  pressed = null
  setRoomAbove(scroller, 0)
  scroller.style.paddingBottom = ""
  // A title that is edited in both notes has the same element, and its old place means nothing now.
  if (line?.host.scroller === scroller) line = null
}

// Presses

/** After this time, changes count as having happened by themselves and not because of the press. */
const pressMs = 1000

let pressEnd: ReturnType<typeof setTimeout> | undefined

const endPress = (): void => {
  clearTimeout(pressEnd)
  pressed = null
  holdInSight()
}

const rememberPress = ({ target }: Event): void => {
  endPress()
  const element = elementOf(target)
  const scroller = element?.closest<HTMLElement>(pageScrollers)
  if (!element || !scroller) return
  const column = columnOf(scroller)
  // A graph fills its page, which doesn't scroll.
  if (!column.contains(element) || getComputedStyle(scroller).overflowY === "hidden") return
  watchAround(element, scroller)
  // For an element that folds, the button itself stays in place, since it is often pressed again.
  const fold = element.closest("[aria-expanded]")
  pressed = measure(fold ?? partAround(element, column), scroller)
  holdInSight()
  pressEnd = setTimeout(endPress, pressMs)
}

/** Begins to watch the page, and returns a function that ends this. */
export const keepLineSteady = (): (() => void) => {
  const listening = new AbortController()
  const options = { signal: listening.signal, passive: true, capture: true }
  document.addEventListener("selectionchange", follow, options)
  document.addEventListener("focusin", follow, options)
  document.addEventListener("pointerdown", rememberPress, options)
  document.addEventListener("keydown", endPress, options)
  const endEdits = outlineStore.subscribe(({ trees }, previous, source) => {
    if (trees === previous.trees || source === "database" || isEdited) return
    isEdited = true
    // In the next frame the edited text is drawn.
    requestAnimationFrame(holdAll)
  })
  const onScroll = () => {
    for (const held of allHeld()) {
      const { scroller, height } = held
      // If the height has changed, `growth` will handle it and needs the old scroll position.
      if (columnOf(scroller).clientHeight === height) held.scrolled = scroller.scrollTop
    }
    holdInSight()
  }
  document.addEventListener("scroll", onScroll, options)
  const closeRooms = () => document.querySelectorAll<HTMLElement>(pageScrollers).forEach(closeRoom)
  document.addEventListener("scrollend", closeRooms, options)
  if (!CSS.supports("overflow-anchor: none")) {
    document.addEventListener("scroll", rememberTopElement, options)
  }
  // Only when a press is over, or its end would be on another element.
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
