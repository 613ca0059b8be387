import { type RefObject, useLayoutEffect, useRef, useState } from "react"
import { type CaretSnapshot, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { isInText, keyOwner } from "#shared/lib/keyOwner.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { useClosingByBack } from "./closeByBack.ts"
import { focusFirst, rememberPlace } from "./focusPlace.ts"
import { type BeforePopup, closePopup, openPopup } from "./popupStack.ts"

/**
 * Whether the note with the caret was merged into the one that is shown now,
 * together with the caret's line.
 */
const isTakenAlong = ({ editing }: CaretSnapshot, address: string): boolean => {
  if (!editing) return false
  const pane = resolvePane(outlineStore.getState(), editing.pane)
  if (!pane?.tree.blocks.has(editing.id) || address.includes(pane.objectId)) return false
  return location.hash.includes(pane.objectId)
}

/** How to give the focus back. Null when nothing that had it is there any more. */
const wayBack = (before: BeforePopup | null): (() => void) | null => {
  if (!before) return null
  const { element, focusVisible, findNext, caret, address, under } = before
  if (element?.isConnected && element instanceof HTMLElement)
    return () => element.focus({ preventScroll: true, focusVisible })
  const isHere = caret && (address === location.hash || isTakenAlong(caret, address))
  // Whoever has opened the popup from a control goes on there, also beside a caret or selected lines.
  const next = isInText(element) ? [] : findNext()
  if (next.length) return () => focusFirst(next, { focusVisible })
  return isHere ? () => resumeWriting(caret) : wayBack(under)
}

/** The button whose press opens a popup just now. Some browsers and menus don't give it the focus. */
const pressedButton = (): HTMLElement | null => {
  const { event } = window
  const isPress = event instanceof MouseEvent && event.target instanceof Element
  return isPress ? (event.target as Element).closest<HTMLElement>("button, [role=button]") : null
}

/** Whether a key opens a popup just now. A button answers to a key with a click that has no count. */
const isByKey = (): boolean => {
  const { event } = window
  return event instanceof KeyboardEvent || (event?.type === "click" && !(event as UIEvent).detail)
}

interface FocusMemoryProps {
  readonly into: RefObject<BeforePopup | null>
  readonly button?: RefObject<HTMLElement | null>
  readonly onGone?: () => void
}

/** Remembers the focus as the popup is drawn, before anything in the popup takes it. */
const FocusMemory = ({ into, button, onGone }: FocusMemoryProps) => {
  useState(() => {
    if (button) button.current = pressedButton()
    const { activeElement, body } = document
    const element = activeElement === body ? null : activeElement
    const around = (["menu", "dialog"] as const).find(name => isInside(element, [name]))
    into.current = openPopup(element ? (around ?? "page") : "nothing", {
      element,
      focusVisible: !element || element.matches(":focus-visible") || isByKey(),
      findNext: element ? rememberPlace(element) : () => [],
      caret: keepCaret(),
      address: location.hash,
    })
  })
  useClosingByBack()
  const gone = useRef(onGone)
  gone.current = onGone
  // A later effect would lose a key that is pressed before it.
  useLayoutEffect(
    () => () => {
      // A press beside the popup is about to move the focus itself.
      if (window.event?.type !== "pointerdown") queueMicrotask(() => gone.current?.())
    },
    [],
  )
  return null
}

const isFocusTaken = (): boolean => {
  const { activeElement, body } = document
  return activeElement !== null && activeElement !== body
}

/**
 * Gives the focus back when a popup closes. Radix only knows the popup's trigger, and would lose the
 * caret of a text from which a key has opened a dialog. Without `toButton`, a button that was pressed
 * with a mouse doesn't get the focus.
 */
export const useFocusReturn = (own?: (event: Event) => void, toButton = true) => {
  const before = useRef<BeforePopup | null>(null)
  const button = useRef<HTMLElement>(null)
  const given = useRef<Event | null>(null)
  const giveBack = (event: Event): void => {
    closePopup(before.current)
    own?.(event)
    if (event.defaultPrevented) return
    const taken = isFocusTaken()
    const goBack = wayBack(before.current)
    const line = document.querySelector<HTMLElement>(attributeSelector("selectionField"))
    if (toButton && !taken && !goBack && !line) {
      if (!button.current?.isConnected) return
      event.preventDefault()
      // Radix would show the focus there, and with it the button's hint.
      button.current.focus({ preventScroll: true, focusVisible: false })
      // Tab goes on from there, but a blank scrolls the page instead of pressing the button again.
      if (keyOwner(button.current) === "page") button.current.blur()
      return
    }
    event.preventDefault()
    if (taken) return
    goBack?.()
    // Another line may be selected by now, or the same one was drawn anew.
    if (!isFocusTaken()) line?.focus({ preventScroll: true })
  }
  /**
   * Radix gives the focus back only in a later task, and letters that are typed before that would
   * be lost.
   */
  const giveBackAtOnce = (): void => {
    given.current = new Event("popupgone", { cancelable: true })
    giveBack(given.current)
  }
  return {
    /** To be drawn inside the popup. */
    memory: <FocusMemory into={before} button={button} onGone={giveBackAtOnce} />,
    onCloseAutoFocus: (event: Event): void => {
      const { current } = given
      given.current = null
      if (!current) giveBack(event)
      else if (current.defaultPrevented || isFocusTaken()) event.preventDefault()
    },
  }
}

/** For a field that takes the focus as soon as it appears, and goes away when a key ends it. */
export const useWayBack = () => {
  const before = useRef<BeforePopup | null>(null)
  return {
    memory: <FocusMemory into={before} />,
    /** To be called once the field is gone, or has lost the focus. */
    goBack: (field: Element): void => {
      closePopup(before.current)
      if (document.activeElement !== document.body || !before.current) return
      // An open dialog lets the focus go nowhere else, and would give it to the field again.
      const dialog = field.closest<HTMLElement>('[data-slot="dialog-content"]')
      if (dialog) {
        dialog.focus({ preventScroll: true })
        return
      }
      // When a name is edited in its place, its new element would open the field
      // again if it got the focus.
      wayBack({ ...before.current, findNext: () => [] })?.()
    },
  }
}

const focusable =
  'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex="0"], [contenteditable="true"]'

/** A popup that begins with buttons gets the focus itself, since a ring around the first would look chosen. */
export const skipButtons = (event: Event): void => {
  const popup = event.currentTarget
  if (event.defaultPrevented || !(popup instanceof HTMLElement)) return
  // A list has keys of its own, and a row of choices is a group.
  if (!popup.querySelector(focusable)?.matches("a, button, [role$=group]")) return
  event.preventDefault()
  popup.focus({ preventScroll: true })
}

/** For `onOpenAutoFocus` of a popup whose first button should have the focus if a key has opened it. */
export const skipButtonsAfterPress = (own?: (event: Event) => void) => (event: Event) => {
  own?.(event)
  if (!isByKey()) skipButtons(event)
}
