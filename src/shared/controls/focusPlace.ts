/**
 * Where the focus goes when the control that had it is replaced or gone: to what stands in its place now.
 * Nowhere, it would leave whoever has no mouse at the head of the page, and the next keys to the notes.
 */
import { announce } from "#shared/lib/announce.ts"
import { attributeSelector, pageScrollers } from "#shared/lib/domAttributes.ts"

const controls =
  ':is(a[href], button, input, textarea, [tabindex="0"]):not(:disabled, [tabindex="-1"], [inert] *)'

/** What lies beyond it has nothing to do with the control. */
const regions = '[role="dialog"], [role="alertdialog"], [role="menu"], main, aside, nav, header'

const controlsIn = (region: Element): HTMLElement[] => [
  ...region.querySelectorAll<HTMLElement>(controls),
]

/** Whoever uses a mouse presses what they see: only the nearest place has anything to do with it. */
const regionOf = (element: Element): Element | null => {
  if (element.matches(":focus-visible")) return element.closest(regions)
  const { parentElement } = element
  // All of the page is no place.
  return parentElement?.matches("body *") ? parentElement : null
}

/** What unfolds something may give its place to another one, which folds it again. */
const toggle = "[aria-expanded]:not([aria-haspopup])"

const isThere = (control: Element): boolean => control.isConnected

/** Answers how to find, later on, what has taken the place of the control, and what follows that. */
export const rememberPlace = (element: Element): (() => readonly HTMLElement[]) => {
  const region = regionOf(element)
  const order = region ? controlsIn(region) : []
  const index = order.indexOf(element as HTMLElement)
  const isNewToggle = (control: HTMLElement) => control.matches(toggle) && !order.includes(control)
  return () => {
    if (index < 0 || !region?.isConnected) return []
    const now = controlsIn(region)
    const before = order.slice(0, index).findLastIndex(isThere)
    const after = order.slice(index).find(isThere)
    // Those beside it may have been replaced, too.
    const same = now.indexOf(order[before]!) + index - before
    const end = after ? now.indexOf(after) : now.length
    const next = now.slice(Math.min(same, end))
    const back = element.matches(toggle) && now.slice(0, end).findLast(isNewToggle)
    return back ? [back] : next.length ? next : now.slice(-1)
  }
}

/** Some may be out of sight, and take no focus. */
export const focusFirst = (found: readonly HTMLElement[]): void => {
  for (const control of found) {
    control.focus({ preventScroll: true })
    if (document.activeElement === control) return
  }
}

/** Long enough for what has to ask the server. */
const patience = 10_000
const pause = 50

/** Nothing has the focus there, but Tab goes on from its head. */
export const startPage = (scroller: HTMLElement): void => {
  scroller.tabIndex = -1
  scroller.focus({ preventScroll: true })
  scroller.removeAttribute("tabindex")
  scroller.blur()
  if (scroller.matches(attributeSelector("scroll"))) announce(document.title)
}

/** Follows a control that was pressed by a key, and what takes its place, until the focus is elsewhere. */
const follow = (element: HTMLElement, until = performance.now() + patience): (() => void) => {
  const findNext = rememberPlace(element)
  const scroller = element.closest<HTMLElement>(pageScrollers)
  const region = element.closest(regions)
  const address = location.hash
  let wasDisabled = false
  const look = () => {
    const { activeElement, body } = document
    // A dialog takes the focus itself when the control that had it is gone.
    const isLost = activeElement === body || activeElement?.contains(region)
    if ((activeElement !== element && !isLost) || performance.now() > until) return
    if (!element.isConnected) {
      const isNewPage = element.matches("a") || location.hash !== address
      if (isNewPage) {
        if (scroller?.isConnected) startPage(scroller)
        return
      }
      focusFirst(findNext())
      const next = document.activeElement
      if (next?.matches("body :focus-visible")) stop = follow(next as HTMLElement, until)
      return
    }
    const isDisabled = element.matches(":disabled")
    if (wasDisabled && !isDisabled) element.focus({ preventScroll: true })
    wasDisabled = isDisabled
    timer = setTimeout(look, pause)
  }
  let timer = setTimeout(look, pause)
  let stop = () => clearTimeout(timer)
  return () => stop()
}

/**
 * What a control does may take it away, or disable it for a while. Only for presses by a key: whoever has a
 * mouse goes on with that.
 */
export const keepPlaceOfKeys = (): (() => void) => {
  let end = () => {}
  const onClick = ({ detail, isTrusted }: MouseEvent) => {
    const { activeElement } = document
    const isByKey = isTrusted && !detail && activeElement?.matches("body :focus-visible")
    if (isByKey) end = follow(activeElement as HTMLElement)
  }
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  for (const type of ["keydown", "pointerdown"]) window.addEventListener(type, () => end(), options)
  window.addEventListener("click", onClick, options)
  return () => {
    end()
    listening.abort()
  }
}
