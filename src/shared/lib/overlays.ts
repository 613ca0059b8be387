/** What may lie above or around the outline; keys and presses are decided by these names. */
const overlaySelectors = {
  // One that is fading away is closed: the next key is for what lies below it.
  dialog: '[role="dialog"]:not([data-state="closed"])',
  alertdialog: '[role="alertdialog"]:not([data-state="closed"])',
  menu: '[role="menu"]:not([data-state="closed"])',
  listbox: '[role="listbox"]',
  tablist: '[role="tablist"]',
  toolbar: '[role="toolbar"]',
  findBar: "[data-note-find-bar]",
  /** The properties of a note with their values. */
  properties: "[data-meta]",
  /** Notes as a table, a board and so on, with what sorts and filters them. */
  objectView: "[data-object-view]",
  /** The editor's suggestion menus. */
  suggest: "[data-suggest]",
  formatToolbar: "[data-format-toolbar]",
  editorPopup: "[data-editor-popup]",
  /** Hover previews. */
  peek: "[data-peek]",
  /** The wrapper that Radix puts around floating content. */
  popper: "[data-radix-popper-content-wrapper]",
  inert: "[inert]",
  noteVisualization: "[data-note-visualization]",
  visualizationFullscreen: "[data-visualization-fullscreen]",
  input: "input",
  textarea: "textarea",
  select: "select",
  editable: '[contenteditable="true"]',
} as const

export type OverlayName = keyof typeof overlaySelectors

/** Where typed keys are text. */
export const editableKinds: readonly OverlayName[] = ["input", "textarea", "select", "editable"]

const overlaySelector = (names: readonly OverlayName[]): string =>
  names.map(name => overlaySelectors[name]).join(", ")

export const isOverlayOpen = (names: readonly OverlayName[]): boolean =>
  names.some(name => document.querySelector(overlaySelectors[name]) !== null)

export const closestOverlay = (
  target: EventTarget | null | undefined,
  names: readonly OverlayName[],
): Element | null => (target instanceof Element ? target.closest(overlaySelector(names)) : null)

export const isInside = (
  target: EventTarget | null | undefined,
  names: readonly OverlayName[],
): boolean => closestOverlay(target, names) !== null

interface OutsidePressOptions {
  /** Presses inside this element don't count. */
  ref?: { readonly current: Element | null }
  /** Nor do presses on the targets that this accepts. */
  inside?: (target: EventTarget | null) => boolean
  event?: string
}

/** Sees every press, also one that the pressed element keeps to itself. */
export const onOutsidePress = (
  handler: (event: Event) => void,
  { ref, inside, event: type = "mousedown" }: OutsidePressOptions = {},
): (() => void) => {
  const listener = (event: Event) => {
    const { target } = event
    if (target instanceof Node && ref?.current?.contains(target)) return
    if (!inside?.(target)) handler(event)
  }
  document.addEventListener(type, listener, true)
  return () => document.removeEventListener(type, listener, true)
}
