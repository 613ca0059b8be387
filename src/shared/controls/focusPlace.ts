/**
 * When what has the focus goes away, such as a dialog, a menu or a deleted row, the next key goes where one was
 * before: into the text with the caret, or to the control, or to what has taken the control's place.
 */
import { resumeWriting } from "#model/store/outlineStore.ts"
import { attributeSelector, pageScrollers } from "#shared/lib/domAttributes.ts"
import { isInText } from "#shared/lib/keyOwner.ts"

const controls =
  ':is(a[href], button, input, textarea, [tabindex="0"]):not(:disabled, [tabindex="-1"], [inert] *)'

interface FocusPlace {
  readonly element: HTMLElement
  /** Whether it showed the focus. After a press with a mouse it doesn't, and no popup changes that. */
  readonly focusVisible: boolean
  readonly page: string
  /** The elements around it, each with the place of the next one in it. */
  readonly around: readonly { readonly parent: Element; readonly at: number }[]
}

/** Without the query, which only changes how the page looks. */
const shownPage = (): string => location.hash.split("?")[0]!

const placeOf = (element: HTMLElement): FocusPlace => {
  const around: { parent: Element; at: number }[] = []
  for (let child: Element = element; child.parentElement?.matches("body *"); ) {
    const parent: Element = child.parentElement
    around.push({ parent, at: [...parent.children].indexOf(child) })
    child = parent
  }
  return {
    element,
    focusVisible: element.matches(":focus-visible"),
    page: shownPage(),
    around,
  }
}

/** The controls that stand now where the element was, and those behind them. */
const controlsInPlace = ({ around }: FocusPlace): readonly HTMLElement[] => {
  const lowest = around.findIndex(({ parent }) => parent.isConnected)
  if (lowest < 0) return []
  let now = around[lowest]!.parent
  for (const { at } of around.slice(0, lowest + 1).reverse()) {
    now = now.children[at] ?? now.lastElementChild ?? now
  }
  const inside = [...now.querySelectorAll<HTMLElement>(controls)]
  return now.matches(controls) ? [now as HTMLElement, ...inside] : inside
}

/**
 * The last place in the page, and in each dialog or menu above it; null once the user has left it, as by Escape. The
 * topmost is the last one.
 */
const places = new Map<Element, FocusPlace | null>()

const layerOf = (element: Element): Element => element.closest("body > *") ?? element

const isFree = (): boolean => document.activeElement === document.body

/** Lets the Tab key go on from the top of the page, without focusing anything. */
export const focusPageTop = (scroller: HTMLElement): void => {
  scroller.tabIndex = -1
  scroller.focus({ preventScroll: true })
  scroller.removeAttribute("tabindex")
  scroller.blur()
}

const goTo = (place: FocusPlace): void => {
  const { element, focusVisible, page, around } = place
  const focus = (control: HTMLElement) => control.focus({ preventScroll: true, focusVisible })
  if (element.isConnected) {
    if (page === shownPage()) focus(element)
    return
  }
  // Whoever uses a mouse or was typing looks for nothing there.
  if (!focusVisible || isInText(element) || !element.matches(controls)) return
  if (page === shownPage() && !element.matches("a")) {
    for (const control of controlsInPlace(place)) if (isFree()) focus(control)
    return
  }
  const scroller = around.find(({ parent }) => parent.matches(pageScrollers))?.parent
  if (scroller?.isConnected) focusPageTop(scroller as HTMLElement)
}

/** Gives the keys to the text with the caret, or to the selected lines. */
const goToText = (): void => {
  resumeWriting()
  const field = document.querySelector<HTMLElement>(attributeSelector("selectionField"))
  if (isFree()) field?.focus({ preventScroll: true })
}

/** Called when the focus may have gone away. */
const look = (): void => {
  if (!isFree()) return
  const layers = [...places.keys()]
  const closed = layers.filter(layer => !layer.isConnected)
  for (const layer of closed) places.delete(layer)
  // An open dialog keeps the keys from what lies below it.
  const top = layers.findLast(layer => layer.isConnected)
  if (!top) return
  const place = places.get(top)
  places.set(top, null)
  if (!closed.length && (!place || place.element.isConnected)) return
  if (top.id === "root") goToText()
  if (place && isFree()) goTo(place)
}

const remember = (target: EventTarget | null): void => {
  if (!(target instanceof HTMLElement)) return
  const layer = layerOf(target)
  for (const known of places.keys()) if (known === layer || !known.isConnected) places.delete(known)
  places.set(layer, placeOf(target))
}

/** Returns the function that ends this. */
export const keepFocusPlace = (): (() => void) => {
  const listening = new AbortController()
  const { signal } = listening
  remember(document.activeElement)
  window.addEventListener("focusin", ({ target }) => remember(target), { signal })
  const onLeave = ({ relatedTarget }: FocusEvent) => relatedTarget || queueMicrotask(look)
  window.addEventListener("focusout", onLeave, { signal })
  // Only Chromium tells that an element has lost the focus with its place in the page.
  const watching = new MutationObserver(look)
  watching.observe(document.body, { childList: true, subtree: true })
  return () => {
    listening.abort()
    watching.disconnect()
  }
}

/** For `onCloseAutoFocus` of popups: Radix would give the focus to the popup's button instead. */
export const focusIsBack = (own?: (event: Event) => void) => (event: Event) => {
  own?.(event)
  event.preventDefault()
}
