/** Whose a pressed key is, by what has the focus. */
import { editableKinds, isInside, isOverlayOpen } from "./overlays.ts"

type KeyOwner =
  /** There it is text. */
  | "text"
  /** What lies above the page has keys of its own. */
  | "popup"
  /** So has a picture of notes that one moves about in. */
  | "map"
  | "page"

/** Typed keys are text there. */
export const isInText = (target: EventTarget | null): boolean => isInside(target, editableKinds)

export const keyOwner = (target: EventTarget | null): KeyOwner => {
  if (isInText(target)) return "text"
  const popups = ["dialog", "alertdialog", "menu", "listbox", "formatToolbar", "inert"] as const
  if (isInside(target, popups)) return "popup"
  return isInside(target, ["noteVisualization"]) ? "map" : "page"
}

/** Nothing on the page takes the key before the page does. */
export const isForPage = (target: EventTarget | null): boolean =>
  ["map", "page"].includes(keyOwner(target))

/** Keys are for it, wherever the focus is. */
export const isPopupOpen = (): boolean =>
  isOverlayOpen(["dialog", "alertdialog", "menu", "suggest"])
