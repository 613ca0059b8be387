/** The attributes through which outline, editor, panel and keyboard find each other's elements. */
export const domAttributes = {
  /** The container of one outline, one per pane. */
  outline: "data-outline",
  /** On the outline's element: the key of its pane. */
  pane: "data-pane",
  blockId: "data-block-id",
  /** Bullet and text of a block. */
  blockRow: "data-block-row",
  /** On the field that has the focus while whole blocks are selected. */
  selectionField: "data-selection-field",
  blockText: "data-block-text",
  /** On the editor: the id of the block that is being edited. */
  blockEditor: "data-block-editor",
  /** On a link to an object: the object's id. */
  wikiLink: "data-wiki-link",
  /** On a link that has a label of its own. */
  wikiLabel: "data-wiki-label",
  blockRef: "data-block-ref",
  externalLink: "data-external-link",
  /** On the clipboard: text that was copied within one block of this editor. */
  copiedText: "data-copied-text",
  rightPanel: "data-right-panel",
  /** The scroll container of the main area. */
  scroll: "data-scroll",
  panelScroll: "data-panel-scroll",
  /** On a field in which one goes on typing after a press on a button beside it. */
  keepsFocus: "data-keeps-focus",
  /** On a part of a line that isn't its text, such as a picture. A press there moves no caret. */
  widget: "data-widget",
  /** On a card in a long list: the id of its note. The list is scrolled back to it on return. */
  listCard: "data-list-card",
  /** "match" or "current". */
  findBlockHit: "data-find-block-hit",
} as const

/** Marks a control with its action and its place, for statistics on how the application is used. */
export const markControl = (action: string, place: string) => ({
  "data-control": action,
  "data-control-place": place,
})

type DomRole = keyof typeof domAttributes

const quoted = (value: string) =>
  `"${value.replace(/["\\]/g, "\\$&").replace(/[\n\r\f]/g, char => `\\${char.charCodeAt(0).toString(16)} `)}"`

export const attributeSelector = (role: DomRole, value?: string): string =>
  value === undefined ? `[${domAttributes[role]}]` : `[${domAttributes[role]}=${quoted(value)}]`

/** The scroll containers of the main area and of the panel. */
export const pageScrollers = `${attributeSelector("scroll")}, ${attributeSelector("panelScroll")}`

export const readAttribute = (element: Element | null | undefined, role: DomRole): string | null =>
  element?.getAttribute(domAttributes[role]) ?? null

/** The element on which an event happened, if it was one. */
export const elementOf = (target: EventTarget | null): Element | null =>
  target instanceof Element ? target : null

/** The id of the block that the element belongs to. */
export const blockIdOf = (element: Element | null | undefined): string | null =>
  readAttribute(element?.closest(attributeSelector("blockId")), "blockId")

/** The key of the pane whose outline the element stands in. */
export const paneOfElement = (element: Element | null | undefined): string | null =>
  readAttribute(element?.closest(attributeSelector("pane")), "pane")

export const isInRightPanel = (element: Element | null | undefined): boolean =>
  Boolean(element?.closest(attributeSelector("rightPanel")))

/** The row and column of a cell in a table block. */
export const cellOf = (element: Element | undefined): readonly [number, number] | null => {
  const [row, column] = element?.getAttribute("data-cell")?.split(":").map(Number) ?? []
  return row === undefined || column === undefined ? null : [row, column]
}
