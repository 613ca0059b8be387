interface LayoutRules {
  /** Groups stand side by side as columns. A card's column is a value of the note, so there is always one. */
  readonly groupsAreColumns: boolean
  readonly hasCards: boolean
  /** Several notes can be picked, to change them together. */
  readonly canPick: boolean
  /** How many notes a preview shows at first; where groups are columns, in each of them. */
  readonly previewCount: number
}

/** What the layouts of views differ in. The compiler names the places that draw and name a new one. */
export const viewLayouts = {
  table: { groupsAreColumns: false, hasCards: false, canPick: true, previewCount: 10 },
  list: { groupsAreColumns: false, hasCards: false, canPick: true, previewCount: 10 },
  board: { groupsAreColumns: true, hasCards: true, canPick: false, previewCount: 5 },
  gallery: { groupsAreColumns: false, hasCards: true, canPick: false, previewCount: 6 },
} as const satisfies Readonly<Record<string, LayoutRules>>

export type ViewLayout = keyof typeof viewLayouts

export const isViewLayout = (value: unknown): value is ViewLayout =>
  typeof value === "string" && Object.hasOwn(viewLayouts, value)

/** How many objects a preview shows, of which `rows` were asked for. */
export const previewCountOf = (layout: ViewLayout, rows: unknown): number => {
  const { groupsAreColumns, previewCount } = viewLayouts[layout]
  return !groupsAreColumns && typeof rows === "number" && rows > 0 ? rows : previewCount
}
