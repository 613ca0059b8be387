/** The parts of a page that lie above or around the outline. These names decide who gets keys and presses. */
const overlaySelectors = {
  // A dialog that fades out counts as closed: the next key is for what lies below it.
  dialog: '[role="dialog"]:not([data-state="closed"])',
  alertdialog: '[role="alertdialog"]:not([data-state="closed"])',
  menu: '[role="menu"]:not([data-state="closed"])',
  listbox: '[role="listbox"]',
  tablist: '[role="tablist"]',
  toolbar: '[role="toolbar"]',
  findBar: "[data-note-find-bar]",
  /** The properties of a note. */
  properties: "[data-meta]",
  /** A list of notes as a table, a board and so on, with its filters and sort order. */
  objectView: "[data-object-view]",
  /** The editor's suggestion menus. */
  suggest: "[data-suggest]",
  formatToolbar: "[data-format-toolbar]",
  themeEditor: "[data-theme-editor]",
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

/** The places where typed keys are text. */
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
  /** Presses on targets that this function accepts don't count either. */
  inside?: (target: EventTarget | null) => boolean
  event?: string
}

/** Calls back for every press outside, even if the pressed element stops the event. */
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
