/** Where the focus goes back to when popups close: each open one remembers what had it before. */
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { keepCaret } from "#model/store/places.ts"

/** What had the focus before a popup opened, and gets it back when the popup closes. */
export interface BeforePopup {
  /** Null when nothing had the focus. */
  readonly element: Element | null
  /** Whether it showed the focus. After a press with a mouse it doesn't, and no popup changes that. */
  readonly focusVisible: boolean
  /** Finds what to focus when `element` is gone, since a choice has put something else in its place. */
  readonly findNext: () => readonly HTMLElement[]
  /** Remembered here, as the editor lets go of the caret as soon as the popup has the focus. */
  readonly caret: CaretSnapshot | null
  readonly address: string
  /** The same for the dialog from which the popup was opened, for when that dialog is gone. */
  readonly under: BeforePopup | null
}

/** The open popups, the topmost last. Each stays here until it has given the focus back. */
type PopupStack = readonly BeforePopup[]

/** What had the focus when a popup was drawn. */
type Opener = "nothing" | "menu" | "dialog" | "page"

const withPopup = (
  popups: PopupStack,
  from: Opener,
  before: Omit<BeforePopup, "under">,
): PopupStack => {
  const top = popups.at(-1)
  // The new popup replaces the top one, which is just closing: a menu whose entry opens a dialog, or a
  // popup that the user has closed. The focus later returns to where the old popup would have put it.
  if (top && (from === "nothing" || from === "menu")) return [...popups, { ...top }]
  // While the page itself has the focus no other popup is open, even if one hasn't reported its end.
  if (from === "page") return [{ ...before, under: null }]
  return [...popups, { ...before, under: (from === "dialog" && top) || null }]
}

let popups: PopupStack = []

export const openPopup = (from: Opener, before: Omit<BeforePopup, "under">): BeforePopup => {
  popups = withPopup(popups, from, before)
  return popups.at(-1)!
}

export const closePopup = (before: BeforePopup | null): void => {
  popups = popups.filter(popup => popup !== before)
}

/** The caret, or where it was until a popup took the focus. */
export const caretUnderPopups = (): CaretSnapshot | null =>
  keepCaret() ?? popups.at(-1)?.caret ?? null
