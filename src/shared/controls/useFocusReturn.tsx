import { type MouseEvent, type RefObject, useRef, useState } from "react"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { type CaretSnapshot, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting } from "#model/store/outlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { focusFirst, rememberPlace } from "./focusPlace.ts"

interface Before {
  readonly element: Element | null
  /** For when a choice has taken the place of the button that asked for it. */
  readonly findNext: () => readonly HTMLElement[]
  /** The text gives up the editor as soon as the popup has the focus. */
  readonly caret: CaretSnapshot | null
  readonly address: string
  /** Of the dialog that gave way to this one. */
  readonly under: Before | null
}

/** Of the popup that was drawn last, until it has given the focus back. */
let last: Before | null = null

/** For a choice in a popup that goes on where one was writing. */
export const caretUnderPopup = (): CaretSnapshot | null => last?.caret ?? null

/** The button that was pressed last, which has taken the focus before its popup comes, and who had it. */
let press: { readonly button: Element; readonly caret: CaretSnapshot | null } | null = null

const notePress = ({ target }: Event): void => {
  const button = target instanceof Element ? target.closest("button") : null
  press = button && { button, caret: captureCaret(outlineStore.getState()) }
}
const endPress = () => {
  press = null
}
globalThis.document?.addEventListener("mousedown", notePress, { capture: true })
globalThis.document?.addEventListener("keydown", endPress, { capture: true })

const lookAround = (): Before => {
  const { activeElement, body } = document
  // Whoever pressed the button in the middle of writing goes on there, and not at the button.
  const isPressed = activeElement === body || activeElement === press?.button
  const left = isPressed && press?.caret?.editing ? press.caret : null
  const element = left ? null : activeElement
  return {
    element,
    findNext: element ? rememberPlace(element) : () => [],
    caret: left ?? captureCaret(outlineStore.getState()),
    address: location.hash,
    under: isInside(element, ["dialog"]) ? last : null,
  }
}

/** Its note was merged into the one that is shown now, with the line that was written in. */
const isTakenAlong = ({ editing }: CaretSnapshot, address: string): boolean => {
  if (!editing) return false
  const pane = resolvePane(outlineStore.getState(), editing.pane)
  if (!pane?.tree.blocks.has(editing.id) || address.includes(pane.objectId)) return false
  return location.hash.includes(pane.objectId)
}

/** Null when nothing is left of what was there. */
const wayBack = (before: Before | null): (() => void) | null => {
  if (!before) return null
  const { element, findNext, caret, address, under } = before
  const isThere = element !== document.body && element?.isConnected
  if (isThere && element instanceof HTMLElement) return () => element.focus({ preventScroll: true })
  const isHere = caret && (address === location.hash || isTakenAlong(caret, address))
  // Selected lines leave the focus to a control, and stay selected out of sight.
  const next = isHere && caret.editing ? [] : findNext()
  if (next.length) return () => focusFirst(next)
  return isHere ? () => resumeWriting(caret) : wayBack(under)
}

/** Drawn with the popup's first drawing, before anything in it takes the focus. */
const FocusMemory = ({ into }: { into: RefObject<Before | null> }) => {
  useState(() => {
    const { activeElement, body } = document
    // A menu goes when one of its entries opens a dialog, and a quick hand opens the next popup before
    // the last one is quite gone: this one gives back what that has taken.
    const isInstead = activeElement === body || isInside(activeElement, ["menu"])
    last = isInstead && last ? { ...last } : lookAround()
    into.current = last
  })
  return null
}

/**
 * Where the focus goes when a popup closes. Radix knows only the popup's trigger: a dialog that a
 * key opened would leave the caret nowhere, and a menu entry that starts editing would lose it again.
 * Without `toButton` a button that was only pressed to open the popup stays without the focus.
 */
export const useFocusReturn = (own?: (event: Event) => void, toButton = true) => {
  const before = useRef<Before | null>(null)
  return {
    /** Stands inside the popup's content. */
    memory: <FocusMemory into={before} />,
    onCloseAutoFocus: (event: Event): void => {
      if (last === before.current) last = null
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
