/** What takes a pressed key, depending on what has the focus. */
import { editableKinds, isInside, isOverlayOpen, type OverlayName } from "./overlays.ts"

type KeyOwner =
  /** Keys are typed text. */
  | "text"
  /** A dialog, menu or toolbar above the page has keys of its own. */
  | "popup"
  /** A graph or mind map, which keys move about in. */
  | "map"
  | "page"

const popups: readonly OverlayName[] = [
  "dialog",
  "alertdialog",
  "menu",
  "listbox",
  "formatToolbar",
  "editorPopup",
  "themeEditor",
  "inert",
]

export const isInText = (target: EventTarget | null): boolean => isInside(target, editableKinds)

/** Whether the element lies above the page. A text keeps its caret while the focus is there. */
export const isInPopup = (target: EventTarget | null): boolean => isInside(target, popups)

export const keyOwner = (target: EventTarget | null): KeyOwner => {
  if (isInText(target)) return "text"
  if (isInPopup(target)) return "popup"
  return isInside(target, ["noteVisualization"]) ? "map" : "page"
}

/** Whether the page gets the key, as no text and no popup takes it. */
export const isForPage = (target: EventTarget | null): boolean =>
  ["map", "page"].includes(keyOwner(target))

/** Whether a popup is open. It gets all keys, even if the focus is elsewhere. */
export const isPopupOpen = (): boolean =>
  isOverlayOpen(["dialog", "alertdialog", "menu", "suggest"])
