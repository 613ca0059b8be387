/**
 * Finds a new place for the focus when the control that had it is removed or replaced.
 * Without one, people who use the keyboard would start again at the top of the page, and
 * their keys would go to the notes.
 */
import { pageScrollers } from "#shared/lib/domAttributes.ts"

const controls =
  ':is(a[href], button, input, textarea, [tabindex="0"]):not(:disabled, [tabindex="-1"], [inert] *)'

/** The parts of a page. The focus stays in the part where the control was. */
const regions = '[role="dialog"], [role="alertdialog"], [role="menu"], main, aside, nav, header'

const controlsIn = (region: Element): HTMLElement[] => [
  ...region.querySelectorAll<HTMLElement>(controls),
]

/**
 * The part of the page in which to look. After a press with a mouse, only the element
 * around the control counts.
 */
const regionOf = (element: Element): Element | null => {
  if (element.matches(":focus-visible")) return element.closest(regions)
  const { parentElement } = element
  // The whole page is too much to look through.
  return parentElement?.matches("body *") ? parentElement : null
}

/** A control that opens or closes a section. Each of the two may replace the other. */
const toggle = "[aria-expanded]:not([aria-haspopup])"

const isThere = (control: Element): boolean => control.isConnected

/**
 * Returns a function that finds later which controls have taken the element's place,
 * followed by those after it.
 */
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
    // The controls between these two may have been replaced as well.
    const same = now.indexOf(order[before]!) + index - before
    const end = after ? now.indexOf(after) : now.length
    const next = now.slice(Math.min(same, end))
    const back = element.matches(toggle) && now.slice(0, end).findLast(isNewToggle)
    return back ? [back] : next.length ? next : now.slice(-1)
  }
}

/** Focuses the first control that takes the focus. Hidden ones don't. */
export const focusFirst = (found: readonly HTMLElement[], options?: FocusOptions): void => {
  for (const control of found) {
    control.focus({ preventScroll: true, ...options })
    if (document.activeElement === control) return
  }
}

/** Long enough for an action that asks the server. */
const patience = 10_000
const pause = 50

/** Lets the Tab key go on from the top of the page, without focusing anything. */
export const focusPageTop = (scroller: HTMLElement): void => {
  scroller.tabIndex = -1
  scroller.focus({ preventScroll: true })
  scroller.removeAttribute("tabindex")
  scroller.blur()
}

/**
 * Keeps the focus on a control that was pressed by a key, or on what replaces
 * it, until the user moves it.
 */
const follow = (element: HTMLElement, until = performance.now() + patience): (() => void) => {
  const findNext = rememberPlace(element)
  const scroller = element.closest<HTMLElement>(pageScrollers)
  const region = element.closest(regions)
  const address = location.hash
  let wasDisabled = false
  const look = () => {
    const { activeElement, body } = document
    // A dialog takes the focus itself when its focused control is gone.
    const isLost = activeElement === body || activeElement?.contains(region)
    if ((activeElement !== element && !isLost) || performance.now() > until) return
    if (!element.isConnected) {
      const isNewPage = element.matches("a") || location.hash !== address
      if (isNewPage) {
        if (scroller?.isConnected) focusPageTop(scroller)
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
 * Keeps the place of the focus when the action of a control removes or disables that control. Only for
 * presses by a key: a mouse needs no focus to go on.
 */
export const followKeyboardFocus = (): (() => void) => {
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
