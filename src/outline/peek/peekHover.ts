/** Opens previews when the pointer rests on a link, and closes them when it leaves. */
import { useEffect } from "react"
import { wikiEditStore } from "#editor/links/WikiEditCard.tsx"
import { outlineStore } from "#model/store/outlineStore.ts"
import { attributeSelector, elementOf } from "#shared/lib/domAttributes.ts"
import { isComposingKey, onKeyLayer } from "#shared/lib/keyLayers.ts"
import { closestOverlay, isInside, isOverlayOpen, onOutsidePress } from "#shared/lib/overlays.ts"
import {
  closeAllPeeks,
  closePeeksFrom,
  mostPeeks,
  openPeek,
  peekDepthOf,
  peekStore,
} from "./peekState.ts"

const openDelay = 500
/**
 * Gives the pointer time to cross the gap between a link and its preview, as the next real
 * movement cancels the pending close.
 */
const closeDelay = 300

const links = `:is(${attributeSelector("wikiLink")}, ${attributeSelector("blockRef")})`
/**
 * Only links within an outline open previews. Outlines inside a preview count too, which is how
 * previews stack.
 */
const linksInText = `${attributeSelector("outline")} ${links}`

/** How many previews are open up to the one that contains the element. */
const cardsUpTo = (element: Element | null): number => {
  // The attribute holds a depth from 0, so an element in the card at depth 1 gives 2, and one
  // outside of all cards gives 0.
  const card = closestOverlay(element, ["peek"])
  return card ? Number(card.getAttribute("data-peek")) + 1 : 0
}

const { getState } = peekStore

/** Keeps the previews that contain the element, or whose link does. */
const closeTo = (element: Element | null): void => {
  // An open menu belongs to a block in a preview, though it lies outside of it.
  if (isOverlayOpen(["menu", "dialog", "alertdialog"])) return
  // A link keeps the preview it opened: if the source at depth 0 contains the element, this gives
  // 1 and that card stays, even though the element lies in no card.
  const sources = getState().stack.map(({ source }, depth) =>
    source.contains(element) ? depth + 1 : 0,
  )
  closePeeksFrom(Math.max(cardsUpTo(element), ...sources))
}

/**
 * Starts listening and returns the function that undoes it. At most one link waits to open and one
 * close is pending at a time.
 */
const watchPointer = (): (() => void) => {
  let waiting: { readonly link: Element; readonly depth: number; readonly timer: number } | null =
    null
  let closing = 0
  let last: Element | null = null
  let place = ""

  const stopOpening = () => {
    clearTimeout(waiting?.timer)
    waiting = null
  }
  // Called by the timer and by the Meta key. The waiting link is copied first, because
  // `stopOpening` clears it. With nothing waiting, nothing opens.
  const openNow = () => {
    const asked = waiting
    stopOpening()
    if (asked) openPeek(asked.link, asked.depth)
  }
  const onPointer = (event: PointerEvent) => {
    const { clientX, clientY, buttons, pointerType, target, metaKey } = event
    if (buttons || pointerType === "touch") return
    // Scrolling and typing move the page under a resting pointer, which must not open a preview.
    const isSamePlace = place === `${clientX} ${clientY}`
    place = `${clientX} ${clientY}`
    // The same coordinates mean that the page moved, not the pointer. The next `pointermove` is
    // then handled in its place, and its type lets it pass this check. Adding the same listener
    // again has no effect, so repeated scrolling leaves just one.
    if (isSamePlace && event.type === "pointerover") {
      stopOpening()
      document.addEventListener("pointermove", onPointer, { once: true })
      return
    }
    const { open, mode } = wikiEditStore.getState()
    if (open && mode === "edit") return stopOpening()
    clearTimeout(closing)
    last = elementOf(target)
    const link = last?.closest(linksInText)
    if (link) {
      const depth = cardsUpTo(link)
      // A link in the third card has depth 3, which is the limit, so it opens nothing. Nor does a
      // link whose preview is already open.
      if (depth >= mostPeeks || getState().stack[depth]?.source === link) return
      // Moving between elements within one link fires `pointerover` again, which must not restart
      // the delay.
      if (waiting?.link === link) return
      stopOpening()
      waiting = { link, depth, timer: window.setTimeout(openNow, metaKey ? 0 : openDelay) }
      return
    }
    stopOpening()
    // Inside a card, the deeper ones close at once. Outside, closing waits.
    if (cardsUpTo(last)) closeTo(last)
    else if (getState().stack.length) closing = window.setTimeout(() => closeTo(last), closeDelay)
  }
  const onKey = ({ key }: KeyboardEvent) => {
    // Pressing Meta skips the rest of the delay. The other modifiers leave it running, and any
    // other key cancels it.
    if (key === "Meta") openNow()
    else if (key !== "Shift" && key !== "Control" && key !== "Alt") stopOpening()
  }
  const onScroll = ({ target }: Event) => {
    stopOpening()
    if (!isInside(target, ["peek"])) closePeeksFrom(0)
  }
  document.addEventListener("pointerover", onPointer)
  document.addEventListener("pointerdown", stopOpening, true)
  document.addEventListener("keydown", onKey, true)
  // Scroll events of elements don't bubble, so only capturing catches them here.
  document.addEventListener("scroll", onScroll, { capture: true, passive: true })
  return () => {
    stopOpening()
    clearTimeout(closing)
    document.removeEventListener("pointerover", onPointer)
    document.removeEventListener("pointermove", onPointer)
    document.removeEventListener("pointerdown", stopOpening, true)
    document.removeEventListener("keydown", onKey, true)
    document.removeEventListener("scroll", onScroll, true)
  }
}

const closeTopmost = (event: KeyboardEvent): void => {
  const { stack } = getState()
  if (event.key !== "Escape" || event.defaultPrevented || isComposingKey(event)) return
  const { editing, selection } = outlineStore.getState()
  // While the caret or selection is in a preview, Escape is left to other handlers.
  if (!stack.length || peekDepthOf(editing?.pane ?? selection?.pane) >= 0) return
  event.preventDefault()
  closePeeksFrom(stack.length - 1)
}

export const usePeekHover = (): void => {
  useEffect(() => {
    const stop = [
      watchPointer(),
      onKeyLayer("page", closeTopmost, { composing: "pass" }),
      onOutsidePress(closeAllPeeks, {
        event: "pointerdown",
        // Presses in these overlays count as inside, since menus and dialogs opened from a preview
        // lie outside its element.
        inside: target =>
          isInside(target, ["peek", "popper", "menu", "listbox", "dialog", "toolbar"]),
      }),
    ]
    return () => {
      for (const end of stop) end()
    }
  }, [])
}
