/**
 * Single keys are commands only for whoever has left the writing on purpose: by Escape, by a press beside
 * the text, or for a screen without a text. Who types on after the field has gone means words, which must
 * not change the theme or delete a block. So those keys do nothing.
 */
import { getRouter } from "#core/navigation/routes/router.ts"
import { isObjectPath } from "#core/navigation/routes/routes.ts"
import { safeSessionStorage, storedText } from "#data/prefs/localValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { findStore } from "#outline/find/findState.ts"
import { isPaneDrawn } from "#outline/selection/rowElements.ts"
import { isSelectedRow } from "#outline/selection/selectedRow.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { editableKinds, isInside, isOverlayOpen, type OverlayName } from "#shared/lib/overlays.ts"

type Hand =
  | "typing"
  /** In a text, but what it did last may have selected blocks, whose keys are commands. */
  | "choosing"
  | "free"

let hand: Hand = "free"
/** The screen that was written on. */
let screen = ""
/** A stray letter came: Enter, blanks and deletions behind it belong to the same words. */
let isAstray = false
/** The last key that was a command. */
let command = ""
/** The one that opened the dialog that was written in: the same key opens the next, as for task after task. */
let opener = ""

const screenNow = (): string => getRouter().state.location.pathname

const isNote = (path: string): boolean => isObjectPath(path) || path.startsWith("/journal")

const isInText = (target: EventTarget | null): boolean => isInside(target, editableKinds)

const beginAs = (next: Hand): void => {
  hand = next
  screen = screenNow()
  isAstray = false
}

const modifiers: ReadonlySet<string> = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"])

const isCombination = ({ ctrlKey, metaKey, altKey, shiftKey, key }: KeyboardEvent): boolean =>
  ctrlKey || metaKey || altKey || (shiftKey && key.startsWith("Arrow"))

/** They look as if one could write in them. */
const cells = "td, [data-property]"
const controls = "a, button, label, [role=checkbox]"

const isDeadCell = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(cells) !== null && !target.closest(controls)

const popups = '[aria-haspopup="menu"], [role="menu"], [role="dialog"]'

/** They leave the caret where it is, or take a line that is being written as it is. */
const isForPopup = ({ target, button }: PointerEvent): boolean =>
  button === 2 || (target instanceof Element && target.closest(popups) !== null)

const onPress = (event: PointerEvent): void => {
  command = ""
  // Whoever chooses from a menu or a dialog in the middle of writing types on afterwards.
  if (hand !== "free" && isForPopup(event)) return
  const { target } = event
  beginAs(isInText(target) ? "choosing" : isDeadCell(target) ? "typing" : "free")
}

let lastField: HTMLElement | null = null

const onFocus = ({ target }: Event): void => {
  if (!isInText(target)) return
  opener = isInside(target, ["dialog"]) ? command : ""
  if (hand === "free") beginAs("choosing")
  // The text of a note knows itself when it is written in.
  lastField = (target as HTMLElement).isContentEditable ? null : (target as HTMLElement)
}

/** What a pressed button does may disable it: the field that it belongs to has the focus again. */
const onClick = ({ target }: Event): void => {
  const button = target instanceof Element ? target.closest("button") : null
  const field = lastField
  if (!field || !button?.closest("section, form, [role=dialog]")?.contains(field)) return
  // Once it is drawn.
  setTimeout(() => {
    const { activeElement, body } = document
    const isNowhere = activeElement === button || activeElement === body
    if (button.disabled && isNowhere) field.focus({ preventScroll: true })
  })
}

const ownKeys: readonly OverlayName[] = [
  "dialog",
  "alertdialog",
  "menu",
  "listbox",
  "formatToolbar",
  "noteVisualization",
]

const areBlocksSelected = (): boolean => {
  const { selection } = outlineStore.getState()
  return selection !== null && isPaneDrawn(selection.pane)
}

const isElsewhere = (): boolean => screen !== screenNow() && !isNote(screenNow())

const isFree = (target: EventTarget | null): boolean =>
  hand === "free" ||
  (hand === "choosing" && areBlocksSelected()) ||
  isElsewhere() ||
  isInside(target, ownKeys) ||
  isOverlayOpen(["dialog", "alertdialog", "menu", "suggest"])

const wordKeys: ReadonlySet<string> = new Set([" ", "Backspace", "Delete"])

const isStray = (event: KeyboardEvent): boolean => {
  const { key, target } = event
  if (isCombination(event) || isFree(target)) return false
  // From nowhere and from a selected line Enter leads back into the text.
  if (key === "Enter") return isAstray && target !== document.body && !isSelectedRow(target)
  if (wordKeys.has(key)) return isAstray
  if (key === opener) return isAstray
  return key.length === 1 || key === "Dead"
}

/** Who looks for something in the middle of writing leaves the search, and not the writing. */
const endsSearch = (target: EventTarget | null): boolean =>
  findStore.getState().restoreFocusBlockId !== null &&
  target instanceof Element &&
  target.closest("[data-note-find-bar]") !== null

const onKey = (event: KeyboardEvent): void => {
  const { key, target } = event
  if (modifiers.has(key)) return
  if (key === "Escape") beginAs(endsSearch(target) ? "typing" : "free")
  else if (isInText(target)) beginAs(isCombination(event) ? "choosing" : "typing")
  else {
    isAstray = isStray(event)
    if (!isAstray) {
      command = isCombination(event) ? "" : key
      return
    }
    event.preventDefault()
    event.stopImmediatePropagation()
  }
}

/** Browsers put away the pages of other tabs, and load them anew under a hand that goes on writing. */
const writingHand = storedText("plenk-os:writing-hand", safeSessionStorage)

const keepHand = (): void => {
  if (document.visibilityState === "hidden") {
    writingHand.write(hand === "free" || isElsewhere() ? null : hand)
  }
}

/** To be called before any other handler of keys that waits for letters. */
export const holdBackStrayKeys = (): (() => void) => {
  // The application starts in the journal for who wants to write, and letters may come before its lines.
  const isInJournal = screenNow() === "/" || screenNow() === "/journal"
  if (writingHand.read() || isInJournal) beginAs("typing")
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  window.addEventListener("pointerdown", onPress, options)
  window.addEventListener("focusin", onFocus, options)
  window.addEventListener("click", onClick, options)
  window.addEventListener("visibilitychange", keepHand, options)
  const endKeys = onKeyLayer("first", onKey, { composing: "pass" })
  return () => {
    listening.abort()
    endKeys()
  }
}
