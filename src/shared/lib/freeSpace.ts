import { attributeSelector, pageScrollers } from "./domAttributes.ts"

/** Elements that take presses themselves, or look like text fields. */
const controls = [
  "a, button, input, textarea, select, label, summary, img, svg, video, audio, canvas, iframe, nav:not([data-zoom-bar]), td",
  attributeSelector("blockText"),
  attributeSelector("widget"),
  "[contenteditable], [draggable=true], [data-property], [data-bullet], [data-object-view], [data-path-title]",
  ...["button", "link", "checkbox", "tab", "option", "slider", "separator", "combobox"].map(
    role => `[role=${role}]`,
  ),
].join(", ")

export const isFreeSpace = (target: EventTarget | null): boolean =>
  target instanceof Element && !target.closest(controls)

/** The page whose free space was pressed, or null if an element there takes the press itself. */
export const pageOfFreeSpace = (target: EventTarget | null): Element | null =>
  isFreeSpace(target) ? (target as Element).closest(pageScrollers) : null

/** A press between the tabs of the window does nothing, so it leaves the caret where it is. */
export const isBetweenTabs = (target: EventTarget | null): boolean =>
  target instanceof Element &&
  target.closest("[data-tab-strip]") !== null &&
  !target.closest("[data-workspace-tab]")
