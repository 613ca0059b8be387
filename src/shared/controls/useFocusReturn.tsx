import { type MouseEvent, type RefObject, useRef, useState } from "react"
import { type BeforePopup, currentHand, tellHand } from "#model/store/hand.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { type CaretSnapshot, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting } from "#model/store/outlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { useClosingByBack } from "./closeByBack.ts"
import { focusFirst, rememberPlace } from "./focusPlace.ts"

/** Its note was merged into the one that is shown now, with the line that was written in. */
const isTakenAlong = ({ editing }: CaretSnapshot, address: string): boolean => {
  if (!editing) return false
  const pane = resolvePane(outlineStore.getState(), editing.pane)
  if (!pane?.tree.blocks.has(editing.id) || address.includes(pane.objectId)) return false
  return location.hash.includes(pane.objectId)
}

/** Null when nothing is left of what was there. */
const wayBack = (before: BeforePopup | null): (() => void) | null => {
  if (!before) return null
  const { element, findNext, caret, address, under } = before
  if (element?.isConnected && element instanceof HTMLElement)
    return () => element.focus({ preventScroll: true })
  const isHere = caret && (address === location.hash || isTakenAlong(caret, address))
  // Selected lines leave the focus to a control, and stay selected out of sight.
  const next = isHere && caret.editing ? [] : findNext()
  if (next.length) return () => focusFirst(next)
  return isHere ? () => resumeWriting(caret) : wayBack(under)
}

/** Drawn with the popup's first drawing, before anything in it takes the focus. */
const FocusMemory = ({ into }: { into: RefObject<BeforePopup | null> }) => {
  useState(() => {
    const { activeElement, body } = document
    const element = activeElement === body ? null : activeElement
    const around = (["menu", "dialog"] as const).find(name => isInside(element, [name]))
    tellHand({
      type: "popup",
      from: element ? (around ?? "page") : "nothing",
      element,
      findNext: element ? rememberPlace(element) : () => [],
      caret: captureCaret(outlineStore.getState()),
      address: location.hash,
    })
    into.current = currentHand().popups.at(-1)!
  })
  useClosingByBack()
  return null
}

/**
 * Where the focus goes when a popup closes. Radix knows only the popup's trigger: a dialog that a
 * key opened would leave the caret nowhere, and a menu entry that starts editing would lose it again.
 * Without `toButton` a button that was only pressed to open the popup stays without the focus.
 */
export const useFocusReturn = (own?: (event: Event) => void, toButton = true) => {
  const before = useRef<BeforePopup | null>(null)
  return {
    /** Stands inside the popup's content. */
    memory: <FocusMemory into={before} />,
    onCloseAutoFocus: (event: Event): void => {
      tellHand({ type: "popupGone", before: before.current })
      own?.(event)
      if (event.defaultPrevented) return
      const { activeElement, body } = document
      const taken = activeElement !== null && activeElement !== body
      const goBack = wayBack(before.current)
      const line = document.querySelector<HTMLElement>(attributeSelector("selectionHead"))
      if (toButton && !taken && !goBack && !line) return
      event.preventDefault()
      if (taken) return
      goBack?.()
      // It may be another one than before, or drawn anew.
      if (document.activeElement === body) line?.focus({ preventScroll: true })
    },
  }
}

/** For a field that takes the focus as it appears, and goes once it is left by a key. */
export const useWayBack = () => {
  const before = useRef<BeforePopup | null>(null)
  return {
    memory: <FocusMemory into={before} />,
    /** Once the field is gone. */
    goBack: (): void => {
      tellHand({ type: "popupGone", before: before.current })
      if (document.activeElement !== document.body || !before.current) return
      // A name that is edited where it stands is drawn anew by then, and its focus would open the field again.
      wayBack({ ...before.current, findNext: () => [] })?.()
    },
  }
}

/** For `onMouseDown` of a button that leaves the caret where it is. */
export const keepFocus = (event: MouseEvent): void => event.preventDefault()

/**
 * For the button of a popup: whoever writes gets the caret back when the popup closes, also by a
 * second press of the button.
 */
export const keepCaretOnPress = (event: MouseEvent): void => {
  const isOpen = event.currentTarget.getAttribute("aria-expanded") === "true"
  if (isOpen || outlineStore.getState().editing) event.preventDefault()
}
